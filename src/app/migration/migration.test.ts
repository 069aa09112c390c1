/*
 * Tests the whole content pass on a simulated device, and the scheduler by itself with fake
 * timers. The first two tests fill `device.disk` with sealed records, step the work until it is
 * done, and compare what can still be read with what was put in. The third replaces the work with
 * a stub whose outcome the test sets. All of them share `device`, which is therefore reset before
 * each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import {
  copyOfDevice,
  type DeviceContent,
  device,
  resetDevice,
  sealed,
  withFailingWrite,
} from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { type PeerPacketType, seal } from '@/core/crypto/sealed-packets';
import { localContentLayoutKey, readLocalHistory } from '@/core/storage/history/history-envelope';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { localMediaValue } from '@/core/storage/media/media-records';
import { randomBytes } from '@/platform/random';
import { createLocalContentWork } from './content-pass';
import { createLocalContentMigration, type MigrationState } from './migration-scheduler';
import { type LocalContentProgress, paused } from './progress';

const identity = makeIdentity(randomBytes);
const owner = identity.publicKey;
const peer = makeIdentity(randomBytes).publicKey;
/**
 * Takes one digit: 4 gives 32 fours, while 10 would give 64 characters.
 */
const idOf = (digit: number) => `${digit}`.repeat(32);
const chat = `roda.history.v1:${owner}:${peer}:vps-relay`;
const letters = `roda.social-letters.v1:${owner}`;
const part = (id: number, index: number) => `file:${owner}:${peer}:me:${idOf(id)}:part:${index}`;
const voice = `${owner}:${peer}:peer:${idOf(4)}`;
const outbox = (id: number) => `${chat}:outbox:${idOf(id)}`;
/**
 * The data is empty, so only the type tells these packets apart: the voice packet is to move, the
 * text packet to stay.
 */
const packet = (type: PeerPacketType, id: number) =>
  JSON.stringify(
    seal(
      { v: 1, id: idOf(id), from: owner, to: peer, mode: 'vps-relay', time: 1, type, data: {} },
      identity,
      randomBytes,
    ),
  );

const messages = [1, 2, 3].map(id => ({ id: idOf(id), from: 'me', text: `Message ${id}`, time: id, status: 'sent' }));
/**
 * The index is the last digit of the key, and the content is made from the whole key, so parts
 * that got mixed up would be noticed.
 */
const files = [part(1, 0), part(1, 1), part(2, 0)].map(
  key => [key, { index: Number(key.at(-1)), base64: btoa(key) }] as const,
);
const recording = { mime: 'audio/mp4', duration: 1000, bytes: 3, base64: 'AAAA' };

/** What an older version has stored: all of it sealed, and media among the other records. */
function olderProfile(): DeviceContent {
  resetDevice();
  device.disk.set(chat, sealed(messages, identity));
  device.disk.set(letters, sealed([], identity));
  for (const [key, value] of files) device.disk.set(key, sealed(value, identity));
  device.disk.set(voice, sealed(recording, identity));
  device.disk.set(outbox(5), packet('voice', 5));
  device.disk.set(outbox(6), packet('text', 6));
  return copyOfDevice();
}

const proceed = () => {};

/**
 * Each call creates new work, as a restarted app would. What an earlier call achieved can be known
 * only from the device.
 */
async function migrate(): Promise<LocalContentProgress> {
  const work = createLocalContentWork(identity, proceed);
  const { signal } = new AbortController();
  for (;;) {
    const progress = await work.next(signal);
    if (progress.done) return progress;
  }
}

async function expectWhole(): Promise<void> {
  expect(readLocalHistory(chat, (await socialLetterStorage.get(chat))!, identity)).toEqual(messages);
  // Parts are read through the blob store even after a killed run, so those that have not moved
  // yet must be found this way too.
  for (const [key, value] of files) {
    expect(localMediaValue((await attachmentBlobs.get(key))!, identity)).toEqual(value);
  }
}

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

test('an older profile that is killed at any write, and again and again, keeps everything, once', async () => {
  const before = olderProfile();
  // Five values move: three file parts, the recording and the voice packet. The text packet, the
  // chat and the letters stay.
  expect(await migrate()).toMatchObject({ movedRecords: 5, convertedRecords: 6 });
  const after = [...device.disk.keys()].sort();
  // No media key may be left on the disk. The filter also hides the outbox keys, which begin with
  // the chat's key, so those are checked separately below.
  expect(after.filter(key => !key.startsWith(chat))).toEqual([letters]);
  expect(after).toContain(outbox(6));
  expect(after).not.toContain(outbox(5));
  await expectWhole();
  expect(await migrate()).toMatchObject({ movedRecords: 0, convertedRecords: 0 });

  // Each round starts from the same older state and lets one more write through. Whatever the kill
  // left behind, an undisturbed pass must then arrive at the same keys.
  for (let landed = 0, tries = 1; landed < tries; landed++) {
    resetDevice(before);
    tries = await withFailingWrite(landed, 'killed', migrate);
    await expectWhole();
    await migrate();
    expect([...device.disk.keys()].sort()).toEqual(after);
    await expectWhole();
  }

  resetDevice(before);
  // Here the device is not reset between rounds, so each run continues from what the last kill
  // left. If a run lost ground or got nowhere with so few writes, this loop would not end.
  const landed = 2;
  for (let tries = landed + 1; tries > landed; ) {
    tries = await withFailingWrite(landed, 'killed', migrate);
    await expectWhole();
  }
  expect([...device.disk.keys()].sort()).toEqual(after);
});

test('two copies that differ both stay, and a chat that writes meanwhile wins', async () => {
  olderProfile();
  const work = createLocalContentWork(identity, proceed);
  const { signal } = new AbortController();
  let progress = await work.next(signal);
  while (progress.phase !== 'history') progress = await work.next(signal);
  const get = vi.spyOn(socialLetterStorage, 'change');
  // Stands in for a chat that writes just before the pass changes its record. The spy is removed
  // first, so that the inner call reaches the real method, whose update must leave the newer text
  // alone.
  get.mockImplementationOnce(async (key, update) => {
    get.mockRestore();
    const newer = sealed(messages.slice(1), identity);
    device.disk.set(key, newer);
    await socialLetterStorage.change(key, update);
    expect(device.disk.get(key)).toBe(newer);
  });
  while (!progress.done) progress = await work.next(signal);
  expect(readLocalHistory(chat, (await socialLetterStorage.get(chat))!, identity)).toEqual(messages.slice(1));

  // Without this the finished profile would not be gone through again, and the copy planted below
  // would go unnoticed.
  await attachmentBlobs.remove(localContentLayoutKey(owner));
  const [[key]] = files as [(typeof files)[number]];
  const other = sealed({ index: 0, base64: btoa('other') }, identity);
  device.disk.set(key, other);
  // The blob store holds the plain record and the disk a sealed one with other content. Moving
  // lets such a conflict pass for media records; the error comes once both are converted and
  // compared.
  await expect(migrate()).rejects.toThrow('Локальные копии файла различаются.');
  expect(device.disk.get(key)).toBe(other);
  await expect(attachmentBlobs.get(key)).resolves.toContain(btoa(key));
});

test('the move pauses and goes on, and after a failure waits to be asked', async () => {
  vi.useFakeTimers();
  let isAllowed = false;
  let passes = 0;
  // The stub looks this variable up at each step, so the test can change the outcome in the middle
  // of a pass.
  let step = async (): Promise<boolean> => false;
  const seen: string[] = [];
  const progress = { movedRecords: 0, movedBytes: 0, convertedRecords: 0, phase: 'move' } as const;
  const migration = createLocalContentMigration(owner, {
    allowed: () => isAllowed,
    create: () => {
      passes++;
      return { next: async () => ({ ...progress, done: await step() }) };
    },
    // Notes a state only when it differs from the last, so many steps in a row leave a single
    // 'running'.
    changed: ({ state }: MigrationState) => void (seen.at(-1) !== state && seen.push(state)),
  });
  const allow = async (next: boolean) => {
    isAllowed = next;
    migration.update();
    // Longer than the default delay of 24 between steps, so several steps can run.
    await vi.advanceTimersByTimeAsync(100);
  };
  await allow(false);
  await allow(true);
  await allow(false);
  await allow(true);
  // Both pauses fell between steps, so the pass was kept and `create` was called once.
  expect([passes, seen]).toEqual([1, ['paused', 'running', 'paused', 'running']]);

  // A pause in the middle of a step: nobody knows how far it came.
  let fail = (_: Error) => {};
  // The step now hangs until `fail` is called, which lets the pause arrive while it is under way.
  step = () => new Promise((_, reject) => (fail = reject));
  await vi.advanceTimersByTimeAsync(100);
  await allow(false);
  fail(paused());
  step = async () => {
    throw new Error('Damaged');
  };
  await allow(true);
  // The interrupted pass was dropped, so a second one was created; its ordinary error is kept as
  // the final state.
  expect([passes, migration.snapshot()]).toMatchObject([2, { state: 'error', error: 'Damaged' }]);
  // Permission alone does not leave the error state: the count stays at 2 until `retry`, which
  // makes it 3.
  await allow(true);
  step = async () => true;
  migration.retry();
  await allow(true);
  expect([passes, migration.snapshot().state]).toEqual([3, 'done']);
  vi.useRealTimers();
});
