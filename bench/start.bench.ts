import { launchBrowser, openPhone } from '../e2e/phone';
import { BROWSER_APP, buildBrowserApp } from '../scripts/browser-app';
import { startServer } from '../server/start';
import { judge } from './compare';
import { buildPage } from './own-page';

const ROUNDS = 21;
/** About a phone of the middle class. */
const SLOWDOWN = 4;

/** A page with one text. */
const EMPTY_PAGE = `
  import { registerRootComponent } from 'expo';
  import { createElement } from 'react';
  import { Text, View } from 'react-native';
  registerRootComponent(() => createElement(View, null, createElement(Text, null, 'Empty')));`;

await buildBrowserApp();
const emptyPage = buildPage('empty-page', EMPTY_PAGE);
const browser = await launchBrowser();
const servers = await Promise.all(
  [emptyPage, BROWSER_APP].map(site => startServer({ site, development: true, log: () => {} })),
);

/** Milliseconds from the opening by somebody new until `text` has been drawn. */
async function timeUntil(text: string, address: string): Promise<number> {
  const page = await openPhone(browser, address);
  await page.addInitScript(`(function look() {
    const isThere = document.body?.textContent.includes(${JSON.stringify(text)});
    requestAnimationFrame(isThere ? () => setTimeout(() => console.log('drawn', performance.now())) : look);
  })()`);
  const device = await page.context().newCDPSession(page);
  await device.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
  // The page reports by itself: to ask it would take its time from the start, and not the same of both pages.
  const report = page.waitForEvent('console', message => message.text().startsWith('drawn'));
  await page.goto('/');
  const time = Number((await report).text().split(' ')[1]);
  await page.context().close();
  return time;
}

// They take turns, as in `compare`, which can't be used here: most of what it would measure is the browser's new window.
const times: [empty: number, app: number][] = [];
for (let round = 0; round <= ROUNDS; round++) {
  times.push([await timeUntil('Empty', servers[0]!.url), await timeUntil('Создать аккаунт', servers[1]!.url)]);
}
// The first round only warms the browser up.
times.shift();
judge('the first page of somebody new, against an empty one', 1 / 1.5, times);
await browser.close();
await Promise.all(servers.map(server => server.close()));
