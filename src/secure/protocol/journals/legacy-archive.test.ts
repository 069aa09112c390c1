/*
 * Runs the archive against in-memory storage and checks that an old item is let go only once its
 * copy is whole. The items are rebuilt before each test, and `archiveItem` takes them through
 * prepare, parts and finish in a way that can be repeated. Several tests break an operation off at
 * one step after another and call it again on what was left. Others damage, withhold or overfill
 * the stored data and expect a refusal.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { encodeMediaBase64, hex } from '@/core/crypto/codecs';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { device, emptyDeviceBeforeEach, switchedOffAfter } from '@/core/storage/media/media-device.fixture';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import { createLegacyRecoveryArchive } from './legacy-archive';
import type { LegacyArchiveDescriptor, LegacyArchiveIndex } from './legacy-archive-records';

emptyDeviceBeforeEach();

const archive = createLegacyRecoveryArchive({
  ledger: socialLetterStorage,
  blobs: attachmentBlobs,
  identity: getIdentity,
  random: randomBytes,
});

/**
 * Only the first sentence of the message, as `toThrow` with a string looks for a substring.
 */
const FAILURE = 'Старый архив неполон или изменился.';
const id = '1'.repeat(32);
const peer = '2'.repeat(64);
/**
 * Each ciphertext is 40 equal bytes, thus 80 hex digits. The archive stores it as base64, so
 * getting the same hex back shows that both conversions agree.
 */
const parts = [1, 2].map(value => ({ nonce: '3'.repeat(48), ciphertext: hex(new Uint8Array(40).fill(value)) }));
/**
 * Its `parts` must match the 2 in the descriptors, and its `digest` is what `finish` has to be
 * given.
 */
const meta = { name: 'a.txt', mime: 'text/plain', bytes: 300_000, parts: 2, digest: '4'.repeat(64), kind: 'file' };
const created = Date.now();

let owner = '';
let received: LegacyArchiveDescriptor;
let outgoing: LegacyArchiveDescriptor;
let status: LegacyArchiveDescriptor;

beforeEach(() => {
  owner = device.identity.publicKey;
  const summary = { type: 'attachment', text: '', time: 1 };
  const common = { v: 3, owner, raw: { id }, opened: {}, summary, parts: 2, meta } as const;
  const link = { kind: 'outgoing', key: `roda.history.v1:${owner}:${id}`, id } as const;
  const source = { kind: 'peer', peer, id } as const;
  // Shares its source with `outgoing` and differs only in the link, which is enough for a
  // different token.
  received = { ...common, source, link: { kind: 'message', token: peer } } as LegacyArchiveDescriptor;
  outgoing = { ...common, source, link } as LegacyArchiveDescriptor;
  const story = { id, createdAt: created, expiresAt: created + 86_400_000 };
  const film = { ...meta, mime: 'video/mp4', kind: 'video' };
  const secureDraft = {
    v: 3,
    owner,
    manifest: { story, meta: film, key: peer },
    peers: [],
    nonces: ['5'.repeat(48), '6'.repeat(48)],
  };
  status = {
    ...common,
    source: { kind: 'story', author: owner, id },
    link,
    opened: { secureDraft },
    summary: { ...summary, type: 'secure-story-draft' },
    meta: film,
  } as LegacyArchiveDescriptor;
});

/** Writes what isn't there yet, as callers do after a restart. */
async function archiveItem(item: LegacyArchiveDescriptor): Promise<string> {
  // The token depends on the descriptor alone, so a repeated call returns the same one and adds no
  // second row.
  const token = await archive.prepare(owner, item);
  for (const [index, part] of parts.entries()) {
    if (!(await archive.part(owner, token, index))) await archive.putPart(owner, token, index, part);
  }
  await archive.finish(owner, token, meta.digest);
  return token;
}

async function index(): Promise<LegacyArchiveIndex> {
  // Reads the stored index directly, past the archive's methods, so that flags and sizes are seen
  // as written.
  const text = await socialLetterStorage.get(`roda.legacy-recovered.v3:${owner}:index`);
  return decryptLocal(text!, device.identity) as LegacyArchiveIndex;
}

test.each(['acknowledge', 'cancel'] as const)(
  '%s: the old item goes when its copy is whole, however often the app is killed on the way',
  async step => {
    const item = step === 'cancel' ? outgoing : received;
    // At the moment the old item is released, the archive must already list it with its manifest.
    const letGo = vi.fn(async () => {
      const [listed] = await archive.list(owner);
      expect(listed?.manifest?.descriptor).toEqual(item);
    });
    const move = async () => archive[step](owner, await archiveItem(item), letGo);
    // Raises `landed` by one until a run gets through. Nothing here resets the device between
    // rounds, so each attempt goes on from what the last one left.
    for (let landed = 0; !(await switchedOffAfter(landed, move)); landed++);
    // May be more than one: a run can break off after the callback but before the flag is stored.
    // What matters is that the finished item adds no further call.
    const times = letGo.mock.calls.length;
    await move();
    expect(letGo).toHaveBeenCalledTimes(times);

    const { rows } = await index();
    // The row's `bytes` must equal the length of everything held: source, manifest and both parts.
    // A stray blob from a broken run would show up here.
    const length = [...device.blobs.values()].reduce((sum, text) => sum + (text?.length ?? 0), 0);
    const flags = { acknowledged: step === 'acknowledge', cancelled: step === 'cancel' };
    expect(rows).toEqual([expect.objectContaining({ ready: true, bytes: length, ...flags })]);
    expect(await archive.part(owner, rows[0]!.token, 1)).toEqual(parts[1]);
    // Only cancelling writes the cancel record, so an acknowledged item leaves the key
    // uncancelled.
    expect(await archive.cancelled(owner, `roda.history.v1:${owner}:${id}`)).toBe(step === 'cancel');
  },
);

test('nothing is let go when a piece of its copy is missing or is another one', async () => {
  const token = await archiveItem(received);
  const letGo = vi.fn();
  // Goes over a copy of the entries, because the loop changes the map.
  for (const [key, text] of [...device.blobs]) {
    // First the blob is missing, then it is a properly sealed record with the wrong content, which
    // decrypts but must still be refused.
    for (const wrong of [null, encryptLocal({ v: 3 }, device.identity, randomBytes)]) {
      device.blobs.set(key, wrong);
      await expect(archive.acknowledge(owner, token, letGo)).rejects.toThrow(FAILURE);
      await expect(archive.list(owner)).rejects.toThrow(FAILURE);
    }
    device.blobs.set(key, text);
  }
  // The copy is whole again here; this is refused because a received item has no outgoing link.
  await expect(archive.cancel(owner, token, letGo)).rejects.toThrow(FAILURE);
  expect(letGo).not.toHaveBeenCalled();
  await archive.verify(owner, token);
});

test('an item without all its parts is not finished, and one that it lacks can still come', async () => {
  const token = await archive.prepare(owner, received);
  await archive.putPart(owner, token, 0, parts[0]!);
  await expect(archive.finish(owner, token, meta.digest)).rejects.toThrow(FAILURE);
  await expect(archive.verify(owner, token)).rejects.toThrow(FAILURE);
  // With two parts the valid indexes are 0 and 1, so 2 is out of range.
  await expect(archive.putPart(owner, token, 2, parts[1]!)).rejects.toThrow(FAILURE);
  // Index 0 is taken by other content, which a second write must not replace.
  await expect(archive.putPart(owner, token, 0, parts[1]!)).rejects.toThrow(FAILURE);
  expect(await archive.prepare(owner, { ...received, raw: { id, more: 1 } })).not.toBe(token);
  await archiveItem(received);
  // The first item has been completed meanwhile; the one with the changed `raw` was only prepared,
  // so its row isn't ready.
  expect((await index()).rows.map(row => row.ready)).toEqual([true, false]);
});

test('a full archive refuses an item before anything of it is written', async () => {
  await archiveItem(received);
  const { rows } = await index();
  // Brings the sum of both rows to exactly 134,217,728, so no further item fits.
  const others = { ...rows[0]!, token: peer, bytes: 134_217_728 - rows[0]!.bytes };
  const full = encryptLocal({ v: 3, rows: [...rows, others] }, device.identity, randomBytes);
  keyValueStore.entries.set(`roda.legacy-recovered.v3:${owner}:index`, full);
  const held = new Map(device.blobs);
  await expect(archive.prepare(owner, outgoing)).rejects.toThrow('Архив переноса заполнен.');
  // The row is added before the source is written, so a refusal at the list leaves the blobs
  // untouched.
  expect(device.blobs).toEqual(held);
  // An item that is already listed needs no new room and still goes through.
  await archiveItem(received);
});

test('the copy of a secure status goes when it has ended, also when the app is killed meanwhile', async () => {
  // Parts of a status are base64 from the start and must come back unchanged.
  const sealed = parts.map(part => ({ ...part, ciphertext: encodeMediaBase64(new Uint8Array(40)) }));
  const token = await archive.prepare(owner, status);
  for (const [at, part] of sealed.entries()) await archive.putPart(owner, token, at, part);
  await archive.finish(owner, token, meta.digest);
  expect(await archive.part(owner, token, 0)).toEqual(sealed[0]);

  const expires = created + 86_400_000;
  // The given end must match the draft's `expiresAt`; a single millisecond more is refused.
  await expect(archive.markPublished(owner, token, expires + 1)).rejects.toThrow(FAILURE);
  const publish = () => archive.markPublished(owner, token, expires);
  for (let landed = 0; !(await switchedOffAfter(landed, publish)); landed++);
  // One millisecond before the end the copy stays, while cleaning up at `expires` itself removes
  // it.
  await archive.cleanupPublished(owner, expires - 1);
  expect(await archive.list(owner)).toHaveLength(1);

  for (let landed = 0; !(await switchedOffAfter(landed, () => archive.cleanupPublished(owner, expires))); landed++) {
    // Listing reads every ready item back whole, so it would throw if a half-removed copy were
    // still listed as ready.
    await archive.list(owner);
  }
  expect(await archive.list(owner)).toEqual([]);
  // A removed blob may remain in the map as null, so only real texts count as left over.
  expect([...device.blobs.values()].filter(text => text !== null)).toEqual([]);
  // The fact of publishing outlives the copy.
  expect(await archive.wasPublished(owner, id)).toBe(true);
});
