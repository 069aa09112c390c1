import type { Browser, Page } from 'playwright-core';
import { openPhone } from '../e2e/phone';
import { timeLost, watchPictures } from './lost-pictures';

const FLINGS = 6;
const ROUNDS = 5;

/**
 * For how long a page's own thread works while its list is flung to and fro, mostly in one direction. Only what a slow page
 * has to do makes it miss pictures; but how many it misses also depends on what else the machine does, and this hardly.
 */
async function workOfFlings(page: Page, direction: 'up' | 'down'): Promise<number> {
  const device = await page.context().newCDPSession(page);
  await device.send('Performance.enable', { timeDomain: 'threadTicks' });
  const worked = async () => {
    const { metrics } = await device.send('Performance.getMetrics');
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value;
  };
  const before = await worked();
  for (let count = 0; count < FLINGS; count++) {
    const isBack = count % 4 === 3;
    const yDistance = (direction === 'up') === isBack ? -2000 : 2000;
    await device.send('Input.synthesizeScrollGesture', { x: 200, y: 450, yDistance, speed: 5000 });
  }
  const work = (await worked()) - before;
  await device.detach();
  return work;
}

/**
 * Both for bare texts, which are flung up, and for another list, in turns: how long they work, and for how long each shows an
 * old picture. No list of 500 rows comes to its end.
 */
export async function compareFlings(bare: Page, list: Page, direction: 'up' | 'down') {
  for (const page of [bare, list]) await watchPictures(page);
  const work: [bare: number, list: number][] = [];
  const missed: [bare: number, list: number][] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    const worked: number[] = [];
    const fling = (direction: 'up' | 'down') => async (page: Page) => {
      worked.push(await workOfFlings(page, direction));
    };
    missed.push([await timeLost(bare, fling('up')), await timeLost(list, fling(direction))]);
    work.push(worked as [number, number]);
  }
  // The first flings only warm both up.
  return { work: work.slice(1), missed: missed.slice(1) };
}

/** A list of 2,000 rows that hold little more than texts. */
export async function openBareTexts(browser: Browser, address: string): Promise<Page> {
  const page = await openPhone(browser, address);
  await page.goto('/?gallery=timeline-list&plain');
  await page.getByText('No. 2000', { exact: true }).waitFor();
  return page;
}
