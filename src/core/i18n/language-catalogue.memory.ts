/*
 * Hands out a language's texts straight from the catalogues, keeping nothing.
 */
import { catalogues } from './all-catalogues';

export const languageCatalogue: typeof import('./language-catalogue').languageCatalogue = language =>
  catalogues[language]();
