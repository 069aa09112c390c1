import { BARE_PAGE } from '../e2e/page-modules';
import { fillPhone, People } from '../e2e/people';
import { launchBrowser, openPhone } from '../e2e/phone';
import { drawPhotos, type PickedFile } from '../e2e/picked-files';
import { BROWSER_APP, buildBrowserApp } from '../scripts/browser-app';
import { startServer } from '../server/start';
import { judge } from './compare';
import { compareFlings, openBareTexts } from './flung-list';
import { SLOWDOWN } from './lost-pictures';
import { mediaOf, mixed, talk } from './mixed-chat';

const ROUNDS = 21;
const MOST_LATE_MS = 200;

await buildBrowserApp();
const server = await startServer({ site: BROWSER_APP, development: true, asksConsent: true, log: () => {} });
const browser = await launchBrowser();
const page = await openPhone(browser, server.url);
await page.goto(BARE_PAGE.path);
const [{ buffer: photo }] = (await drawPhotos(page, 1)) as [PickedFile];
const histories = {
  Boris: talk(100, 'The end with Boris'),
  Clara: talk(10_000, 'The end with Clara'),
  Dora: await mixed(talk(2000, 'The end with Dora'), photo),
};
const media = mediaOf('Dora', histories.Dora, photo);
const phone = await new People(server).phoneOf('Anna', Object.keys(histories), histories, media);
await fillPhone(page, new URL(server.url), phone);
await page.goto('/');

/** Milliseconds from the press on a contact until the newest message is seen. */
async function timeOpening(name: string): Promise<number> {
  const button = page.getByRole('button', { name: `Открыть диалог: ${name}` }).last();
  const time = await button.evaluate(async (element, newest) => {
    const start = performance.now();
    (element as HTMLElement).click();
    for (;;) {
      const rows = [...document.querySelectorAll('[role=group]')];
      const row = rows.find(({ textContent }) => textContent?.includes(newest));
      if (row?.checkVisibility({ opacityProperty: true })) return performance.now() - start;
      await new Promise(requestAnimationFrame);
    }
  }, `The end with ${name}`);
  await page.getByRole('button', { name: 'К списку собеседников' }).click();
  await button.waitFor();
  return time;
}

// The first opening reads the history.
for (const name of ['Boris', 'Clara']) await timeOpening(name);
await page.waitForTimeout(3000);
const device = await page.context().newCDPSession(page);
await device.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
const times: [short: number, long: number][] = [];
for (let round = 0; round < ROUNDS; round++) times.push([await timeOpening('Boris'), await timeOpening('Clara')]);
judge('a chat of 10,000 messages is opened, against one of 100', 1 / 1.5, times);

const bare = await openBareTexts(browser, server.url);
await device.send('Emulation.setCPUThrottlingRate', { rate: 1 });
// A mouse would stay over the rows, which follow it while they pass.
await page.getByRole('button', { name: 'Открыть диалог: Dora' }).last().tap();
await page.getByText('The end with Dora').waitFor();
const { work, late } = await compareFlings(bare, page, 'up');
judge('2,000 mixed messages are flung, against as many bare texts', 1 / 1.5, work);
judge(
  `lateness of its pictures, against ${MOST_LATE_MS} ms more than with bare texts`,
  1,
  late.map(([bare, chat]) => [bare + MOST_LATE_MS, chat]),
);
await browser.close();
await server.close();
