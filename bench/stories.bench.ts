/*
 * Drives the story measurements from outside the browser and judges their results. The functions
 * are loaded into a bare page as `app`, and each `evaluate` calls one of them there. The order
 * matters: somebody signs in, photos are published before their pictures are timed, and chats are
 * stored before they are searched.
 */
import { chromium } from 'playwright-core';
import { BARE_PAGE, loadModules } from '../e2e/page-modules';
import { findChromium } from '../scripts/chromium';
import { startServer } from '../server/start';
import { registeredPerson } from '../server/testing/test-person';
import { judge } from './compare';

// In a real browser, with a real server. The rival of the first picture fetches, opens, stores and draws the same parts,
// one after the other, and does nothing else.

declare const app: typeof import('./stories-in-page');

const LONGEST_HOLD = 50;

const server = await startServer({ development: true, log: () => {} });
const browser = await chromium.launch({ executablePath: findChromium() });
try {
  const page = await browser.newPage();
  await page.goto(server.url + BARE_PAGE.path);
  await loadModules(page, 'app', `export * from './bench/stories-in-page';`);
  const { key: publicKey, secretKey, token } = await registeredPerson('anna', server);
  // Arguments reach the page as plain data, so the secret key travels as hex.
  const person = { publicKey, secretKey: Buffer.from(secretKey).toString('hex') };
  await page.evaluate(([one, url, pass]) => app.signIn(one, url, pass), [person, server.url, token] as const);

  await page.evaluate(() => app.publishPhotos(15));
  const pictures = await page.evaluate(([url, pass]) => app.timePictures(url, pass), [server.url, token] as const);
  judge('the first picture of a status, against a bare loop', 1 / 1.3, pictures);

  await page.evaluate(() => app.storeChats(200, 1000));
  const table: Record<string, object> = {};
  for (const search of ['the first search', 'the next one']) {
    // The first search meets the 20 ended statuses; the second goes over the same chats after that
    // purge.
    const { total, longest } = await page.evaluate(() => app.searchChats());
    table[search] = { 'in all': `${total.toFixed(0)} ms`, 'holds the page for': `${longest.toFixed(0)} ms` };
    // The limit stands in the place of the baseline: with `wanted` 1, a hold of 40 ms gives 50 /
    // 40 = 1.25 and is enough.
    judge(`${search} for old statuses in 200 chats: the longest hold, against 50 ms`, 1, [[LONGEST_HOLD, longest]]);
  }
  console.table(table);
} finally {
  await browser.close();
  await server.close();
}
