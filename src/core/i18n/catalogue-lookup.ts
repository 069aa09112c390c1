export type TranslatedLanguage = 'en' | 'de' | 'fr' | 'it';

/**
 * Up to 32 texts in the order of their code units: the first of them, and all as JSON entries
 * `[length shared with the text before, rest, number]`.
 */
export type CatalogueBlock = [first: string, entries: string];

/** The compact form, for one language or several. A text's id is its position in its list, over all blocks. */
export type Catalogue = {
  /** The Russian texts; the number is 1, or 0 for an alias that stands for another source. */
  sourceBlocks: CatalogueBlock[];
  /** Every translation and alias; the number is the id of its source. */
  reverseBlocks: CatalogueBlock[];
  /** For each source the reverse id of its translation in base 36, or nothing, with commas between. */
  catalogueTables: { [language in TranslatedLanguage]?: string };
};

export const BLOCK_SIZE = 32;
const NO_TRANSLATION = 65535;
const KEPT_BLOCKS = 16;
const KEPT_TEXTS = 256;

type Entry = [text: string, value: number];

/** Looks texts up in the compact form and decodes only the blocks that it needs. */
export function createCatalogueLookup({ sourceBlocks, reverseBlocks, catalogueTables }: Catalogue) {
  const blocks = new Map<string, Entry[]>();
  const sourceIds = new Map<string, number>();
  const canonicalForms = new Map<string, string | undefined>();
  const tables = new Map<TranslatedLanguage, Uint16Array>();

  function block(list: 's' | 'r', index: number): Entry[] {
    const key = list + index;
    const known = blocks.get(key);
    if (known) return known;
    const packed = (list === 's' ? sourceBlocks : reverseBlocks)[index]![1];
    let text = '';
    const entries = (JSON.parse(packed) as [number, string, number][]).map(([shared, rest, value]): Entry => {
      text = text.slice(0, shared) + rest;
      return [text, value];
    });
    return keep(blocks, key, entries, KEPT_BLOCKS);
  }

  function entryAt(list: 's' | 'r', id: number): Entry {
    return block(list, Math.floor(id / BLOCK_SIZE))[id % BLOCK_SIZE]!;
  }

  /** The id of `text` in a list, or -1. */
  function find(list: 's' | 'r', text: string): number {
    const index = blockIndex(list === 's' ? sourceBlocks : reverseBlocks, text);
    const position = index < 0 ? -1 : block(list, index).findIndex(entry => entry[0] === text);
    return position < 0 ? -1 : index * BLOCK_SIZE + position;
  }

  function sourceId(text: string): number {
    return sourceIds.get(text) ?? keep(sourceIds, text, find('s', text), KEPT_TEXTS);
  }

  function canonicalForm(text: string): string | undefined {
    const source = sourceId(text);
    if (source >= 0 && entryAt('s', source)[1] === 1) return text;
    const reverse = find('r', text);
    return reverse < 0 ? undefined : entryAt('s', entryAt('r', reverse)[1])[0];
  }

  function table(language: TranslatedLanguage): Uint16Array {
    let ids = tables.get(language);
    if (!ids) {
      const fields = catalogueTables[language]?.split(',') ?? [];
      ids = Uint16Array.from(fields, field => (field ? Number.parseInt(field, 36) : NO_TRANSLATION));
      tables.set(language, ids);
    }
    return ids;
  }

  return {
    /** The Russian source that `text` is, translates or stands for. */
    canonicalTranslationSource(text: string): string | undefined {
      if (canonicalForms.has(text)) return canonicalForms.get(text);
      return keep(canonicalForms, text, canonicalForm(text), KEPT_TEXTS);
    },
    /** The translation of a source, or the English one where the language has none. */
    translationForSource(source: string, language: TranslatedLanguage): string | undefined {
      const id = sourceId(source);
      if (id < 0) return undefined;
      let translation = table(language)[id] ?? NO_TRANSLATION;
      if (translation === NO_TRANSLATION) translation = table('en')[id] ?? NO_TRANSLATION;
      return translation === NO_TRANSLATION ? undefined : entryAt('r', translation)[0];
    },
  };
}

/** The last block whose first text is not greater than `text`, or -1. */
function blockIndex(list: readonly CatalogueBlock[], text: string): number {
  let low = 0;
  let high = list.length - 1;
  let result = -1;
  while (low <= high) {
    const middle = (low + high) >> 1;
    if (list[middle]![0] <= text) {
      result = middle;
      low = middle + 1;
    } else high = middle - 1;
  }
  return result;
}

/** Adds to a bounded cache, which drops what was added first, used or not. */
export function keep<Key, Value>(cache: Map<Key, Value>, key: Key, value: Value, capacity: number): Value {
  if (cache.size >= capacity) cache.delete(cache.keys().next().value as Key);
  cache.set(key, value);
  return value;
}
