import { createListeners } from '@/basics/listeners';
import start from '@/core/i18n/generated/start.json';
import { createCatalogueLookup, type TranslatedLanguage } from './catalogue-lookup';
import { languageCatalogue } from './language-catalogue';

/** The texts of the first page, in every language. */
const firstTexts = createCatalogueLookup(start);
const languages = new Map<TranslatedLanguage, ReturnType<typeof createCatalogueLookup>>();
const loads = new Map<TranslatedLanguage, Promise<void>>();
const arrivals = createListeners<[TranslatedLanguage]>();

/** Calls `listener` when the texts of a language have come after somebody may have missed them. */
export const watchCatalogues = arrivals.add;

/** Gives nothing once the texts of the language are there, which they are at once on a phone; a browser fetches them. */
export function loadCatalogue(language: TranslatedLanguage): Promise<void> | undefined {
  if (languages.has(language)) return undefined;
  const running = loads.get(language);
  if (running !== undefined) return running;
  const catalogue = languageCatalogue(language);
  if (!(catalogue instanceof Promise)) {
    languages.set(language, createCatalogueLookup(catalogue));
    return undefined;
  }
  const load = catalogue.then(arrived => {
    languages.set(language, createCatalogueLookup(arrived));
    arrivals.notify(language);
  });
  loads.set(language, load);
  load.catch(() => loads.delete(language));
  return load;
}

/** The Russian source that `text` is, translates or stands for; `text` itself when no language that is here knows it. */
export function canonicalTranslationSource(text: string): string {
  for (const lookup of [firstTexts, ...languages.values()]) {
    const source = lookup.canonicalTranslationSource(text);
    if (source !== undefined) return source;
  }
  return text;
}

/** The translation of a source, or the English one where the language has none. */
export function translationForSource(source: string, language: TranslatedLanguage): string | undefined {
  const lookup = languages.get(language);
  return lookup?.translationForSource(source, language) ?? firstTexts.translationForSource(source, language);
}
