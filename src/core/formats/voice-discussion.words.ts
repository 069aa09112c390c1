import type { Language } from '@/core/i18n/language';

/** These words travel: whoever reads them may have another language. */
const LABELS: { [kind in 'question' | 'answer']: { [language in Language]: string } } = {
  question: {
    ru: 'Вопрос к голосовому',
    en: 'Question about this voice message',
    de: 'Frage zur Sprachnachricht',
    fr: 'Question sur ce message vocal',
    it: 'Domanda sul messaggio vocale',
  },
  answer: {
    ru: 'Ответ на вопрос',
    en: 'Answer to the question',
    de: 'Antwort auf die Frage',
    fr: 'Réponse à la question',
    it: 'Risposta alla domanda',
  },
};
const PREFIXES = { question: '🎙 ', answer: '↳ 🎙 ' };
const QUOTE = /^(↳ )?🎙 (\d\d:[0-5]\d) · (.+)$/u;

/** What a reply quotes that belongs to a moment of a voice message. Whole seconds. */
export type VoiceDiscussionQuote = { readonly kind: 'question' | 'answer'; readonly atMs: number };

export function formatVoiceDiscussionTime(ms: number): string {
  const seconds = Number.isFinite(ms) ? Math.max(0, Math.floor(ms / 1000)) : 0;
  return [Math.floor(seconds / 60), seconds % 60].map(part => String(part).padStart(2, '0')).join(':');
}

export function voiceDiscussionQuote({ kind, atMs }: VoiceDiscussionQuote, language: Language): string {
  return `${PREFIXES[kind]}${formatVoiceDiscussionTime(atMs)} · ${LABELS[kind][language]}`;
}

/** Nothing for any text that this file wouldn't write. */
export function parseVoiceDiscussionQuote(text: string | undefined): VoiceDiscussionQuote | undefined {
  const [, arrow, time, label] = QUOTE.exec(text ?? '') ?? [];
  if (!time || !label) return undefined;
  const kind = arrow ? 'answer' : 'question';
  if (!Object.values(LABELS[kind]).includes(label)) return undefined;
  const [minutes, seconds] = time.split(':').map(Number) as [number, number];
  return { kind, atMs: (60 * minutes + seconds) * 1000 };
}
