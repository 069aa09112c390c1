import { catalogues } from './all-catalogues';
import type { Catalogue, TranslatedLanguage } from './catalogue-lookup';

/** All texts of a language: at once on a phone, which has them; a browser fetches them. */
export function languageCatalogue(language: TranslatedLanguage): Catalogue | Promise<Catalogue> {
  return catalogues[language]();
}
