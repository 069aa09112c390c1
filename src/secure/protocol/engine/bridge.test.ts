/*
 * Checks which positional calls the bridge makes of its typed methods, and what it refuses before
 * the native module is reached. A proxy takes the module's place and leads every method name to
 * the shared mock `answer`, so a test can compare a whole call, including the defaults and the
 * nulls put in for missing arguments.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { provideNativeModule } from '@/native/find-module.memory';
import { secureMessaging } from './bridge';

const [owner, room] = ['1'.repeat(64), '2'.repeat(64)] as const;
const [instance, id] = ['3'.repeat(32), '4'.repeat(32)] as const;
const answer = vi.fn<(...call: unknown[]) => string>();

beforeEach(() => {
  // The reset also forgets the calls of the test before, which would otherwise show up in the
  // comparison. The bridge parses the text without looking at its shape, so one small object does
  // for all methods.
  answer.mockReset().mockReturnValue('{"a":1}');
  const module = new Proxy(
    {},
    {
      // The name goes before the arguments: `status(owner)` is recorded as 'status' followed by
      // the owner.
      get:
        (_, name) =>
        async (...values: unknown[]) =>
          answer(name, ...values),
    },
  );
  provideNativeModule('RivuSecureMessaging', module);
});
afterEach(() => provideNativeModule('RivuSecureMessaging', null));

// The rows hold functions, because the bridge may only be called once `beforeEach` has provided
// the module.
test.each<[() => Promise<unknown>, unknown[]]>([
  [() => secureMessaging.beginInstance(owner), ['beginInstance', owner, false]],
  [
    () => secureMessaging.execute(owner, instance, 2, { op: 'status' }, undefined, { room, seq: 1 }),
    ['execute', owner, instance, 2, '{"op":"status"}', null, `{"room":"${room}","seq":1}`, null],
  ],
  [() => secureMessaging.advanceCursor(owner, instance, room, 1, 2), ['advanceCursor', owner, instance, room, 1, 2]],
  [() => secureMessaging.beginChallenge(owner, undefined, room), ['beginChallenge', owner, null, room]],
  [() => secureMessaging.pending(owner, instance), ['pending', owner, instance, false, null]],
  [() => secureMessaging.acknowledge(owner, instance, id), ['acknowledge', owner, instance, id, false, 'published']],
  [() => secureMessaging.recoverable(owner, instance, room), ['recoverable', owner, instance, room]],
  [() => secureMessaging.recoveryArchive(owner, instance), ['recoveryArchive', owner, instance]],
  [
    () => secureMessaging.acknowledgeRecoveryArchive(owner, instance, id),
    ['acknowledgeRecoveryArchive', owner, instance, id],
  ],
  [
    () => secureMessaging.cancelRecovery(owner, instance, 2, { operation: id }),
    ['cancelRecovery', owner, instance, 2, `{"operation":"${id}"}`],
  ],
])('the engine gets what it expects (%#)', async (call, passed) => {
  await call();
  expect(answer.mock.calls).toEqual([passed]);
});

// Among the cases are an owner in uppercase hex, a peer of 32 characters where 64 are needed, and
// the revision 1.5.
test.each([
  [() => secureMessaging.status(owner.replaceAll('1', 'A')), 'INVALID_SECURE_DEVICE'],
  [() => secureMessaging.pending(owner, ''), 'INVALID_SECURE_DEVICE'],
  [() => secureMessaging.beginChallenge(owner, instance, id), 'INVALID_SECURE_DEVICE'],
  [() => secureMessaging.execute(owner, instance, 1.5, { op: 'status' }), 'INVALID_SECURE_REVISION'],
])('it is never asked about nonsense (%#)', async (call, failure) => {
  await expect(call()).rejects.toThrow(failure);
  expect(answer).not.toHaveBeenCalled();
});

test('an owner without state has no status', async () => {
  answer.mockReturnValue('');
  expect(await secureMessaging.status(owner)).toBeNull();
});
