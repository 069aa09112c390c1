import type { Page } from 'playwright-core';
import { fillPhone, People } from '../e2e/people';
import { launchBrowser, openPhone } from '../e2e/phone';
import { BROWSER_APP, buildBrowserApp } from '../scripts/browser-app';
import { startServer } from '../server/start';
import { judge } from './compare';
import { timePictures, watchPictures } from './lost-pictures';

const PLACE = { latitude: 55.75, longitude: 37.62 };
const DRAGS = 8;

await buildBrowserApp();
const server = await startServer({ site: BROWSER_APP, development: true, asksConsent: true, log: () => {} });
const browser = await launchBrowser();

const page = await openPhone(browser, server.url);
const text = `geo:${PLACE.latitude},${PLACE.longitude};u=10`;
const place = { id: 'a'.repeat(32), from: 'peer', text, time: Date.now(), status: 'delivered' } as const;
const phone = await new People(server).phoneOf('Anna', ['Boris'], { Boris: [place] });
await fillPhone(page, new URL(server.url), phone);
await page.goto('/');
await page.getByRole('button', { name: 'Открыть диалог: Boris' }).last().tap();
await page.getByRole('button', { name: 'Открыть карту' }).tap();
await page.getByRole('heading', { name: 'Местоположение' }).waitFor();

// The same pictures as one, which follows the finger.
const bare = await openPhone(browser, server.url);
await bare.goto('/health');
await bare.evaluate(async () => {
  const picture = document.createElement('canvas');
  picture.width = picture.height = 12 * 256;
  const drawn = Array.from({ length: 144 }, async (_, index) => {
    const [column, row] = [index % 12, Math.floor(index / 12)];
    const tile = new Image();
    tile.src = `/15/${19_800 + column}/${10_230 + row}.png`;
    await tile.decode();
    picture.getContext('2d')!.drawImage(tile, 256 * column, 256 * row);
  });
  await Promise.all(drawn);
  picture.style.cssText = 'position: fixed; left: -1300px; top: -1300px; touch-action: none; will-change: transform';
  document.body.replaceChildren(picture);
  let [last, x, y]: [Touch | undefined, number, number] = [undefined, 0, 0];
  picture.addEventListener('touchstart', ({ touches }) => (last = touches[0]));
  picture.addEventListener('touchmove', ({ touches }) => {
    x += touches[0]!.pageX - last!.pageX;
    y += touches[0]!.pageY - last!.pageY;
    last = touches[0];
    picture.style.transform = `translate(${x}px, ${y}px)`;
  });
});

/** Back and forth, as a finger moves: a little with each picture. */
async function drag(page: Page): Promise<void> {
  const device = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
    device.send('Input.dispatchTouchEvent', { type, touchPoints });
  for (let count = 0; count < DRAGS; count++) {
    const way = count % 2 ? -1 : 1;
    await touch('touchStart', { x: 200, y: 400 });
    for (let step = 1; step <= 25; step++) {
      await Promise.all([
        touch('touchMove', { x: 200 + 5 * way * step, y: 400 + 10 * way * step }),
        new Promise(next => setTimeout(next, 16)),
      ]);
    }
    await touch('touchEnd');
  }
}

for (const each of [bare, page]) {
  await drag(each);
  await watchPictures(each);
}
const losses: [bare: number, map: number][] = [];
for (let round = 0; round < 5; round++) {
  losses.push([(await timePictures(bare, drag)).late, (await timePictures(page, drag)).late]);
}
judge('pictures missed while a map is dragged, against its tiles as one picture', 1 / 2, losses);
await browser.close();
await server.close();
