/*
 * Checks that a key list above 10,000 entries loses the deletion marks whose messages no personal
 * history shows, while a shorter list comes back unchanged.
 */
import { expect, test } from 'vitest';
import { device } from '@/core/crypto/profile/device.fixture';
import { fillPhone, hexOf } from './full-profile.fixture';
import { withoutSpareMarks } from './spare-marks';

test('of very many deleted messages those are marked in a backup that their history still shows', async () => {
  const identity = await fillPhone();
  const markOf = (id: number) =>
    `roda.history.v1:${identity.publicKey}:${hexOf(1)}:vps-relay:deleted:peer:${hexOf(id, 32)}`;
  const others = [...device.disk.keys()];
  const shown = markOf(1000);
  // With `shown`, these 10,000 make at least 10,001 keys, just past the limit.
  const spare = Array.from({ length: 10_000 }, (_, place) => markOf(1e6 + place));
  expect(await withoutSpareMarks([...others, shown, ...spare], identity)).toEqual([...others, shown]);
  const few = [...others, spare[0]!];
  expect(await withoutSpareMarks(few, identity)).toEqual(few);
});
