import type { Language } from './language';

/** Russian words with two meanings that other languages tell apart: `t` gives the first, and this the second. */
export const secondMeanings = {
  /** It rests. The first meaning is a button that makes it rest. */
  paused: { ru: 'Пауза', en: 'Paused', de: 'Pause', fr: 'En pause', it: 'In pausa' },
  /** To hand to another app. The first meaning is to send in a chat. */
  share: { ru: 'Отправить', en: 'Share', de: 'Teilen', fr: 'Partager', it: 'Condividi' },
} satisfies { readonly [meaning: string]: Readonly<Record<Language, string>> };
