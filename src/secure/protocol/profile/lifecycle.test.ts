/*
 * Drives the lifecycle with a hand-made engine, a mocked server and an in-memory disk, while the
 * serial queue, the sealing and the retirement journal are the real ones. A test puts a status
 * into `engine`, calls a hook such as `beforeClose`, and then looks at the engine, the mocks and
 * the journal entry on the disk. Steps within one test build on each other, because the engine and
 * the disk keep what the previous call left; `beforeEach` makes both new between tests.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { createMemoryStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import { createSecureProfileLifecycle } from './lifecycle';

const identity = makeIdentity(randomBytes);
const owner = identity.publicKey;
/**
 * Must equal the key that `createRetirements` builds, or the checks for a missing entry would pass
 * without proving anything.
 */
const journalKey = `roda.secure-retirements.v3:${owner}`;
const id = (digit: string) => digit.repeat(32);
const device = (digit: string) => ({ account: owner, device: id(digit), signatureKey: 'a'.repeat(64) });

/** An engine that holds a working device, as the one here never does. */
const engine = {
  status: null as SecureMessagingStatus | null,
  waiting: { archive: 0, outbox: 0 },
  instances: 0,
};
const blank = { owner, revision: 0, fences: [], authorities: [], upgradedPeers: [] };
/**
 * `ready` and `device` are both needed: without either, no device is staged for retirement and
 * `workingDevice` gives nothing.
 */
const working = (digit: string) => ({ ...blank, instance: id('9'), ready: true, device: device(digit) });

const server = {
  origin: 'https://rivu.test',
  secureMessagingRetire: vi.fn(),
  secureMessagingPolicy: vi.fn(),
  close: vi.fn(),
};
const synchronize = vi.fn();
const shareDrained = vi.fn();
const isRefused = vi.fn();
const close = vi.fn();
let disk = createMemoryStore();
let lifecycle: ReturnType<typeof createSecureProfileLifecycle>;

beforeEach(() => {
  // Drops implementations as well as calls, so the server's answer has to be set again below. The
  // bare mocks then return undefined: `shareDrained` passes, `synchronize` sends nothing, and
  // `isRefused` counts as no.
  vi.resetAllMocks();
  disk = createMemoryStore();
  Object.assign(engine, { status: null, waiting: { archive: 0, outbox: 0 }, instances: 0 });
  server.origin = 'https://rivu.test';
  server.secureMessagingRetire.mockResolvedValue({ ok: true });
  lifecycle = createSecureProfileLifecycle({
    store: {
      status: async () => engine.status,
      // Every waiting item names the same room, so `isRefused` is asked about one room however
      // many items wait.
      pending: async (_owner: string, _instance: string, archive = false) =>
        Array(archive ? engine.waiting.archive : engine.waiting.outbox).fill({ conversation: 'a room' }),
      async retire() {
        engine.status = null;
      },
      async beginInstance(_owner, legacyBlocked = false) {
        engine.instances += 1;
        // The count becomes the instance's id, thirty-two ones for the first, so a test can tell a
        // kept instance from a new one.
        engine.status = { ...blank, instance: id(`${engine.instances}`), ready: false, legacyBlocked };
        return engine.status;
      },
    },
    disk,
    random: randomBytes,
    ready: async () => {},
    shareDrained,
    close,
    synchronize,
    isRefused,
    relay: async () => server,
  });
});

test('a sign-out ends the device here and at the server', async () => {
  await lifecycle.beforeClose(identity);
  expect(close).not.toHaveBeenCalled();

  engine.status = working('1');
  await lifecycle.beforeClose(identity);
  expect(engine.status).toBeNull();
  expect(close).toHaveBeenCalledWith(owner);
  expect(server.secureMessagingRetire).toHaveBeenCalledWith(id('1'));
  // Staging wrote the entry and the flush after it emptied the journal; an empty journal is
  // removed rather than stored.
  expect(disk.entries.has(journalKey)).toBe(false);
});

test('what waits to be sent goes first, or the device stays', async () => {
  engine.status = working('1');
  engine.waiting.outbox = 1;
  await expect(lifecycle.beforeClose(identity)).rejects.toThrow('Не все сообщения отправлены.');
  expect(engine.status).not.toBeNull();
  // Sending registers the device, which flushes first: the sign-out must not stand in its way.
  synchronize.mockImplementation(async () => {
    // Runs on the same owner's queue as the sign-out. If `beforeClose` called `synchronize` from
    // inside that queue, each would wait for the other and the test would hang.
    await lifecycle.flushRetirements(identity);
    engine.waiting.outbox = 0;
  });
  await lifecycle.beforeClose(identity);
  expect(engine.status).toBeNull();
  engine.status = working('1');
  // The archive is checked before the outbox, and no refusal by the relay excuses it.
  engine.waiting.archive = 1;
  await expect(lifecycle.beforeClose(identity)).rejects.toThrow('Не все полученные сообщения сохранены.');
});

test('nothing that waits holds up a deleted account', async () => {
  engine.status = working('1');
  engine.waiting = { archive: 1, outbox: 1 };
  shareDrained.mockRejectedValue(new Error('waits'));
  synchronize.mockRejectedValue(new Error('refused'));
  // With `true` the hook goes straight to the engine's `retire`, so neither rejecting mock is ever
  // called.
  await lifecycle.beforeClose(identity, true);
  expect(engine.status).toBeNull();
  expect(close).toHaveBeenCalledWith(owner);
});

test('what the relay never takes holds nobody back', async () => {
  engine.status = working('1');
  engine.waiting.outbox = 1;
  // The outbox stays at 1 even after `synchronize`; only the refusal of its one room lets
  // `drained` return.
  isRefused.mockResolvedValue(true);
  await lifecycle.beforeClose(identity);
  expect(synchronize).toHaveBeenCalledWith(owner);
  expect(isRefused).toHaveBeenCalledWith(owner, 'a room');
  expect(engine.status).toBeNull();
});

test('a server that is away is told later, and never of the device in use', async () => {
  server.secureMessagingRetire.mockRejectedValue(new TypeError('Network request failed'));
  // The first round leaves device 1 in the journal, the second adds device 2, and the third finds
  // 2 already noted and adds nothing. Each flush fails at device 1, and `beforeClose` swallows
  // that.
  for (const digit of ['1', '2', '2']) {
    engine.status = working(digit);
    await lifecycle.beforeClose(identity);
  }
  const journal = disk.entries.get(journalKey);
  expect(journal).not.toContain(id('1'));

  await expect(lifecycle.flushRetirements(identity)).rejects.toThrow('Network request failed');
  server.secureMessagingRetire.mockReset();
  // Device 2 works again, so the flush tells the server of 1 alone and keeps 2 in the journal.
  engine.status = working('2');
  await lifecycle.flushRetirements(identity);
  expect(server.secureMessagingRetire.mock.calls).toEqual([[id('1')]]);
  engine.status = null;
  // An entry may only go to the server it was noted for. The origin is compared before the call,
  // so the entry survives for the retry below.
  server.origin = 'https://other.test';
  await expect(lifecycle.flushRetirements(identity)).rejects.toThrow('SECURE_RETIREMENT_ORIGIN_REQUIRED');
  server.origin = 'https://rivu.test';
  await lifecycle.flushRetirements(identity);
  expect(server.secureMessagingRetire).toHaveBeenLastCalledWith(id('2'));
  expect(disk.entries.has(journalKey)).toBe(false);
});

test.each([
  [{ enabled: true, protocol: 3 }, true],
  [{ enabled: false, protocol: 3 }, false],
])('a server that does not know the device, with the policy %j', async (policy, isDone) => {
  // A 404 alone proves nothing: `revoke` then asks for the policy, and only `enabled: true` with
  // protocol 3 counts the device as gone. Otherwise the entry stays.
  server.secureMessagingRetire.mockRejectedValue(new ServerRequestError('Неизвестно.', 404));
  server.secureMessagingPolicy.mockResolvedValue(policy);
  engine.status = working('1');
  await lifecycle.beforeClose(identity);
  expect(disk.entries.has(journalKey)).toBe(!isDone);
});

test('the journal takes a hundred devices', async () => {
  server.secureMessagingRetire.mockRejectedValue(new Error('offline'));
  for (let count = 1; count <= 101; count++) {
    // Each id must differ, as a known device would not lengthen the journal. At 101 it already
    // holds 100, and staging throws before the engine's `retire`, which leaves the status in
    // place.
    engine.status = { ...working('1'), device: { ...device('1'), device: String(count).padStart(32, '0') } };
    const closing = lifecycle.beforeClose(identity);
    if (count <= 100) await closing;
    else await expect(closing).rejects.toThrow('SECURE_RETIREMENT_CAPACITY');
  }
  expect(engine.status).not.toBeNull();
});

test('a sign-in begins one blocked instance, however often it is repeated', async () => {
  engine.status = working('1');
  // Activation stages the old device but does not flush, hence no call to the server and an entry
  // left on the disk.
  await lifecycle.beforeActivate(identity, 'login', id('c'));
  expect(server.secureMessagingRetire).not.toHaveBeenCalled();
  expect(disk.entries.has(journalKey)).toBe(true);
  const { instance } = engine.status;
  await lifecycle.beforeActivate(identity, 'login', id('c'));
  // A new operation finds an instance that is blocked, not ready and without a device, so it takes
  // that one over and only rewrites the fence.
  await lifecycle.beforeActivate(identity, 'restore', id('d'));
  expect(engine).toMatchObject({ instances: 1, status: { instance, legacyBlocked: true } });

  engine.status = null;
  // The fence still names this operation, but its instance is gone, so a second one is begun
  // instead of failing.
  await lifecycle.beforeActivate(identity, 'restore', id('d'));
  expect(engine).toMatchObject({ instances: 2, status: { legacyBlocked: true } });
  // The fence holds the second instance, thirty-two twos, so the same operation meeting another
  // one is refused.
  engine.status = { ...blank, instance: id('5'), ready: false, legacyBlocked: true };
  await expect(lifecycle.beforeActivate(identity, 'login', id('d'))).rejects.toThrow('SECURE_ACTIVATION_CHANGED');
  await expect(lifecycle.beforeActivate(identity, 'login', id('0'))).rejects.toThrow(
    'SECURE_PROFILE_OPERATION_INVALID',
  );
});

test('shared items hold a device back, but never a profile that comes home without one', async () => {
  shareDrained.mockRejectedValue(new Error('shared'));
  engine.status = working('1');
  await expect(lifecycle.beforeClose(identity)).rejects.toThrow('shared');
  await expect(lifecycle.beforeActivate(identity, 'login', id('c'))).rejects.toThrow('shared');
  expect(engine.status).toMatchObject({ ready: true });
  engine.status = null;
  // With no working device `shareDrained` is not asked, so its rejection can't stop the import or
  // the activation.
  await lifecycle.beforeImport(identity);
  await lifecycle.beforeActivate(identity, 'login', id('c'));
  expect(engine.status).toMatchObject({ legacyBlocked: true });
});
