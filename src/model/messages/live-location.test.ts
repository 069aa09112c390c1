import { expect, test } from 'vitest';
import {
  applyLocationChange,
  applyLocationUpdate,
  createSharedLocation,
  locationStop,
  locationVisible,
  parseLocationUpdate,
  parseSharedLocation,
} from './live-location';

const minute = 60_000;
const start = 1_000_000_000;
const point = { latitude: 55, longitude: 37, accuracy: 0, updatedAt: start };
const location = createSharedLocation(point, 60 * minute, start);

test('a location runs for a minute to eight hours', () => {
  expect(createSharedLocation(point, minute, start)).toEqual({
    ...point,
    startedAt: start,
    expiresAt: start + minute,
    sequence: 0,
  });
  for (const duration of [minute - 1, 480 * minute + 1]) {
    expect(() => createSharedLocation(point, duration, start)).toThrow('Неверные геоданные.');
  }
});

test.each<[object, number?]>([
  [{ accuracy: undefined }],
  [{ latitude: 90.1 }],
  [{ latitude: Number.NaN }],
  [{ expiresAt: start }],
  [{ stoppedAt: start - 1 }],
  [{ stoppedAt: location.expiresAt + 1 }],
  [{ updatedAt: start - 5 * minute - 1 }],
  [{}, start - 5 * minute - 1],
])('an unsound location is refused (%#)', (parts, now = start + 120 * minute) => {
  expect(() => parseSharedLocation({ ...location, ...parts }, now)).toThrow('Неверные геоданные.');
});

test('a change is either an update or a stop', () => {
  const stop = locationStop(location, start + minute);
  const messageId = '0'.repeat(32);
  expect(parseLocationUpdate({ messageId, stop, more: 1 }, start)).toEqual({ messageId, stop });
  for (const change of [{}, { location, stop }]) {
    expect(() => parseLocationUpdate({ messageId, ...change }, start)).toThrow('Неверные геоданные.');
  }
});

test('updates count only forward and while it runs, the first stop always', () => {
  const now = start + minute;
  const next = { ...location, latitude: 56, sequence: 1, updatedAt: now };
  expect(applyLocationUpdate(location, next, now)).toEqual(next);
  for (const late of [
    { ...next, sequence: 0 },
    { ...next, updatedAt: start - 1 },
    { ...next, expiresAt: next.expiresAt + 1 },
  ]) {
    expect(applyLocationUpdate(location, late, now)).toBe(location);
  }
  const afterEnd = location.expiresAt + minute;
  expect(applyLocationUpdate(location, next, afterEnd)).toBe(location);
  const stop = locationStop(next, afterEnd);
  expect(stop.stoppedAt).toBe(location.expiresAt);
  const stopped = applyLocationChange(location, { stop }, afterEnd);
  expect(stopped).toEqual({ ...location, sequence: 2, stoppedAt: location.expiresAt });
  expect(applyLocationChange(stopped, { stop: { ...stop, stoppedAt: start } }, afterEnd)).toBe(stopped);
  expect(applyLocationUpdate(location, { ...next, stoppedAt: now }, now)).toEqual({
    ...location,
    sequence: 1,
    stoppedAt: now,
  });
});

test('an ended location stays ten minutes, a stopped one only in the open chat', () => {
  const end = location.expiresAt;
  expect([end + 9 * minute, end + 10 * minute].map(now => locationVisible(location, now))).toEqual([true, false]);
  const stopped = { ...location, stoppedAt: start };
  expect([false, true].map(keep => locationVisible(stopped, start + minute, keep))).toEqual([false, true]);
});
