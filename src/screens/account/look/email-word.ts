import type { Language } from '@/core/i18n/language';

/** The one word that each language spells in its own way, though none of them translates it. */
export const emailWord: Readonly<Record<Language, string>> = {
  ru: 'E-mail',
  en: 'Email',
  de: 'E-Mail',
  fr: 'E-mail',
  it: 'Email',
};
