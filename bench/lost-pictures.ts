import type { Page } from 'playwright-core';

const FRAME_MS = 1000 / 60;
/** About a phone of the middle class. */
export const SLOWDOWN = 4;

/** Slows a page down, and adds up in `window.lost` for how many milliseconds it shows an old picture. */
export async function watchPictures(page: Page): Promise<void> {
  await (await page.context().newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
  await page.evaluate(`(() => {
    let last = performance.now();
    requestAnimationFrame(function look(now) {
      if (now - last > ${1.5 * FRAME_MS}) window.lost += now - last - ${FRAME_MS};
      last = now;
      requestAnimationFrame(look);
    });
  })()`);
}

/** For how long it does so while `move` runs, and never less than one picture: nothing is twice as smooth as smooth. */
export async function timeLost(page: Page, move: (page: Page) => Promise<void>): Promise<number> {
  await page.evaluate('window.lost = 0');
  await move(page);
  return Math.max(FRAME_MS, await page.evaluate<number>('window.lost'));
}
