/*
 * Measures `t` on texts it has already translated, against look-ups in a Map, and the first
 * look-up of a new catalogue against parsing a single block.
 */
import { createCatalogueLookup } from '@/core/i18n/catalogue-lookup';
import catalogue from '@/core/i18n/generated/de.json';
import { applyLanguage, t } from '@/core/i18n/language';
import { compare } from './compare';

const sources = catalogue.sourceBlocks.map(([first]) => first);

applyLanguage('de');
/**
 * Filling the map also calls `t` once for each source, so the candidate below meets only texts
 * shown before.
 */
const map = new Map(sources.map(source => [source, t(source)]));
await compare('a text shown before, against 10 look-ups in a Map', {
  wanted: 1,
  baseline: () => {
    let length = 0;
    for (const source of sources) for (let time = 0; time < 10; time++) length += map.get(source)!.length;
    return length;
  },
  candidate: () => {
    let length = 0;
    for (const source of sources) length += t(source).length;
    return length;
  },
});

// At most 4 times the bare reading of one block, however large the catalogue is.
const [source, block] = catalogue.sourceBlocks[catalogue.sourceBlocks.length >> 1]!;
await compare('a first look-up, against reading one block', {
  wanted: 1 / 4,
  baseline: () => JSON.parse(block),
  // A new look-up is created in each run, and its creation is part of the time.
  candidate: () => createCatalogueLookup(catalogue).canonicalTranslationSource(source),
});
