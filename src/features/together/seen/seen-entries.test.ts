/*
 * Follows three entries through the store of what was seen: one stored beforehand, one never seen
 * and one marked during the test.
 */
import { expect, test } from 'vitest';
import { getIdentity, nativeProfile, provideProfileServices } from '@/core/crypto/profile/native-profile';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { seenEntries } from './seen-entries';

const entryOf = (letter: string) => `${letter.repeat(64)}:${'0'.repeat(32)}`;
const [seen, other, marked] = [entryOf('a'), entryOf('b'), entryOf('c')];

test('an entry is new once it is known that nobody has seen it, until it is shown', async () => {
  provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner: async () => {} });
  await nativeProfile.initialize();
  const { publicKey: owner } = await getIdentity();
  const scope = 'surprise:lake:1';
  const isNew = () => [seen, other, marked].map(entry => seenEntries.isNew(owner, scope, entry));
  // The colons of the scope are escaped, so they can't be taken for those between the parts of the
  // key.
  const prefix = `roda.photo-point-seen.v1:${owner}:surprise%3Alake%3A1:`;
  await keyValueStore.setItem(prefix + seen, '1');

  // Nothing is loaded yet, and what is unknown doesn't count as new.
  expect(isNew()).toEqual([false, false, false]);
  // Both calls ask for `marked` at once. Whichever ends last, a reading that found nothing must
  // not undo the mark.
  await Promise.all([seenEntries.load(owner, scope, [seen, other, marked]), seenEntries.mark(owner, scope, [marked])]);
  expect(isNew()).toEqual([false, true, false]);
  // `other` was looked up, but loading stores nothing.
  expect(await keyValueStore.getKeys(prefix)).toEqual([prefix + seen, prefix + marked]);

  // What another profile has seen is nobody else's business.
  await seenEntries.mark('f'.repeat(64), scope, [other]);
  // The owner given above isn't the current identity, so nothing was written and the two earlier
  // keys remain.
  expect(await keyValueStore.getKeys('roda.photo-point-seen.v1:')).toHaveLength(2);
});
