/*
 * Fills an in-memory device through the real journals of the secure chats, then lets the inspector
 * read back the ledgers and blobs they left. Keys, lengths and digests are therefore the ones the
 * journals themselves produce. The tests take away, replace or damage single records, sealing what
 * they change with the same identity, so that a refusal comes from the content and not from a
 * failed decryption. The last test turns to the readiness check, which is asked before a copy is
 * made, and hands it a store whose queues can be changed between calls.
 */
import { beforeEach, expect, test } from 'vitest';
import { secureArchiveKey } from '@/core/crypto/archive/archive-keys';
import { digestFile, encodeMediaBase64, encodeUtf8, hex } from '@/core/crypto/codecs';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { device, emptyDeviceBeforeEach } from '@/core/storage/media/media-device.fixture';
import type { SecureRecoveryArchiveRecord, SecureRelayEntry } from '@/native/secure-engine/records';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import { sha256 } from '@/platform/sha256';
import { createLegacyStoryMigration } from '../lifecycle/recovery/story-review';
import { createSecureStagedArchive } from '../lifecycle/staged/archive';
import { createSecureStoryArchive } from '../lifecycle/stories/archive';
import { createSecureDeliveryFailures } from '../protocol/journals/delivery-failures';
import { createLegacyRecoveryArchive } from '../protocol/journals/legacy-archive';
import type {
  LegacyArchiveDescriptor,
  LegacyArchiveIndex,
  LegacyArchiveManifest,
} from '../protocol/journals/legacy-archive-records';
import { createLegacySecureRecovery } from '../protocol/journals/legacy-inbox-review';
import { createSecureProtocolRecoveryArchive } from '../protocol/journals/protocol-recovery';
import { createSecureQuarantine } from '../protocol/journals/quarantine';
import { secureCanonical } from '../protocol/records/canonical-json';
import { secureStoryPayload } from '../protocol/records/stories';
import { secureWireDigest } from '../protocol/records/wire';
import { secureContextKey, secureConversationId } from '../protocol/trust/chat-context';
import { SecureArchiveBackupInspector } from './archive-inspector';
import { assertSecureBackupReady } from './readiness';

emptyDeviceBeforeEach();

/**
 * One set of stores goes to all the journals, so what they write can be read back below through
 * `keyValueStore` and `attachmentBlobs`.
 */
const sources = { ledger: socialLetterStorage, blobs: attachmentBlobs, identity: getIdentity, random: randomBytes };
/**
 * This one value serves as message, device, queue, instance and story id, and `peer` as account,
 * room, key and digest. Records are therefore told apart by their archive and place in the key,
 * not by the id.
 */
const id = '1'.repeat(32);
const peer = '2'.repeat(64);
const INCOMPLETE = 'Защищённый архив повреждён или ещё сохраняется.';

/** Every archive of secure chats gets something to keep, through its own journal. */
beforeEach(async () => {
  const owner = device.identity.publicKey;
  const wire = encodeMediaBase64(encodeUtf8('an old message'));
  // `oldWireDigest` has to be computed from the wire itself, because the inspector hashes the
  // stored wire again and compares the two.
  const receipt = {
    ...{ v: 3, owner, instance: id, operation: id, kind: 'application', room: peer, device: id, oldQueueId: id },
    ...{ oldWireId: id, oldWireDigest: await secureWireDigest(wire), oldEpoch: 1, epoch: 2, policyDigest: peer },
    ...{ disposition: 'retired', logicalId: id },
  };
  const recovered = {
    v: 3,
    id,
    receipt,
    wire: { id, conversation: peer, epoch: 1, wire, kind: 'application', recipients: [] },
  };
  await createSecureProtocolRecoveryArchive(sources).save(owner, recovered as SecureRecoveryArchiveRecord);
  await createSecureDeliveryFailures(sources).save(owner, {
    room: peer,
    id,
    queueId: id,
    device: id,
    reason: 'closed',
  });

  // The same entry goes into two archives: the quarantine names its blob by `queueId`, while the
  // staged archive names its payload by a token.
  const sender = { account: peer, device: id, signatureKey: peer };
  const entry: SecureRelayEntry = {
    queueId: id,
    id,
    message: { conversation: peer, sender, payload: 'AA==', epoch: 1 },
  };
  await createSecureQuarantine(sources).quarantine(owner, entry, 'unknown');
  await createSecureStagedArchive(sources).save(owner, entry);

  const now = Date.now();
  // `parts: 2` is what the legacy archive further down must hold, so exactly the parts 0 and 1 are
  // put there.
  const film = { name: 'a.mp4', mime: 'video/mp4', bytes: 300_000, parts: 2, digest: peer, kind: 'video' } as const;
  // The story lasts 86,400,000 ms, one day, from `now`. The archive gets the same `now` as its
  // clock, so the story is still running when it is received.
  const manifest = { story: { id, createdAt: now, expiresAt: now + 86_400_000 }, meta: film, key: peer };
  // Both the room of the message and the context key are derived from this one context, so they
  // agree.
  const context = { kind: 'peer', accounts: [owner, peer], pairEpoch: id } as const;
  const payload = secureStoryPayload(peer, manifest);
  const message = {
    id,
    room: secureConversationId(context),
    sender: peer,
    senderDevice: id,
    own: false,
    published: false,
    payload,
  };
  await createSecureStoryArchive({ ...sources, now: () => now }).receive(owner, message, secureContextKey(context));

  // Times of 1 and 2 are long past, which the inspector accepts: for an old story it only wants
  // whole numbers from 0 up. The two digits of `ciphertext` are the shortest it allows.
  const old = { id, createdAt: 1, expiresAt: 2, nonce: '3'.repeat(48), ciphertext: 'ab' };
  await createLegacyStoryMigration(sources).retain(owner, peer, old);
  const box = { index: 0, nonce: '3'.repeat(48), ciphertext: 'a'.repeat(32) };
  const item = { id, kind: 'message', ciphertext: 'ab' };
  // One box makes two blobs, the payload and its single part, and the row must say `parts` 1 and
  // `complete` true to match.
  await createLegacySecureRecovery(sources).retain(owner, { kind: 'peer', peer }, 'live', item, {
    ...{ parts: 1, complete: true, boxes: [box] },
  });

  const archive = createLegacyRecoveryArchive(sources);
  // The link has to be outgoing for the cancellation at the end, since the name of the cancel
  // record is the hash of `link.key`.
  const outgoing = {
    ...{
      v: 3,
      owner,
      raw: { id },
      opened: {},
      summary: { type: 'attachment', text: '', time: 1 },
      parts: 2,
      meta: film,
    },
    ...{ source: { kind: 'peer', peer, id }, link: { kind: 'outgoing', key: `roda.history.v1:${owner}:${id}`, id } },
  } as LegacyArchiveDescriptor;
  // The order matters: `prepare` gives the token under which the parts are put, and only an
  // archive with both parts is finished and then cancelled.
  const token = await archive.prepare(owner, outgoing);
  for (const index of [0, 1]) {
    // Filling 40 bytes with the index gives 80 hex digits that differ between the parts, so their
    // digests differ too.
    const ciphertext = hex(new Uint8Array(40).fill(index));
    await archive.putPart(owner, token, index, { nonce: '3'.repeat(48), ciphertext });
  }
  await archive.finish(owner, token, film.digest);
  await archive.cancel(owner, token, async () => {});
});

/**
 * Asked anew at each call, because the tests change the store in between. The result is a copied
 * list.
 */
const ledgers = () =>
  [...keyValueStore.entries].filter(([key]) => secureArchiveKey(key, device.identity.publicKey, 'ledger'));

/**
 * A new inspector for each run, because it gathers state. Ledgers are taken from the store as it
 * stands, but the blob keys are passed in, so a caller can leave one out without deleting it.
 */
async function inspect(blobs: readonly string[]): Promise<void> {
  const inspector = new SecureArchiveBackupInspector(device.identity, sha256);
  for (const [key, sealed] of ledgers()) inspector.ledger(key, sealed);
  for (const key of blobs) await inspector.blob(key, (await attachmentBlobs.get(key))!);
  inspector.finish();
}

test('the archives of secure chats are whole with every one of their records, and only then', async () => {
  const blobs = await attachmentBlobs.keys('roda.');
  // Ten ledgers: seven indexes or journals that promise blobs, the index of failures with its one
  // receipt, and the cancel record. Eleven blobs: one each for the recovered send, quarantine,
  // staged entry, received story and old story, two for the reviewed message, and four for the
  // film, namely source, manifest and two parts.
  expect([ledgers().length, blobs.length]).toEqual([10, 11]);
  await inspect(blobs);
  // Each blob is left out once; the second argument of `expect` names it when the refusal doesn't
  // come.
  for (const missing of blobs) {
    await expect(inspect(blobs.filter(key => key !== missing)), missing).rejects.toThrow(INCOMPLETE);
  }
  for (const [key, sealed] of ledgers()) {
    // Without its receipt a message only counts as one that was never taken in.
    if (/staged|security-events|stories|story-review/.test(key)) continue;
    // Taken out for one pass and put back after it, so that just one ledger is missing each time.
    // Without the failure index, for example, no rows stand against one receipt, and without the
    // cancel record a cancelled row has no note.
    keyValueStore.entries.delete(key);
    await expect(inspect(blobs), key).rejects.toThrow();
    keyValueStore.entries.set(key, sealed);
  }
});

test('a manifest that tells of something else than its source is not whole', async () => {
  const { identity } = device;
  const prefix = `roda.legacy-recovered.v3:${identity.publicKey}`;
  const key = (await attachmentBlobs.keys(`${prefix}:manifest:`))[0]!;
  const manifest = decryptLocal((await attachmentBlobs.get(key))!, identity) as LegacyArchiveManifest;
  const { descriptor } = manifest;
  // Only the time in the summary changes, from 1 to 2. The descriptor then no longer hashes to the
  // token in the manifest's key.
  const other = { ...manifest, descriptor: { ...descriptor, summary: { ...descriptor.summary, time: 2 } } };
  await attachmentBlobs.set(key, encryptLocal(other, identity, randomBytes));
  const index = decryptLocal(keyValueStore.entries.get(`${prefix}:index`)!, identity) as LegacyArchiveIndex;
  const digest = await digestFile(encodeUtf8(secureCanonical(other)));
  // The index is given the digest of the changed manifest. Otherwise the index too would disagree
  // with it, and the test would not single out the comparison with the source.
  const rows = index.rows.map(row => ({ ...row, digest }));
  keyValueStore.entries.set(`${prefix}:index`, encryptLocal({ v: 3, rows }, identity, randomBytes));
  await expect(inspect(await attachmentBlobs.keys('roda.'))).rejects.toThrow(INCOMPLETE);
});

test.each([
  'secure-staged.v3:*:index',
  `secure-staged.v3:*:receipt:${peer}`,
  'security-events.v3:*',
  'secure-retirements.v3:*',
  'legacy-story-review.v3:*:index',
  'secure-stories.v3:*:received',
  'secure-stories.v3:*:publication-counter',
])('whoever makes a backup with a damaged %s reads that there is none', name => {
  const { identity } = device;
  const inspector = new SecureArchiveBackupInspector(identity, sha256);
  // One row without fields fits none of these ledgers. It is sealed properly, so decryption
  // succeeds and the parser refuses it; that parser's own error must come out as the common
  // message.
  const damaged = encryptLocal({ v: 3, rows: [{}] }, identity, randomBytes);
  expect(() => inspector.ledger(`roda.${name.replace('*', identity.publicKey)}`, damaged)).toThrow(INCOMPLETE);
});

test('a backup waits for what is still being written or sent', async () => {
  const { identity } = device;
  const index = `roda.secure-protocol-recovery.v3:${identity.publicKey}:index`;
  // The store reads these fields at each call, so replacing a list below changes what the next
  // check sees.
  const queues = { received: [] as object[], recovered: [] as object[] };
  const store = {
    // An instance has to be given, as without one the queues of the engine aren't asked at all.
    status: async () => ({ instance: id }),
    pending: async (_owner: string, _instance: string, isReceived?: boolean) => (isReceived ? queues.received : []),
    recoveryArchive: async () => queues.recovered,
  } as never;
  const check = () => assertSecureBackupReady(identity, { store, share: async () => {} });
  // Passes with nothing waiting, so each later refusal is owed to the one thing changed before it.
  await check();
  queues.received = [{}];
  await expect(check()).rejects.toThrow('Дождитесь сохранения входящих сообщений');
  queues.received = [];
  queues.recovered = [{}];
  await expect(check()).rejects.toThrow('Сначала сохраните архив');
  // Emptied first, because the engine's archive is checked before the stored index and would hide
  // its message.
  queues.recovered = [];
  const { v, rows } = decryptLocal(keyValueStore.entries.get(index)!, identity) as { v: 3; rows: object[] };
  const unready = { v, rows: rows.map(row => ({ ...row, ready: false })) };
  keyValueStore.entries.set(index, encryptLocal(unready, identity, randomBytes));
  await expect(check()).rejects.toThrow('Архив восстановленных отправок ещё сохраняется.');
});
