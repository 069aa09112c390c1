import { keyValueStore } from '@/platform/key-value-store';
import { isIntegerWithin } from './record-checks';
import { within } from './within';

const KEY = 'rivu.server-offset.v1';
/** With more between the two clocks the server's may be the wrong one, and would put all that is new into another year. */
const FURTHEST_MS = 7 * 86_400_000;
/** What is stored may differ by so much: the offset, and the time up to which it has held. */
const WORTH_STORING_MS = { offset: 1000, time: 600_000 };

/** How far the server's clock is ahead of the device's. */
let serverOffset: number | undefined;
/** What the shared time was, by the last agreement with the server, when `performance.now` began. */
let agreedStart: number | undefined;
let stored = { offset: 0, time: 0 };

/**
 * The time on which all devices agree: now, or that of a moment by the device's clock. It is for what others get to see,
 * and for what stands beside that; `Date.now` is for what stays on this device.
 */
export function sharedTime(deviceTime = Date.now()): number {
  return deviceTime + ahead();
}

/** What the device's clock will show at a moment of the shared time: for timers, and for files that go by themselves. */
export function deviceTime(time: number): number {
  return time - ahead();
}

/** Takes the time in a reply of the server: that of some moment since the question left. */
export function hearServerTime(serverTime: unknown, askedAt: number): void {
  if (!isIntegerWithin(serverTime, 1)) return;
  const now = Date.now();
  const [least, most] = [serverTime - now, serverTime - askedAt];
  // The device's clock was set back meanwhile.
  if (least > most) return;
  const isNear = least >= -FURTHEST_MS && most <= FURTHEST_MS;
  // A slow reply leaves what is known as it is, unless that can't be right.
  if (isNear) serverOffset = within(serverOffset ?? 0, least, most);
  // A device that stands long before the last agreement is the wrong one itself.
  else if (ahead() <= FURTHEST_MS) return;
  const time = isNear ? now + serverOffset! : serverTime;
  agreedStart = time - performance.now();
  store(serverOffset ?? 0, time);
}

/** Until the server answers, its clock counts as it was the last time. */
export async function recallServerTime(): Promise<void> {
  const [offset, time] = String(await keyValueStore.getItem(KEY))
    .split(' ')
    .map(Number);
  if (!isIntegerWithin(offset, -FURTHEST_MS, FURTHEST_MS)) return;
  stored = { offset, time: isIntegerWithin(time, 1) ? time : 0 };
  serverOffset ??= offset;
  agreedStart ??= stored.time - performance.now();
}

/**
 * How far the shared time is ahead of the device's clock. That may begin years ago after the battery was empty: no time comes
 * before the last agreement with the server.
 */
function ahead(): number {
  const usual = serverOffset ?? 0;
  const least = Math.round((agreedStart ?? Number.NEGATIVE_INFINITY) + performance.now()) - Date.now();
  return least > usual + WORTH_STORING_MS.offset ? least : usual;
}

function store(offset: number, time: number): void {
  const isSame = Math.abs(offset - stored.offset) < WORTH_STORING_MS.offset;
  if (isSame && Math.abs(time - stored.time) < WORTH_STORING_MS.time) return;
  stored = { offset, time };
  keyValueStore.setItem(KEY, `${offset} ${time}`).catch(() => {});
}
