import { expect, test } from 'vitest';
import { Departures } from './departures';

test('of texts that are taken back together, one that was just stored goes as well', async () => {
  const waiting = new Set<string>();
  const departures = new Departures(
    {},
    { compare: () => 0, isWaiting: id => waiting.has(id), changed() {}, flush() {} },
  );
  const refs = ['first', 'second'].map(id => ({ id, from: 'me' as const }));
  for (const row of refs) {
    const never = () => new Promise<never>(() => {});
    departures.texts.recover(row, never, never, () => waiting.add(row.id));
  }
  const left = await departures.discard(refs, async id => {
    if (id === 'second') waiting.delete('first');
  });
  expect(left).toEqual(refs);
});
