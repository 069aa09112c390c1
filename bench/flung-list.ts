import type { Browser, Page } from 'playwright-core';
import { openPhone } from '../e2e/phone';
import { timePictures, watchPictures } from './lost-pictures';

const FLINGS = 6;
const ROUNDS = 5;

/** Flings a page's list to and fro, mostly in one direction. */
async function fling(page: Page, direction: 'up' | 'down'): Promise<void> {
  const device = await page.context().newCDPSession(page);
  for (let count = 0; count < FLINGS; count++) {
    const isBack = count % 4 === 3;
    const yDistance = (direction === 'up') === isBack ? -2000 : 2000;
    await device.send('Input.synthesizeScrollGesture', { x: 200, y: 450, yDistance, speed: 5000 });
  }
  await device.detach();
}

/**
 * Both for bare texts, which are flung up, and for another list, in turns: how long they work, and how much of it makes
 * pictures late. No list of 500 rows comes to its end.
 */
export async function compareFlings(bare: Page, list: Page, direction: 'up' | 'down') {
  for (const page of [bare, list]) await watchPictures(page);
  const work: [bare: number, list: number][] = [];
  const late: [bare: number, list: number][] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    const texts = await timePictures(bare, page => fling(page, 'up'));
    const rows = await timePictures(list, page => fling(page, direction));
    // The first flings only warm both up.
    if (!round) continue;
    work.push([texts.work, rows.work]);
    late.push([texts.late, rows.late]);
  }
  return { work, late };
}

/** A list of 2,000 rows that hold little more than texts. */
export async function openBareTexts(browser: Browser, address: string): Promise<Page> {
  const page = await openPhone(browser, address);
  await page.goto('/?gallery=timeline-list&plain');
  await page.getByText('No. 2000', { exact: true }).waitFor();
  return page;
}
