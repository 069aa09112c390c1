/*
 * Runs the two ways of keeping old data on this device against the fixture's emptied device and
 * real archive code. The first test archives an own outgoing file and checks that cancelling comes
 * after the digest is held. The second retains a status and checks that a later copy changes
 * nothing. Both repeat their step through switchedOffAfter with a rising landed count until it
 * returns true, so keeping has to work again from whatever an interrupted round left behind.
 */
import { expect, test, vi } from 'vitest';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { device, emptyDeviceBeforeEach, fileOf, switchedOffAfter } from '@/core/storage/media/media-device.fixture';
import { randomBytes } from '@/platform/random';
import { createLegacyRecoveryArchive } from '@/secure/protocol/journals/legacy-archive';
import { archiveOutgoing, type LegacyOutgoingItem } from './outgoing';
import { createLegacyStoryMigration } from './story-review';

emptyDeviceBeforeEach();

const sources = {
  ledger: socialLetterStorage,
  blobs: attachmentBlobs,
  identity: getIdentity,
  random: randomBytes,
};
const id = 'a'.repeat(32);
const peer = 'b'.repeat(64);

test('an own file is no longer sent in the old way once it is kept here whole', async () => {
  const owner = device.identity.publicKey;
  const archive = createLegacyRecoveryArchive(sources);
  const { attachment: meta, bytes } = await fileOf(5);
  const cancel = vi.fn(async () => {
    // The archive runs this callback itself, so the expectation proves the order: the manifest
    // with the file's digest is already listed when the old sending is stopped.
    expect((await archive.list(owner))[0]?.manifest?.contentDigest).toBe(meta.digest);
  });
  const key = `roda.history.v1:${owner}:${peer}:vps-relay`;
  const item: LegacyOutgoingItem = { id, peer, key, row: { id, text: 'A film', time: 7 }, meta, bytes, cancel };
  const keep = () => archiveOutgoing(archive, owner, item);
  for (let landed = 0; !(await switchedOffAfter(landed, keep)); landed++);
  // Keeping once more after a completed round must give the same result, not an error or a second
  // entry.
  const { manifest } = await keep();
  expect(manifest.descriptor.summary).toEqual({ type: 'outgoing', text: 'A film', time: 7 });
  expect(await archive.cancelled(owner, `${key}:send:${id}`)).toBe(true);
  // One byte less no longer matches meta.bytes, so archiveOutgoing refuses before it prepares
  // anything.
  await expect(archiveOutgoing(archive, owner, { ...item, bytes: bytes.slice(1) })).rejects.toThrow('неполны');
});

test('a status that must not be shown is kept once, without what the server adds', async () => {
  const owner = device.identity.publicKey;
  const review = createLegacyStoryMigration(sources);
  const item = { id, createdAt: 1, expiresAt: 2, nonce: 'c'.repeat(48), ciphertext: 'ab', protocol: 1 };
  const keep = (changes = {}) => review.retain(owner, peer, { ...item, ...changes });
  expect(await review.count(owner)).toBe(0);
  for (let landed = 0; !(await switchedOffAfter(landed, keep)); landed++);
  // A copy of the map, not the map itself; otherwise the comparison below would compare the blobs
  // with themselves.
  const held = new Map(device.blobs);
  // Same author and id but another ciphertext: the copy kept first has to stay, byte for byte.
  await keep({ ciphertext: 'abcd' });
  expect([await review.count(owner), held.size]).toEqual([1, 1]);
  expect(device.blobs).toEqual(held);
  // In turn: an odd number of digits, capital letters, 30,002 digits where 30,000 are allowed, and
  // a nonce that isn't 48 digits long.
  for (const wrong of [{ ciphertext: 'a' }, { ciphertext: 'AB' }, { ciphertext: 'a'.repeat(30_002) }, { nonce: '' }]) {
    await expect(keep(wrong)).rejects.toThrow('Неверная старая история.');
  }
});
