import type { Locator, Page } from 'playwright-core';

export type Point = { x: number; y: number };

export type Finger = {
  press(at: Point): Promise<void>;
  /** Goes there in small steps, and rests a moment. */
  move(to: Point): Promise<void>;
  lift(): Promise<void>;
  swipe(from: Point, to: Point): Promise<void>;
  tap(at: Point): Promise<void>;
  /** As quickly as people do, however slow the machine is. */
  tapTwice(at: Point): Promise<void>;
  /** Together with a second one: they begin side by side, and go apart. */
  spread(at: Point): Promise<void>;
};

export async function middleOf(place: Locator): Promise<Point> {
  const { x, y, width, height } = (await place.boundingBox())!;
  return { x: x + width / 2, y: y + height / 2 };
}

/** A finger that presses, holds and drags as a person's does. */
export async function fingerOf(page: Page): Promise<Finger> {
  const device = await page.context().newCDPSession(page);
  let place: Point = { x: 0, y: 0 };
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', touchPoints: Point[], timestamp?: number) =>
    device.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp });
  const finger: Finger = {
    async press(at) {
      place = at;
      await touch('touchStart', [at]);
    },
    async move({ x, y }) {
      const from = place;
      for (let step = 0.2; step <= 1.01; step += 0.2) {
        place = { x: from.x + (x - from.x) * step, y: from.y + (y - from.y) * step };
        await touch('touchMove', [place]);
      }
      await page.waitForTimeout(200);
    },
    async lift() {
      await touch('touchEnd', []);
    },
    async swipe(from, to) {
      // Sent together: a finger that rests while the page is busy would count as a hold.
      await Promise.all([finger.press(from), finger.move(to)]);
      await finger.lift();
    },
    async tap(at) {
      await Promise.all([touch('touchStart', [at]), touch('touchEnd', [])]);
    },
    async spread({ x, y }) {
      const apart = (way: number) => [
        { x: x - way, y },
        { x: x + way, y },
      ];
      await touch('touchStart', apart(10).slice(0, 1));
      await touch('touchStart', apart(10));
      for (let way = 20; way <= 60; way += 10) await touch('touchMove', apart(way));
      await touch('touchEnd', []);
    },
    async tapTwice(at) {
      const start = Date.now() / 1000;
      const taps = [0, 0.15].flatMap(delay => [
        touch('touchStart', [at], start + delay),
        touch('touchEnd', [], start + delay + 0.05),
      ]);
      await Promise.all(taps);
    },
  };
  return finger;
}
