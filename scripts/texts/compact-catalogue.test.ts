/*
 * Tests the packer from both sides: its output as literal tables, then the same output read back
 * through createCatalogueLookup. The text files are built in memory, so no case depends on the
 * real translations.
 */
import { expect, test } from 'vitest';
import { createCatalogueLookup } from '@/core/i18n/catalogue-lookup';
import { compactCatalogue } from './compact-catalogue';
import type { TextFile, Translations } from './text-files';

const file = (language: TextFile['language'], translations: Translations, area = 'kit'): TextFile => ({
  language,
  area,
  path: `${language}/${area}.json`,
  translations,
});

test('packs texts in code-unit order, sharing what they begin with', () => {
  const { sourceBlocks, reverseBlocks, catalogueTables } = compactCatalogue([
    file('en', { b: 'B', abd: '😁', abc: '😀' }),
    file('de', { b: 'B', abc: '' }),
  ]);
  // "abd" shares 2 characters with "abc" before it, so only "d" is kept. The closing 1 marks a
  // source text, where an alias has 0.
  expect(sourceBlocks).toEqual([['abc', '[[0,"abc",1],[2,"d",1],[0,"b",1]]']]);
  // Both faces are surrogate pairs with the same first half, so the second keeps only its other
  // half. The last numbers are places in the sorted sources abc, abd, b.
  expect(reverseBlocks).toEqual([['B', '[[0,"B",2],[0,"😀",0],[1,"\\ude01",1]]']]);
  // A cell is the place of a translation among B, 😀, 😁. The empty German text for abc counts as
  // missing.
  expect(catalogueTables).toEqual({ en: '1,2,0', de: ',,0', fr: ',,', it: ',,' });
});

test('finds every text again, over far more blocks than are kept decoded', () => {
  const sources = Array.from({ length: 1000 }, (_, index) => `Текст ${index}`);
  const lookup = createCatalogueLookup(
    compactCatalogue([file('en', Object.fromEntries(sources.map(source => [source, `${source} in English`])))]),
  );
  for (const source of [...sources, ...sources.toReversed()]) {
    expect(lookup.translationForSource(source, 'en')).toBe(`${source} in English`);
    expect(lookup.canonicalTranslationSource(`${source} in English`)).toBe(source);
  }
});

test('answers for missing, shared and replaced wordings', () => {
  const lookup = createCatalogueLookup(
    compactCatalogue(
      [
        file('en', { Отменить: 'Cancel', Отмена: 'Cancel', Имя: 'Name', Bluetooth: 'Bluetooth' }),
        file('de', { Отмена: 'Abbrechen', Название: 'Name' }),
      ],
      { Отставить: 'Отмена' },
    ),
  );
  const canonical = ['', 'Cancel', 'Abbrechen', 'Name', 'Отменить', 'Отставить', 'Bluetooth', 'Анна'];
  // "Cancel" leads to the shorter of its two sources, and "Name" to the English file's source
  // before the German one's.
  expect(canonical.map(lookup.canonicalTranslationSource)).toEqual([
    undefined,
    'Отмена',
    'Отмена',
    'Имя',
    'Отменить',
    'Отмена',
    'Bluetooth',
    undefined,
  ]);
  expect(lookup.translationForSource('Отменить', 'de')).toBe('Cancel');
  expect(lookup.translationForSource('Отставить', 'de')).toBe('Abbrechen');
  // English stands in for a missing German text, but German doesn't stand in for English.
  expect(lookup.translationForSource('Название', 'en')).toBeUndefined();
  expect(lookup.translationForSource('Анна', 'fr')).toBeUndefined();
});

test('refuses two translations of one text, and an alias of nothing', () => {
  const twice = [file('en', { Отмена: 'Cancel' }), file('en', { Отмена: 'Never mind' }, 'shell')];
  expect(() => compactCatalogue(twice)).toThrow('en/shell.json: "Отмена"');
  expect(() => compactCatalogue([], { Отставить: 'Отмена' })).toThrow('Отставить');
});
