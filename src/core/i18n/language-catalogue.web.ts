/*
 * Fetches a language's texts on demand, so callers here always get a promise.
 */
import type { Catalogue, TranslatedLanguage } from './catalogue-lookup';

/**
 * Paths are spelled out because bundlers find files by literal imports.
 */
const files: Readonly<Record<TranslatedLanguage, () => Promise<{ default: Catalogue }>>> = {
  de: () => import('@/core/i18n/generated/de.json'),
  en: () => import('@/core/i18n/generated/en.json'),
  fr: () => import('@/core/i18n/generated/fr.json'),
  it: () => import('@/core/i18n/generated/it.json'),
};

export async function languageCatalogue(language: TranslatedLanguage): Promise<Catalogue> {
  return (await files[language]()).default;
}
