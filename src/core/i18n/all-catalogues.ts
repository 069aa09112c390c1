import de from '@/core/i18n/generated/de.json';
import en from '@/core/i18n/generated/en.json';
import fr from '@/core/i18n/generated/fr.json';
import it from '@/core/i18n/generated/it.json';
import type { Catalogue, TranslatedLanguage } from './catalogue-lookup';

/** Each is read when it is first asked for. */
export const catalogues: Readonly<Record<TranslatedLanguage, () => Catalogue>> = {
  de: () => de,
  en: () => en,
  fr: () => fr,
  it: () => it,
};
