/*
 * Drives the controller with fake timers and a device in memory, and checks which chats hear of
 * which positions and what status is published. `share` adds a chat that writes to `sent`, `stand`
 * moves the device, and `pass` lets seconds go by with a `reconcile` after each, as the controller
 * needs from its owner. After each test the controller is closed and no watch may be left.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { permissionState } from '@/chat/location/geolocation';
import { watchLivePosition } from '@/chat/location/live-position';
import { createSharedLocation, type GeoPoint } from '@/model/messages/live-location';
import { devicePosition } from '@/platform/position.memory';
import { LiveLocationController, locationDistance } from './live-location-controller';
import type { LiveLocationStatus } from './live-location-status';

const MINUTE = 60_000;
/** Of the latitude, in degrees. */
const METRE = 1 / 111_195;

let status: LiveLocationStatus;
let sent: string[];
let controller: LiveLocationController;
let targets: {
  key: string;
  location: ReturnType<typeof createSharedLocation>;
  update: (point: GeoPoint) => Promise<void>;
}[];
/**
 * The controller's sphere has π × 12,742,000 / 360 ≈ 111,195 m to a degree of latitude, so moving
 * along one meridian makes the measured distance equal to `metres`. A negative `age` dates the
 * position ahead of the clock.
 */
const stand = (metres: number, age = 0) =>
  devicePosition.move({ latitude: metres * METRE, longitude: 37, accuracy: 5, updatedAt: Date.now() - age });
const pass = async (seconds: number) => {
  for (let second = 0; second < seconds; second++) {
    // The async variant also lets promises settle, which the permission check and the sending
    // need.
    await vi.advanceTimersByTimeAsync(1000);
    controller.reconcile();
  }
};
const share = (key: string, minutes = 15) => {
  const location = createSharedLocation(
    { latitude: 0, longitude: 37, accuracy: 5, updatedAt: Date.now() },
    minutes * MINUTE,
  );
  const update = async ({ latitude }: GeoPoint) => void sent.push(`${key} ${Math.round(latitude / METRE)}`);
  targets.push({ key, location, update });
};

beforeEach(() => {
  vi.useFakeTimers();
  Object.assign(devicePosition, { allowed: 'granted', failure: null });
  [sent, targets, status] = [[], [], { state: 'idle' }];
  controller = new LiveLocationController({
    permission: permissionState,
    watch: watchLivePosition,
    changed: next => (status = next),
    // A function, so that chats added by `share` later on are seen too.
    targets: () => targets,
  });
});
afterEach(async () => {
  controller.close();
  await vi.advanceTimersByTimeAsync(0);
  expect(devicePosition.watches).toBe(0);
  vi.useRealTimers();
});

test('a chat hears of a position that is new, near in time and far enough from the last', async () => {
  share('anna');
  await pass(2);
  stand(50);
  // The first pause counts from the moment of sharing: at 12 s nothing is due yet, and the 15 s
  // are reached within the next five.
  await pass(10);
  expect([status.state, sent]).toEqual(['tracking', []]);
  await pass(5);
  expect(sent).toEqual(['anna 50']);
  await pass(15);
  // The pause is over again, so each of these three fails for another reason: 9 m are too near, 61
  // s too old, and 13 s too far ahead, still 11 s after the two seconds below.
  stand(59);
  stand(100, 61_000);
  stand(100, -13_000);
  await pass(2);
  expect(sent).toEqual(['anna 50']);
  stand(61);
  await pass(1);
  expect(sent).toEqual(['anna 50', 'anna 61']);
});

test('a chat that fails holds up no other, and is tried again with the next step', async () => {
  share('anna');
  share('boris');
  targets[0]!.update = async () => {
    throw new Error('');
  };
  await pass(16);
  stand(50);
  // No time passes, but the sending that the new position began can finish.
  await vi.advanceTimersByTimeAsync(0);
  expect([status, sent]).toEqual([
    { state: 'error', reason: 'network', error: 'Не удалось обновить геопозицию.' },
    ['boris 50'],
  ]);
  // The watch goes on after a failed update, so the next `reconcile` replaces the error with
  // "tracking".
  await pass(1);
  expect(status.state).toBe('tracking');
});

test('the device is watched only while somebody follows the user, in front and with permission', async () => {
  await pass(2);
  expect(devicePosition.watches).toBe(0);
  share('anna', 1);
  await pass(2);
  expect([status.state, devicePosition.watches]).toEqual(['tracking', 1]);
  controller.setVisible(false);
  expect([status, devicePosition.watches]).toEqual([{ state: 'paused', reason: 'background' }, 0]);
  devicePosition.allowed = 'denied';
  controller.setVisible(true);
  await pass(2);
  expect(status).toEqual({ state: 'paused', reason: 'permission' });
  devicePosition.allowed = 'granted';
  // Permission is asked for again 10 s after the last answer, which falls within this time.
  await pass(10);
  expect(status.state).toBe('tracking');

  devicePosition.fail('unavailable');
  expect(status).toMatchObject({ state: 'error', reason: 'position' });
  // A failed watch pauses for 15 s: after 14 there is none, and the next two seconds bring it
  // back.
  await pass(14);
  expect(devicePosition.watches).toBe(0);
  await pass(2);
  expect([status.state, devicePosition.watches]).toEqual(['tracking', 1]);
  // About 30 s of the shared minute are gone, so it ends during these 40.
  await pass(40);
  expect([status.state, devicePosition.watches]).toEqual(['idle', 0]);
});

// The other tests stay on one meridian; two cities bring in the difference of longitude as well.
test('distances are measured along the earth', () => {
  const [moscow, piter] = [
    { latitude: 55.7558, longitude: 37.6173 },
    { latitude: 59.9343, longitude: 30.3351 },
  ];
  expect(Math.round(locationDistance(moscow, piter) / 1000)).toBe(633);
});
