/*
 * Works out by what a catalogue can be filtered and which of its ideas pass. The choices are drawn
 * from the ideas themselves, and the search uses the same choices to tell which wishes still
 * count. The hook holds the wishes as state and works out the rest at each render, so a changed
 * catalogue is taken in at once.
 */
import { useState } from 'react';
import type { IdeaCatalog, PartnerIdea } from './catalogue';

/** What people look for. The empty text stands for everything. */
export type IdeaSearch = { category: string; place: string; language: string };

const EVERYTHING: IdeaSearch = { category: '', place: '', language: '' };

/** What the ideas can be sorted out by. */
export function ideaChoices({ items, settings, model }: IdeaCatalog) {
  const isRussian = model === 'ru';
  // A setting that is off empties the list of places, which hides the filter and also keeps it
  // from excluding anything in `foundIdeas`.
  const hasPlaces = isRussian ? settings.regionalFilters : settings.countryFilters;
  const distinct = (texts: readonly string[]) => [...new Set(texts.filter(Boolean))];
  return {
    categories: distinct(items.map(({ category }) => category)),
    places: hasPlaces ? distinct(items.flatMap(idea => areasOf(idea, isRussian))).sort() : [],
    languages:
      !isRussian && settings.languageFilters ? distinct(items.flatMap(({ languages }) => languages)).sort() : [],
  };
}

/** The ideas that fit. What is bound to no place or language fits each. */
export function foundIdeas(catalog: IdeaCatalog, { category, place, language }: IdeaSearch): PartnerIdea[] {
  const { places, languages } = ideaChoices(catalog);
  // A wish that isn't offered is ignored: the empty text, which `distinct` drops, or a place that
  // no idea names any more. With 'Омск' and 'Алтай' offered, 'Тверь' lets all through, while
  // 'Омск' drops what is bound to 'Алтай' alone.
  const fits = (wanted: string, offered: readonly string[], own: readonly string[]) =>
    !offered.includes(wanted) || !own.length || own.includes(wanted);
  return catalog.items.filter(
    idea =>
      (!category || idea.category === category) &&
      fits(place, places, areasOf(idea, catalog.model === 'ru')) &&
      fits(language, languages, idea.languages),
  );
}

const areasOf = ({ regions, cities, countries }: PartnerIdea, isRussian: boolean) =>
  isRussian ? [...regions, ...cities] : countries;

export function useIdeaGallery(catalog: IdeaCatalog) {
  const [search, setSearch] = useState(EVERYTHING);
  return {
    ...ideaChoices(catalog),
    search,
    found: foundIdeas(catalog, search),
    // Merges into the latest state, so a new place keeps the chosen category and language.
    change: (news: Partial<IdeaSearch>) => setSearch(known => ({ ...known, ...news })),
    reset: () => setSearch(EVERYTHING),
  };
}
