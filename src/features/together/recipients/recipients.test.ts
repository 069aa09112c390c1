/*
 * Tables of cases for how a press changes the selected ids, and for which selections resolve to
 * chats.
 */
import { expect, test } from 'vitest';
import { toggleTogetherRecipient, validTogetherRecipients } from './recipients';
import type { TogetherSource } from './sources';

/**
 * The code under test tells groups from contacts by the prefix `group:` alone.
 */
const [anna, boris, lake, choir, closed] = ['personal:a', 'personal:b', 'group:1', 'group:2', 'group:3'];

// Each row is one press, tried with and without `multiple`. With Anna chosen and the lake pressed,
// the first leaves her alone, and the second puts the lake in her place.
test.each<[chosen: string[], pressed: string, several: string[], one: string[]]>([
  [[], anna, [anna], [anna]],
  [[anna], boris, [anna, boris], [boris]],
  [[anna, boris], anna, [boris], [boris]],
  [[anna], lake, [anna], [lake]],
  [[lake], anna, [lake], [anna]],
  [[lake], choir, [lake], [choir]],
  [[lake], lake, [], []],
])('of %j and %s, people do something with %j, and a photo goes to %j', (chosen, pressed, several, one) => {
  expect(toggleTogetherRecipient(chosen, pressed)).toEqual(several);
  expect(toggleTogetherRecipient(chosen, pressed, false)).toEqual(one);
});

test.each<[chosen: string[], valid: string[]]>([
  [[], []],
  [
    [boris, anna, boris],
    [boris, anna],
  ],
  [[lake], [lake]],
  [[lake, anna], []],
  [[anna, 'personal:gone'], []],
  [[closed], []],
])('%j stand for %j', (chosen, valid) => {
  // The function reads only `id` and `writable`, so the cast is enough.
  const sources = [anna, boris, lake, closed].map(id => ({ id, writable: id !== closed }) as TogetherSource);
  expect(validTogetherRecipients(chosen, sources).map(({ id }) => id)).toEqual(valid);
});
