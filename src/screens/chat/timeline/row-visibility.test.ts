/*
 * Drives the row watcher with invented rectangles and fake time, and checks which keys it
 * publishes and when. Each view answers a measurement a microtask later, so the tests advance time
 * asynchronously to let a whole look finish between timers. The share of a row on screen is also
 * checked directly, without a watcher.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { centralChatFraction, createRowVisibility, type Rectangle } from './row-visibility';

const view = (place: Rectangle) => ({
  place,
  measureInWindow(tell: (...place: [number, number, number, number]) => void) {
    // The place is read when the answer is given, so a test moves a row by putting another `place`
    // on the same view.
    queueMicrotask(() => tell(this.place.x, this.place.y, this.place.width, this.place.height));
  },
});
const rowAt = (y: number, height = 100, width = 300) => view({ x: 0, y, width, height });
const text = (key: string) => ({ key, index: 0, time: 0, media: false });
const photo = (key: string) => ({ ...text(key), media: true });

function openChat() {
  const told: string[][] = [];
  const chat = { isAllowed: true, told };
  const rows = createRowVisibility({
    viewport: () => free,
    allowed: () => chat.isAllowed,
    onVisible: list => told.push(list.map(row => row.key)),
    // A frame is a timer of 16 ms here, so fake time moves frames and waits alike.
    frame: work => setTimeout(work, 16) as unknown as number,
    cancelFrame: clearTimeout,
  });
  const free = view({ x: 0, y: 100, width: 300, height: 400 });
  return { chat, rows, told };
}

// This must come before `openChat`, because the watcher takes `Date.now` as its clock when it is
// created.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a text counts after a quarter of a second with a quarter of it on screen, a photo at once', async () => {
  const { rows, told } = openChat();
  // The viewport spans y 100 to 500. `text` shows 25 of 100, just enough, and `hidden` only 24.
  // `long` shows 100 of 4000, or 0.025; divided by 400 / 4000 that is 0.25 again. One line of
  // `photo` will do.
  const places = { text: rowAt(25), hidden: rowAt(24), long: rowAt(400, 4000, 60), photo: rowAt(1) };
  for (const [key, place] of Object.entries(places)) rows.rowRef(key)(place);
  rows.candidates([text('text'), text('hidden'), text('long'), photo('photo')]);
  await vi.advanceTimersByTimeAsync(20);
  expect(told).toEqual([['photo']]);
  // The texts were first seen at 16 ms, so the next look is asked for at 266 and runs at 282.
  await vi.advanceTimersByTimeAsync(300);
  expect(told).toEqual([['photo'], ['text', 'long', 'photo']]);
  rows.rowRef('text')(null);
  expect(told.at(-1)).toEqual(['long', 'photo']);
});

test('what covers the chat, and every scroll that hides a row, begins the wait anew', async () => {
  const { chat, rows, told } = openChat();
  const row = rowAt(200);
  rows.rowRef('a')(row);
  rows.candidates([text('a')]);
  await vi.advanceTimersByTimeAsync(200);
  // Below the viewport's end at 500. The look at 216 ms forgets the first sight from 16 ms; the
  // row is seen anew at 236 and told at 502. A wait that went on would have told it before 460.
  row.place = { ...row.place, y: 600 };
  rows.refresh();
  await vi.advanceTimersByTimeAsync(20);
  row.place = { ...row.place, y: 200 };
  rows.refresh();
  await vi.advanceTimersByTimeAsync(240);
  expect(told).toEqual([]);
  await vi.advanceTimersByTimeAsync(100);
  expect(told).toEqual([['a']]);
  chat.isAllowed = false;
  rows.refresh();
  // No time has to pass: `refresh` resets at once when the chat isn't allowed.
  expect(told.at(-1)).toEqual([]);
});

test('a place that was never measured shows nothing', () => {
  const free = { x: 0, y: 0, width: 10, height: 10 };
  expect(centralChatFraction({ x: 5, y: 5, width: 10, height: 10 }, free)).toBe(0.25);
  for (const width of [0, Number.NaN, Number.POSITIVE_INFINITY]) {
    expect(centralChatFraction({ x: 0, y: 0, width, height: 10 }, free)).toBe(0);
  }
});
