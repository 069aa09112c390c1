import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const DAY = 86_400_000;

/** How far the clock of the phone is ahead of the right time. */
let ahead = 0;
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setClock(next: number) {
  vi.setSystemTime(Date.now() + next - ahead);
  ahead = next;
}

async function startApp(disk: Iterable<[string, string]> = []) {
  vi.resetModules();
  const { keyValueStore } = await import('@/platform/key-value-store.memory');
  for (const [key, text] of disk) keyValueStore.entries.set(key, text);
  const { sharedTime, hearServerTime, recallServerTime } = await import('./shared-time');
  await recallServerTime();
  return {
    disk: keyValueStore.entries,
    now: sharedTime,
    /** The server answers after so long. Its own clock may be wrong, too. */
    ask(there: number, back: number, wrongBy = 0) {
      const askedAt = Date.now();
      vi.advanceTimersByTime(there);
      const serverTime = Date.now() - ahead + wrongBy;
      vi.advanceTimersByTime(back);
      hearServerTime(serverTime, askedAt);
    },
    error: () => Math.abs(sharedTime() - (Date.now() - ahead)),
  };
}

test('a phone with a wrong clock knows the time from the server, also after a slow reply and without a network', async () => {
  const app = await startApp();
  for (const next of [-DAY, 600_000, -15_000]) {
    setClock(next);
    app.ask(50, 50);
    expect(app.error()).toBeLessThanOrEqual(50);
    app.ask(9000, 100);
    app.ask(100, 9000);
    expect(app.error()).toBeLessThanOrEqual(50);
  }
  const later = await startApp(app.disk);
  expect(later.error()).toBeLessThanOrEqual(1000);
});

test('a phone that begins years ago, as after months without a battery, writes nothing above what is there, and hears the time', async () => {
  setClock(0);
  const app = await startApp();
  app.ask(50, 50);
  const last = app.now();
  vi.advanceTimersByTime(90 * DAY);
  setClock(-2000 * DAY);
  const later = await startApp(app.disk);
  expect(later.now()).toBeGreaterThanOrEqual(last);
  later.ask(50, 50);
  expect(later.error()).toBeLessThanOrEqual(50);
  setClock(0);
  expect(later.error()).toBeLessThanOrEqual(50);
});

test.each([-400 * DAY, 400 * DAY])('a server that is wrong by %d ms puts nothing into another year', async wrongBy => {
  setClock(0);
  const app = await startApp();
  app.ask(50, 50, wrongBy);
  expect(app.error()).toBe(0);
});
