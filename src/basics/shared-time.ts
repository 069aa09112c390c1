import { keyValueStore } from '@/platform/key-value-store';
import { isIntegerWithin } from './record-checks';
import { within } from './within';

const KEY = 'rivu.server-offset.v1';
/** With more between the two clocks the server's may be the wrong one, and would put all that is new into another year. */
const FURTHEST_MS = 7 * 86_400_000;
const WORTH_STORING_MS = 1000;

/** How far the server's clock is ahead of the device's. */
let serverOffset: number | undefined;
let stored = 0;

/**
 * The time on which all devices agree: now, or that of a moment by the device's clock. It is for what others get to see,
 * and for what stands beside that; `Date.now` is for what stays on this device.
 */
export function sharedTime(deviceTime = Date.now()): number {
  return deviceTime + (serverOffset ?? 0);
}

/** What the device's clock will show at a moment of the shared time: for timers, and for files that go by themselves. */
export function deviceTime(time: number): number {
  return time - (serverOffset ?? 0);
}

/** Takes the time in a reply of the server: that of some moment since the question left. */
export function hearServerTime(serverTime: unknown, askedAt: number): void {
  if (!isIntegerWithin(serverTime, 1)) return;
  const [least, most] = [serverTime - Date.now(), serverTime - askedAt];
  // The first fails when the device's clock was set back meanwhile.
  if (!(least <= most && least >= -FURTHEST_MS && most <= FURTHEST_MS)) return;
  // A slow reply leaves what is known as it is, unless that can't be right.
  serverOffset = within(serverOffset ?? 0, least, most);
  if (Math.abs(serverOffset - stored) < WORTH_STORING_MS) return;
  stored = serverOffset;
  keyValueStore.setItem(KEY, String(stored)).catch(() => {});
}

/** Until the server answers, its clock counts as it was the last time. */
export async function recallServerTime(): Promise<void> {
  const offset = Number(await keyValueStore.getItem(KEY));
  if (!isIntegerWithin(offset, -FURTHEST_MS, FURTHEST_MS)) return;
  stored = offset;
  serverOffset ??= offset;
}
