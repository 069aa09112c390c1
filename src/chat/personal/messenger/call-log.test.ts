/*
 * Checks how the call log merges, trims and deletes entries, through a started hub with storage in
 * memory. Calls are recorded straight into the log, and the order of its entries is compared. The
 * deletion test also makes a write fail and then starts a second hub to see what was really saved.
 */
import { beforeEach, expect, test } from 'vitest';
import type { CallLogEntry } from '@/calls/state/call-log-entry';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { keyValueStore } from '@/platform/key-value-store.memory';
import type { Messenger } from './messenger';
import { startedHub } from './messenger.fixture';

/**
 * The id serves as the time too, so a higher id is a later call.
 */
const call = (id: number, more: Partial<CallLogEntry> = {}): CallLogEntry => ({
  id: String(id),
  peer: 'a'.repeat(64),
  name: 'Anna',
  time: id,
  incoming: true,
  video: false,
  reason: 'Звонок завершён',
  duration: 0,
  ...more,
});

const idsOf = ({ callLog }: Messenger) => callLog.entries.map(({ id }) => id).join(' ');

beforeEach(() => {
  resetDevice();
  // Takes back the failing write that a test may have left behind.
  keyValueStore.beforeWrite = () => {};
});

test('a call has one entry, a declined one stays declined, and the oldest of many leaves', async () => {
  const hub = await startedHub();
  hub.callLog.recordCallLog(call(1, { reason: 'Вы отклонили звонок', name: '' }));
  hub.callLog.recordCallLog(call(2));
  hub.callLog.recordCallLog(call(1, { video: true, time: 9, reason: 'Пропущенный звонок' }));
  // The declined entry keeps its reason and its time of 1, but takes the missing name and the
  // video flag from the later record. It also moves to the front.
  expect(hub.callLog.entries).toEqual([call(1, { reason: 'Вы отклонили звонок', video: true }), call(2)]);

  // These 99 calls make 101 with the two before. Call 2 stood last, behind the re-recorded 1, so
  // it is the one to leave.
  for (let id = 3; id <= 101; id++) hub.callLog.recordCallLog(call(id));
  expect(hub.callLog.entries).toHaveLength(100);
  expect(hub.callLog.entries.at(-1)).toMatchObject({ id: '1' });
});

test('the calls of one stay in the list, however often another one calls', async () => {
  const hub = await startedHub();
  hub.callLog.recordCallLog(call(0, { peer: 'b'.repeat(64) }));
  for (let id = 1; id <= 120; id++) hub.callLog.recordCallLog(call(id));
  expect(hub.callLog.entries).toHaveLength(100);
  // Of 121 calls 21 must go, each from the contact with the most: 1 to 21 leave, and the single
  // older call 0 stays.
  expect(idsOf(hub)).toMatch(/^120 119 .* 23 22 0$/);
});

test('deleted calls are gone for good, and come back in their place when that fails', async () => {
  const hub = await startedHub();
  for (const id of [1, 2, 3, 4]) hub.callLog.recordCallLog(call(id));
  // The id matches but the time doesn't, so nothing is deleted.
  await hub.callLog.deleteCallLogs([call(4, { time: 5 })]);
  expect(idsOf(hub)).toBe('4 3 2 1');

  keyValueStore.beforeWrite = () => {
    throw new Error('The disk is full');
  };
  const deletion = hub.callLog.deleteCallLogs([call(2), call(4)]);
  expect(idsOf(hub)).toBe('3 1');
  // Recorded while the deletion is still being saved: the restored calls must be sorted in around
  // it, not overwrite it.
  hub.callLog.recordCallLog(call(5));
  await expect(deletion).rejects.toThrow('The disk is full');
  expect(idsOf(hub)).toBe('5 4 3 2 1');

  keyValueStore.beforeWrite = () => {};
  await hub.callLog.deleteCallLogs([call(2), call(4)]);
  expect(idsOf(await startedHub())).toBe('5 3 1');
});
