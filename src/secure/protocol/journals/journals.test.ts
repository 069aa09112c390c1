/*
 * Runs the recovery archive, the delivery failures and the quarantine against stores in memory,
 * with real sealing. The shared tables put each journal through the same trials: being cut off
 * after any number of writes, and being full. The later tests cover what each one refuses or
 * reports by itself. Most of them compare snapshots from `records`, which opens all that the
 * device holds for the owner, so a refused save can be shown to leave no trace.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { encodeMediaBase64, encodeUtf8 } from '@/core/crypto/codecs';
import { makeIdentity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import {
  device,
  duringWrite,
  emptyDeviceBeforeEach,
  switchedOffAfter,
} from '@/core/storage/media/media-device.fixture';
import type { SecureRecoveryArchiveRecord, SecureRelayEntry } from '@/native/secure-engine/records';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import type { SecureUndelivered } from '../chat/received-message';
import { secureWireDigest } from '../records/wire';
import { MemoryRelay } from '../relay.fixture';
import { SecurePhone } from '../secure-phone.fixture';
import { createSecureDeliveryFailures, inspectSecureDeliveryFailures } from './delivery-failures';
import { createSecureProtocolRecoveryArchive } from './protocol-recovery';
import { createSecureQuarantine } from './quarantine';

emptyDeviceBeforeEach();

/**
 * Read through a function, so a test can raise it while a save is running, which the journals take
 * as a change of profile. It isn't set back between tests: only a change during a save matters.
 */
let generation = 0;
const sources = {
  ledger: socialLetterStorage,
  blobs: attachmentBlobs,
  identity: getIdentity,
  random: randomBytes,
  generation: () => generation,
};
const recovery = createSecureProtocolRecoveryArchive(sources);
const failures = createSecureDeliveryFailures(sources);
const quarantine = createSecureQuarantine(sources);

/**
 * One value stands in for message, queue, wire and operation ids alike. Where a test needs a
 * second id, it takes `phone`, which has the same 32 digits in length.
 */
const id = '1'.repeat(32);
const room = '2'.repeat(64);
const phone = '3'.repeat(32);
const wire = encodeMediaBase64(encodeUtf8('an old message'));
let owner = '';
let given: SecureRecoveryArchiveRecord;

beforeEach(async () => {
  owner = device.identity.publicKey;
  // The receipt and the wire must agree: `oldWireDigest` is the digest of `wire`, and `oldEpoch`
  // is the wire's epoch, 1. A test that swaps one side alone gets a refusal.
  given = {
    v: 3,
    id,
    receipt: {
      v: 3,
      owner,
      instance: id,
      operation: id,
      kind: 'application',
      room,
      device: phone,
      oldQueueId: id,
      oldWireId: id,
      oldWireDigest: await secureWireDigest(wire),
      oldEpoch: 1,
      epoch: 2,
      policyDigest: room,
      disposition: 'retired',
      logicalId: id,
    },
    wire: { id, conversation: room, epoch: 1, wire, kind: 'application', recipients: [] },
  };
});

const closed: SecureUndelivered = { room, id, queueId: id, device: phone, reason: 'closed' };
/**
 * Another `queueId` alone makes this a new entry for the quarantine, and the tests below get their
 * second one that way.
 */
const entry: SecureRelayEntry = {
  queueId: id,
  id,
  message: {
    conversation: room,
    sender: { account: room, device: phone, signatureKey: room },
    payload: 'AA==',
    epoch: 1,
  },
};

/** All that the device has, opened. */
function records(): Record<string, unknown> {
  // The ledger and the blobs are taken together, and opened, so snapshots compare content and not
  // sealed text. Keys that don't name the owner are left out.
  const held = [...keyValueStore.entries, ...device.blobs].filter(([key]) => key.includes(owner));
  return Object.fromEntries(held.map(([key, text]) => [key, decryptLocal(text!, device.identity)]));
}

// The saves are wrapped in functions because this table is built before `beforeEach` has set
// `owner` and `given`.
test.each<[string, () => Promise<unknown>, number]>([
  ['what was given up', () => recovery.save(owner, given), 2],
  ['an outcome', () => failures.save(owner, closed), 2],
  ['a message that no chat takes', () => quarantine.quarantine(owner, entry, 'Damaged'), 2],
])('%s is kept once, however often the app is killed on the way', async (_name, save, kept) => {
  // Lets 0 writes land before the app is killed, then 1, then 2, until a save gets through.
  // Nothing is cleared in between, so each try has to carry on from what the one before left
  // behind.
  for (let landed = 0; !(await switchedOffAfter(landed, save)); landed++);
  const whole = records();
  expect(Object.keys(whole)).toHaveLength(kept);
  // One more save after the finished one must change nothing, not even the index.
  await save();
  expect(records()).toEqual(whole);
  const index = Object.values(whole).find(record => (record as { rows?: unknown }).rows) as { rows: object[] };
  expect(index.rows).toHaveLength(1);
  // Put as a negative because the rows of the quarantine have no `ready` at all. A plain check for
  // true would fail there.
  expect(index.rows[0]).not.toMatchObject({ ready: false });
});

// Each case gives the key of its index, a maker of further valid rows, a save that will be listed
// already, and a save of something new. `OWNER` is a placeholder, as the real key isn't known when
// the table is built.
test.each<[string, (name: string) => object, () => Promise<unknown>, () => Promise<unknown>]>([
  [
    'secure-protocol-recovery.v3:OWNER:index',
    name => ({ id: `${id}:${name}`, digest: room, bytes: 1, ready: true }),
    () => recovery.save(owner, given),
    () => recovery.save(owner, { ...given, id: phone, receipt: { ...given.receipt, operation: phone } }),
  ],
  [
    'secure-delivery-failures.v3:OWNER:index',
    name => ({ token: `${room}:${phone}:${name}`, bytes: 1, ready: true }),
    () => failures.save(owner, closed),
    () => failures.save(owner, { ...closed, id: phone }),
  ],
  [
    'security-events.v3:OWNER',
    name => ({ id: name, bytes: 1 }),
    () => quarantine.quarantine(owner, entry, 'Damaged'),
    () => quarantine.quarantine(owner, { ...entry, queueId: phone }, 'Damaged'),
  ],
])('a full %s takes nothing more, but knows what it has', async (form, row, first, second) => {
  await first();
  const key = `roda.${form.replace('OWNER', owner)}`;
  const { rows } = decryptLocal(keyValueStore.entries.get(key)!, device.identity) as { rows: object[] };
  // The one real row and these 999 make 1000, the most that the index of failures may list.
  // Padding makes each number a distinct name of 32 digits, such as 31 zeros and a 7, which passes
  // as hex.
  const others = Array.from({ length: 999 }, (_, at) => row(at.toString().padStart(32, '0')));
  const full = { v: 3, rows: [...rows, ...others] };
  // Written straight into the store, as a thousand real saves would only be slower. The made-up
  // rows have no records behind them, which a save doesn't look into.
  keyValueStore.entries.set(key, encryptLocal(full, device.identity, randomBytes));
  const before = records();
  await expect(second()).rejects.toThrow('заполнен');
  // What is listed already needs no new row, so saving it again must succeed even now. The
  // snapshot then shows that neither call wrote anything.
  await first();
  expect(records()).toEqual(before);
});

describe('what was given up', () => {
  test('is kept as the engine tells it', async () => {
    const relay = new MemoryRelay();
    const [anna, boris] = [new SecurePhone(relay, owner), new SecurePhone(relay, room)];
    await anna.begin();
    // Anna's phone has the owner's account, so the receipt that the engine makes can be saved
    // under this device's profile.
    const chat = await anna.create({ kind: 'group', groupId: id }, [await boris.begin()]);
    await anna.synchronize();
    await boris.synchronize();
    // The order matters: Anna writes before Boris changes the group, and synchronizes only once
    // his change is flushed. That yields `superseded`, where `given` has `retired`.
    await anna.say(chat, id);
    // The message has missed its epoch, and is written anew.
    await boris.execute({ op: 'self_update', conversation: chat });
    await boris.flush();
    await anna.synchronize();
    const told = await anna.list('recoveryArchive');
    expect(told).toMatchObject([{ receipt: { disposition: 'superseded', logicalId: id } }]);
    await recovery.save(owner, told[0]!);
    expect(Object.values(records())).toContainEqual(told[0]);
  });

  test('is refused when the message is another one, or was kept with other content', async () => {
    const other = encodeMediaBase64(encodeUtf8('another message'));
    // The receipt still holds the digest of the first wire, so the two no longer belong together.
    await expect(recovery.save(owner, { ...given, wire: { ...given.wire, wire: other } })).rejects.toThrow(
      'другой шифротекст',
    );
    await recovery.save(owner, given);
    const before = records();
    // Same id and operation, but epoch 3 instead of 2. The archive must refuse it and keep the
    // first record as it was.
    await expect(recovery.save(owner, { ...given, receipt: { ...given.receipt, epoch: 3 } })).rejects.toThrow(
      'изменился',
    );
    expect(records()).toEqual(before);
  });

  test('is not written for another profile', async () => {
    await expect(recovery.save('9'.repeat(64), given)).rejects.toThrow('Профиль изменился.');
    // The profile changes while the first write is under way. That write still lands, but the
    // second must not follow, hence one record below where a whole save leaves two.
    duringWrite(0, () => generation++);
    await expect(recovery.save(owner, given)).rejects.toThrow('Профиль изменился.');
    expect(Object.keys(records())).toHaveLength(1);
  });
});

describe('outcomes', () => {
  // Gives the sealed text as stored, since the inspection measures its length before opening it.
  const read = (key: string) => socialLetterStorage.get(key);

  test('the first one of a message stays', async () => {
    const receipt = await failures.save(owner, closed);
    await expect(failures.save(owner, { ...closed, reason: 'removed' })).rejects.toThrow('изменилось');
    expect(await failures.get(owner, room, phone, id)).toEqual(receipt);
    // `id` in the place of the device makes a well-formed token that nothing was saved under, so
    // the answer is undefined. The next line has an id of 31 digits, which is an error instead.
    expect(await failures.get(owner, room, id, id)).toBeUndefined();
    await expect(failures.get(owner, room, phone, id.slice(1))).rejects.toThrow('Повреждено подтверждение');
  });

  test('a copy of the profile is only made of whole ones', async () => {
    const inspect = () => inspectSecureDeliveryFailures(owner, device.identity, read);
    await inspect();
    // Two writes land and the app stops before the row is marked ready. Saving the same outcome
    // again finishes the job, after which the inspection passes.
    await switchedOffAfter(2, () => failures.save(owner, closed));
    await expect(inspect()).rejects.toThrow('ещё сохраняется');
    await failures.save(owner, closed);
    await inspect();
    // The key of the receipt ends with the message id and that of the index doesn't, so this
    // removes the receipt and leaves its row behind.
    const [key] = [...keyValueStore.entries.keys()].filter(name => name.endsWith(id));
    keyValueStore.entries.delete(key!);
    await expect(inspect()).rejects.toThrow('Неполный журнал');
  });
});

test('messages that no chat takes are counted', async () => {
  expect(await quarantine.count(owner)).toBe(0);
  await quarantine.quarantine(owner, entry, 'Damaged');
  await quarantine.quarantine(owner, { ...entry, queueId: phone }, 'Damaged');
  expect(await quarantine.count(owner)).toBe(2);
  // The key of a fresh identity is well formed but isn't this device's profile. It must fail,
  // since a count of 0 would look like an empty quarantine.
  await expect(quarantine.count(makeIdentity(randomBytes).publicKey)).rejects.toThrow('Профиль изменился');
});
