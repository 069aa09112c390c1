import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { hearServerTime } from '@/basics/shared-time';
import { locationUpdates } from '@/platform/location-updates.memory';
import { devicePosition } from '@/platform/position.memory';
import { GeolocationError, requestCurrentPosition } from './geolocation';
import { defineLocationTask, LOCATION_TASK, stopBackgroundLocation, watchLivePosition } from './live-position';

const settled = () => vi.advanceTimersByTimeAsync(0);

beforeEach(() => {
  vi.useFakeTimers();
  Object.assign(devicePosition, { allowed: 'granted', answer: true, failure: null });
});
afterEach(() => vi.useRealTimers());

test('one fix, or the reason why there is none', async () => {
  expect(await requestCurrentPosition()).toEqual(devicePosition.place);

  Object.assign(devicePosition, { allowed: 'prompt', answer: false });
  const refusal = await requestCurrentPosition().catch(error => error);
  expect(refusal).not.toBeInstanceOf(GeolocationError);
  expect(refusal.message).toBe('Разрешите доступ к геопозиции в настройках устройства.');

  Object.assign(devicePosition, { allowed: 'granted', failure: 'switched-off' });
  await expect(requestCurrentPosition()).rejects.toMatchObject({ code: 'unavailable' });
});

test('a fix has the time of others, whether the phone took it from its own wrong clock or from satellites', async () => {
  const now = Date.now();
  hearServerTime(now + 600_000, now);
  for (const updatedAt of [now - 1000, now + 599_000]) {
    devicePosition.place = { ...devicePosition.place, updatedAt };
    expect((await requestCurrentPosition()).updatedAt).toBe(now + 599_000);
  }
  hearServerTime(now, now);
});

test('a fix that takes too long, or that nobody wants any more, is dropped', async () => {
  const read = vi.spyOn(devicePosition, 'read').mockReturnValue(new Promise(() => {}));
  const late = expect(requestCurrentPosition()).rejects.toMatchObject({ code: 'timeout' });
  await vi.advanceTimersByTimeAsync(20_000);
  await late;

  const controller = new AbortController();
  const cancelled = expect(requestCurrentPosition(controller)).rejects.toMatchObject({ code: 'cancelled' });
  await settled();
  controller.abort();
  await cancelled;
  read.mockClear();
  await expect(requestCurrentPosition(controller)).rejects.toMatchObject({ code: 'cancelled' });
  expect(read).not.toHaveBeenCalled();
  read.mockRestore();
});

test('only the newest live watch starts, and none goes on after its end', async () => {
  const points: string[] = [];
  const watch = (name: string) =>
    watchLivePosition(
      () => void points.push(name),
      error => points.push(`${name}: ${error.code}`),
    );
  const stopFirst = watch('first');
  const stopSecond = watch('second');
  await settled();
  devicePosition.move(devicePosition.place);
  devicePosition.fail('unavailable');
  expect(points).toEqual(['second', 'second: unavailable']);

  stopFirst();
  stopSecond();
  watch('third')();
  await settled();
  expect(devicePosition.watches).toBe(0);
});

test('position updates that an earlier version has left running are stopped', async () => {
  defineLocationTask();
  locationUpdates.started.add(LOCATION_TASK);
  await locationUpdates.deliver(LOCATION_TASK);
  expect(locationUpdates.started.size).toBe(0);
  await stopBackgroundLocation();
});
