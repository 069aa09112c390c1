/*
 * Tests the gate that checks a device before it moves to secure chats, and `clearWayForChat`,
 * which takes its place when one chat becomes secure by itself. Each test starts from an empty
 * device with a new engine instance, and the helpers put waiting data on it through the app's own
 * storage and journals. The gate either returns the engine's instance and revision or throws, with
 * counts if something waits. The way for a single chat has to succeed with much of the same data
 * in place.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { writeLocalHistory } from '@/core/storage/history/history-envelope';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { enqueueAttachmentJob, removeAttachmentJob } from '@/core/storage/media/attachment-jobs';
import { device, emptyDeviceBeforeEach } from '@/core/storage/media/media-device.fixture';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import { registerSecureChatEndpoint } from '@/secure/protocol/chat/endpoints';
import { secureChatContext } from '@/secure/protocol/chat/target';
import { secureMessaging } from '@/secure/protocol/engine/bridge';
import { deviceRecords } from '@/secure/protocol/journals/device-records';
import { retainLegacySecureMessage } from '@/secure/protocol/journals/legacy-inbox-review';
import { secureContextKey, secureConversationId } from '@/secure/protocol/trust/chat-context';
import { verifiedLegacyResolutions } from '../recovery/service';
import { retainLegacySecureStory } from '../recovery/story-review';
import { secureStoryArchive } from '../stories/archive';
import { SecureMigrationBlockedError } from './blocked-error';
import { clearWayForChat } from './clear-way';
import { assertSecureMigrationReady, createSecureMigrationGate, type MigrationGateSources } from './gate';
import { readLocalMetadata } from './local-reader';

emptyDeviceBeforeEach();

const id = '1'.repeat(32);
const peer = 'f'.repeat(64);
const now = Date.now();
let owner = '';
let chat = '';

beforeEach(async () => {
  owner = device.identity.publicKey;
  chat = `roda.history.v1:${owner}:${peer}:vps-relay`;
  // The gate passes only if the engine has an instance for the owner; the last test takes it away
  // again.
  const { instance, revision } = await secureMessaging.beginInstance(owner);
  await secureMessaging.execute(owner, instance, revision, { op: 'new_device', account: owner });
});

const store = (key: string, value: unknown) =>
  socialLetterStorage.change(key, () => writeLocalHistory(key, value, device.identity, randomBytes));
const own = { id, from: 'me', status: 'sent', text: 'Hello', time: now };
const theirs = { ...own, from: 'peer', status: 'delivered' };
const story = { id, createdAt: now, expiresAt: now + 86_400_000 };

async function draftStory(): Promise<void> {
  const context = { kind: 'peer', accounts: [owner, peer].sort() as [string, string], pairEpoch: id } as const;
  const meta = { name: 'a.jpg', mime: 'image/jpeg', bytes: 1, parts: 1, digest: peer, kind: 'image' } as const;
  const checkpoint = { room: secureConversationId(context), device: id, epoch: 1, policyDigest: peer };
  await secureStoryArchive().saveDraft(owner, {
    ...{ v: 3, owner, manifest: { story, meta, key: peer }, nonces: ['2'.repeat(48)] },
    peers: [{ peer, contextKey: secureContextKey(context), checkpoint }],
  });
}

/** A file that never gets ready. */
function upload(): void {
  const job = { scope: {}, name: 'a', url: 'a', kind: 'file', dispose: () => {} } as const;
  // This work never settles, so the job stays active until the remover kept in `uploads` takes it
  // out.
  const queued = enqueueAttachmentJob({ ...job, work: () => new Promise(() => {}) });
  uploads.push(() => removeAttachmentJob(queued));
}
const uploads: (() => void)[] = [];

const box = { nonce: '2'.repeat(48), ciphertext: '3'.repeat(64) };
const ordinary = { id, sender: peer, kind: 'message', ...box };
test.each<[string, () => unknown, object]>([
  ['an unsent text', () => store(chat, [{ ...own, status: 'pending' }]), { localOutgoing: 1 }],
  [
    'a reaction',
    () => store(chat, [{ ...theirs, reactions: { me: { emoji: '👍', time: now, id, pending: true } } }]),
    { localOutgoing: 1 },
  ],
  ['a receipt', () => store(chat, [{ ...theirs, readAt: now }]), { localOutgoing: 1 }],
  ['a file on its way', upload, { activeUploads: 1 }],
  ['the draft of a status', draftStory, { storyDrafts: 1 }],
  ['an old status', () => retainLegacySecureStory(owner, peer, { ...story, ...box }), { legacyStories: 1 }],
  [
    'an old message',
    () => retainLegacySecureMessage(owner, { kind: 'peer', peer }, 'live', ordinary),
    { legacyMessages: 1 },
  ],
])('%s is named, and nothing is changed', async (_name, arrange, counts) => {
  // First without anything waiting: a sent message alone lets the gate pass, so what blocks it
  // below is what the case adds.
  await store(chat, [own]);
  const { instance, revision } = (await secureMessaging.status(owner))!;
  expect(await assertSecureMigrationReady(owner)).toEqual({ owner, instance, revision });

  await arrange();
  // Copies of the stored entries and the files, compared at the end: a refusal must leave both
  // untouched.
  const before = [new Map(keyValueStore.entries), new Map(device.blobs)];
  // The error is caught as a value, so that the upload is removed before an expectation can fail
  // and leave it to later tests.
  const blocked = await assertSecureMigrationReady(owner).catch(error => error);
  uploads.pop()?.();
  expect(blocked).toBeInstanceOf(SecureMigrationBlockedError);
  // Only the zeros are left out, so a case also fails when something is counted that it didn't
  // arrange.
  const waiting = Object.entries(blocked.counts).filter(([, count]) => count);
  expect(Object.fromEntries(waiting)).toEqual(counts);
  expect([new Map(keyValueStore.entries), new Map(device.blobs)]).toEqual(before);
});

test('a chat becomes secure by itself once its last messages have come in, whatever else waits or is kept', async () => {
  const target = { kind: 'peer', peer } as const;
  const clearWay = () => clearWayForChat(owner, secureChatContext(owner, target));
  // No endpoint is registered yet, so there is nobody to take in the ordinary messages, and the
  // way stays closed.
  await expect(clearWay()).rejects.toThrow('SECURE_CHAT_NOT_OPEN');
  // Leaves a read receipt that has yet to go out, the same data that blocks the gate in the table
  // above.
  const takeOrdinary = () => store(chat, [{ ...theirs, readAt: now }]);
  onTestFinished(registerSecureChatEndpoint(owner, target, { receive: async () => {}, takeOrdinary }));
  await retainLegacySecureMessage(owner, { kind: 'peer', peer }, 'live', ordinary);
  await draftStory();
  // It may be the first thing that is sent there.
  upload();
  const { instance, revision } = (await secureMessaging.status(owner))!;
  expect(await clearWay()).toEqual({ owner, instance, revision });
  uploads.pop()?.();
  // Shows that `takeOrdinary` ran, as nothing else in this test stores `readAt`.
  expect(await socialLetterStorage.get(chat)).toContain('readAt');
});

test.each<[string, () => unknown, string]>([
  ['a message', () => store(chat, [own, { ...theirs, id: '2'.repeat(32) }]), 'Локальная очередь отправки изменилась.'],
  ['an old status', () => retainLegacySecureStory(owner, peer, { ...story, ...box }), 'Локальные данные изменились.'],
  ['the engine', () => secureMessaging.retire(owner), 'Состояние защиты изменилось.'],
])('%s that changes between the two looks keeps the gate shut', async (_name, change, failure) => {
  const gate = createSecureMigrationGate({
    ...{ records: deviceRecords('Another profile'), store: secureMessaging },
    ...{ local: readLocalMetadata, recovered: verifiedLegacyResolutions },
    // `share` runs after the gate's first look and before its second, so a change made here is
    // there only for the second. The failure then names what differs, not what waits.
    share: async () => void (await change()),
  } satisfies MigrationGateSources);
  await expect(gate(owner)).rejects.toThrow(failure);
});

test('people read what waits, and what they can do', () => {
  const none = { legacyMessages: 0, legacyStories: 0, incoming: 0, localOutgoing: 0, legacyEnvelopes: 0 };
  // 100 reaches the limit from which the text says “at least”, whereas 2 is given as it is. The
  // zeros must not appear in the message at all.
  const found = { ...none, outgoing: 100, storyDrafts: 2, activeUploads: 0 };
  const { message, counts } = new SecureMigrationBlockedError(found);
  found.outgoing = 0;
  expect(counts.outgoing).toBe(100);
  expect(message).toBe(
    'The switch to the new protection is on hold: outgoing messages waiting to be sent: at least 100; unpublished story drafts: 2. Finish or cancel what’s being sent, then start again with the new protection. Your account and all data are kept.',
  );
});

test('a device without secure chats has to begin with its own protection', async () => {
  await secureMessaging.retire(owner);
  // The identity is still there, so the refusal comes from the retired engine instance and not
  // from a missing profile.
  expect((await getIdentity()).publicKey).toBe(owner);
  await expect(assertSecureMigrationReady(owner)).rejects.toThrow('Сначала настройте защиту этого устройства.');
});
