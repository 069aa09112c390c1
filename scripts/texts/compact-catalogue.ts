/*
 * Turns the translation files into the catalogue that the lookup reads. Sources and translations
 * each become a sorted list, and a text's place in its list is its id. The tables lead from source
 * to translation by these ids, the reverse blocks lead back, so both lists need their final order
 * before ids are given out.
 */
import { BLOCK_SIZE, type Catalogue, type CatalogueBlock } from '@/core/i18n/catalogue-lookup';
import { keepMarksInLine } from '@/core/i18n/french-marks';
import { LANGUAGES, type TextFile, translationsByLanguage } from './text-files';

/** `aliases` names for a wording that is no longer used the source text that took its place. */
export function compactCatalogue(files: readonly TextFile[], aliases: Record<string, string> = {}): Catalogue {
  const translations = translationsByLanguage(files);
  // Setting a key that is already there adds no entry, so the map may change while it is walked.
  // This comes before the reverse texts are gathered, as the tables look their ids up by the same
  // wording.
  for (const [source, text] of translations.fr) translations.fr.set(source, keepMarksInLine(text));
  const sources = new Set(files.flatMap(file => Object.keys(file.translations)));
  for (const [alias, source] of Object.entries(aliases)) {
    // An alias of an alias is refused too: the tables follow one step only.
    if (!sources.has(source) || source in aliases) throw new Error(`The alias "${alias}" stands for no source text`);
    sources.add(alias);
  }
  const ordered = [...sources].sort(byCodeUnits);
  const ids = new Map(ordered.map((source, id) => [source, id]));

  // A translation that several sources share leads back to the shortest of them, English ones first.
  const reverse = new Map(Object.entries(aliases).map(([alias, source]) => [alias, ids.get(source)!]));
  const shortestFirst = ordered.filter(source => !(source in aliases)).sort((a, b) => a.length - b.length);
  for (const language of LANGUAGES)
    for (const source of shortestFirst) {
      const text = translations[language].get(source);
      // The first to claim a text keeps it: aliases, then each language in the order of LANGUAGES.
      if (text && !reverse.has(text)) reverse.set(text, ids.get(source)!);
    }
  const reverseTexts = [...reverse.keys()].sort(byCodeUnits);
  if (reverseTexts.length > 65535) throw new Error('The catalogue holds more translations than its tables can name');
  const reverseIds = new Map(reverseTexts.map((text, id) => [text, id.toString(36)]));

  // An alias gets the cell of the text that replaced it; a text without a translation gets an
  // empty cell.
  const table = (language: (typeof LANGUAGES)[number]) =>
    ordered.map(text => reverseIds.get(translations[language].get(aliases[text] ?? text) ?? '') ?? '').join(',');
  return {
    sourceBlocks: toBlocks(ordered.map(text => [text, text in aliases ? 0 : 1])),
    reverseBlocks: toBlocks(reverseTexts.map(text => [text, reverse.get(text)!])),
    catalogueTables: { en: table('en'), de: table('de'), fr: table('fr'), it: table('it') },
  };
}

function toBlocks(entries: readonly [text: string, value: number][]): CatalogueBlock[] {
  const blocks: CatalogueBlock[] = [];
  for (let start = 0; start < entries.length; start += BLOCK_SIZE) {
    // Starting from nothing in each block lets it be decoded without the blocks before it.
    let previous = '';
    const packed = entries.slice(start, start + BLOCK_SIZE).map(([text, value]) => {
      const shared = sharedLength(previous, text);
      previous = text;
      return [shared, text.slice(shared), value];
    });
    blocks.push([entries[start]![0], JSON.stringify(packed)]);
  }
  return blocks;
}

function sharedLength(a: string, b: string): number {
  let length = 0;
  // Past the end of `b` there is undefined, which equals no character, so only the length of `a`
  // is checked.
  while (length < a.length && a[length] === b[length]) length++;
  return length;
}

function byCodeUnits(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}
