/*
 * Runs the status archive against a simulated device to show that received statuses, own
 * publications and drafts outlast being cut off midway. Several tests repeat an operation with
 * `switchedOffAfter`, raising `landed` until the operation gets through, and some look at the
 * archive in between. The clock is the variable `now`, which tests move to the end of a status.
 * Before each test the clock, the accounts, the file and its manifest are set afresh, and the
 * helpers read them when called.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { digestFile, unhex } from '@/core/crypto/codecs';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { encryptStoryPart, type StoryManifest } from '@/core/crypto/story-packets';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { device, emptyDeviceBeforeEach, switchedOffAfter } from '@/core/storage/media/media-device.fixture';
import { randomBytes } from '@/platform/random';
import type { SecureReceivedMessage } from '@/secure/protocol/chat/received-message';
import { type SecureStoryDraft, secureStoryPayload } from '@/secure/protocol/records/stories';
import { secureContextKey, secureConversationId } from '@/secure/protocol/trust/chat-context';
import { createSecureStoryArchive } from './archive';

emptyDeviceBeforeEach();

const DAY = 86_400_000;
const begin = 1_800_000_000_000;
let now = begin;
const archive = createSecureStoryArchive({
  ledger: socialLetterStorage,
  blobs: attachmentBlobs,
  identity: getIdentity,
  random: randomBytes,
  // Read at each call, so moving `now` inside a test reaches the archive, which is made just once.
  now: () => now,
});

const REJECTED = 'Повреждённая защищённая история.';
const peer = 'f'.repeat(64);
const phone = '3'.repeat(32);

let owner = '';
let contextKey = '';
let room = '';
let file: Uint8Array;
let manifest: StoryManifest;

beforeEach(async () => {
  now = begin;
  owner = device.identity.publicKey;
  const context = { kind: 'peer', accounts: [owner, peer], pairEpoch: phone } as const;
  contextKey = secureContextKey(context);
  room = secureConversationId(context);
  // Five bytes more than one part, so the file takes two parts and the last one is short.
  file = new Uint8Array(FILE_PART_BYTES + 5).fill(7);
  const meta = { name: 'a.mp4', mime: 'video/mp4', bytes: file.length, parts: 2, kind: 'video' } as const;
  manifest = storyOf(1, { ...meta, digest: await digestFile(file) });
});

/**
 * The default for `meta` is evaluated at the call, so the first manifest has to be made with
 * `meta` given: there is none yet to take it from.
 */
function storyOf(number: number, meta = manifest.meta): StoryManifest {
  return { story: { id: idOf(number), createdAt: now, expiresAt: now + DAY }, meta, key: '8'.repeat(64) };
}

function messageOf(sender: string, story = manifest): SecureReceivedMessage {
  const payload = secureStoryPayload(sender, story);
  const own = sender === owner;
  return { id: story.story.id, room, sender, senderDevice: phone, own, published: false, payload };
}

const receive = (message: SecureReceivedMessage) => archive.receive(owner, message, contextKey);
const see = (author: string, number = 1, from = room) => archive.manifest(owner, author, idOf(number), from, phone);

describe('statuses that have come', () => {
  test('are there until they end, however often the app is killed while one comes', async () => {
    // Each round lets more land before the switch-off. What can be seen in between is either
    // nothing or the whole manifest.
    for (let landed = 0; !(await switchedOffAfter(landed, () => receive(messageOf(peer)))); landed++) {
      if (await see(peer)) expect(await see(peer)).toEqual(manifest);
    }
    await receive(messageOf(peer));
    expect(await see(peer)).toEqual(manifest);
    expect(await see(peer, 2)).toBeUndefined();
    // The status is there but came in another room, which is an error and not the same as
    // undefined.
    await expect(see(peer, 1, peer)).rejects.toThrow(REJECTED);
    await expect(receive(messageOf(peer, { ...manifest, key: '9'.repeat(64) }))).rejects.toThrow(REJECTED);

    // Exactly the end, which counts as ended because the archive compares with `<=`.
    now += DAY;
    for (let landed = 0; !(await switchedOffAfter(landed, () => see(peer))); landed++);
    expect(await see(peer)).toBeUndefined();
    // Entries whose text is null are left out; none that still holds text may remain.
    expect([...device.blobs.values()].filter(text => text !== null)).toEqual([]);
  });

  test('own ones are known among the messages for good', async () => {
    expect(await archive.isOwnPublication(owner, room, idOf(1))).toBe(false);
    // The status has ended before it is received, so no blob may be stored, yet the publication
    // must still be noted.
    now += DAY;
    for (let landed = 0; !(await switchedOffAfter(landed, () => receive(messageOf(owner)))); landed++);
    expect(await archive.isOwnPublication(owner, room, idOf(1))).toBe(true);
    expect(device.blobs.size).toBe(0);
    await archive.saveOwn(owner, storyOf(2));
    // Own statuses are kept without room and device, and reading one doesn't compare them, so
    // passing `phone` here makes no difference.
    expect(await see(owner, 2, '')).toEqual(storyOf(2));
  });

  test.each<[string, (message: SecureReceivedMessage) => Partial<SecureReceivedMessage>]>([
    ['of somebody else', () => ({ sender: '9'.repeat(64) })],
    ['of another room', () => ({ room: peer })],
    ['under another id', () => ({ id: idOf(2) })],
    ['with another time', ({ payload }) => ({ payload: { ...payload, time: 1 } })],
    ['that says more', ({ payload }) => ({ payload: { ...payload, data: { ...payload.data, more: 1 } } })],
  ])('a message %s is none', async (_name, changes) => {
    const message = messageOf(peer);
    await expect(receive({ ...message, ...changes(message) })).rejects.toThrow(REJECTED);
  });
});

describe('own ones on their way out', () => {
  // Fixed nonces make `sealed` give the same bytes at each call, which the comparison of stored
  // parts depends on. 48 hex digits are 24 bytes.
  const nonces = ['1'.repeat(48), '2'.repeat(48)];
  const draftOf = (number = 1): SecureStoryDraft => ({ v: 3, owner, manifest: storyOf(number), peers: [], nonces });
  const sealed = () =>
    nonces.map((nonce, at) =>
      encryptStoryPart(file.slice(at * FILE_PART_BYTES, (at + 1) * FILE_PART_BYTES), manifest.key, () => unhex(nonce)),
    );

  test('go on with the same bytes after a kill, and go when they have ended', async () => {
    const draft = draftOf();
    const publish = async () => {
      expect(await archive.saveDraft(owner, (await archive.draft(owner, idOf(1))) ?? draft)).toEqual(draft);
      const token = await archive.saveDraftParts(owner, draft, sealed());
      expect(await archive.draftParts(owner, idOf(1))).toEqual({ token, draft, parts: sealed(), cancelled: false });
      await archive.markDraftPublished(owner, token, draft.manifest.story.expiresAt);
    };
    // Listing the drafts after each switch-off must not fail on a half-stored one.
    for (let landed = 0; !(await switchedOffAfter(landed, publish)); landed++) await archive.drafts(owner);
    expect(await archive.drafts(owner)).toEqual([draft]);
    await archive.saveDraft(owner, draftOf(2));

    now += DAY;
    for (let landed = 0; !(await switchedOffAfter(landed, () => archive.cleanupDraftTransfers(owner))); landed++);
    // Both drafts have ended, but the second was never published, so the cleanup leaves it.
    expect((await archive.drafts(owner)).map(({ manifest: { story } }) => story.id)).toEqual([idOf(2)]);
    expect(await archive.draftParts(owner, idOf(1))).toBeUndefined();
  });

  test('are cancelled once, and leave nothing but that', async () => {
    const token = await archive.saveDraftParts(owner, await archive.saveDraft(owner, draftOf()), sealed());
    let calls = 0;
    const cancel = () =>
      archive.cancelDraftTransfer(owner, token, async () => {
        calls++;
      });
    await cancel();
    // The second call mustn't reach the action again, hence the count of 1.
    await cancel();
    expect([calls, await archive.draftTransferCancelled(owner, idOf(1))]).toEqual([1, true]);
    for (let landed = 0; !(await switchedOffAfter(landed, () => archive.discardDraft(owner, idOf(1)))); landed++) {
      await archive.drafts(owner);
    }
    expect([...device.blobs.values()].filter(text => text !== null)).toEqual([]);
    expect(await archive.draftTransferCancelled(owner, idOf(1))).toBe(true);
  });

  test('stay as they were, and take only their own file', async () => {
    const draft = await archive.saveDraft(owner, draftOf());
    // Reversed nonces leave the length and the end of the record alike, so the difference is found
    // by comparing the records and not the rows.
    const other = { ...draft, nonces: [...nonces].reverse() };
    await expect(archive.saveDraft(owner, other)).rejects.toThrow('Получатели или содержимое истории изменились.');
    const [first, second] = sealed() as [ReturnType<typeof encryptStoryPart>, ReturnType<typeof encryptStoryPart>];
    // Five zero bytes have the right size, key and nonce and open well; it takes the digest of the
    // whole file to tell them from the real part.
    const wrong = encryptStoryPart(new Uint8Array(5), manifest.key, () => unhex(nonces[1]!));
    for (const parts of [[first], [second, first], [first, wrong]]) {
      await expect(archive.saveDraftParts(owner, draft, parts)).rejects.toThrow(REJECTED);
    }
  });

  test('there are no more than fifteen', async () => {
    for (let number = 1; number <= 15; number++) await archive.saveDraft(owner, draftOf(number));
    await expect(archive.saveDraft(owner, draftOf(16))).rejects.toThrow('Архив историй заполнен.');
    // The fifteen places are taken, but draft 1 already has one of them, so saving it again
    // passes.
    await archive.saveDraft(owner, draftOf(1));
  });
});
