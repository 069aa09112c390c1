import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest, type Stage } from './browser-test';
import { BARE_PAGE, bundleModules, loadModules } from './page-modules';

declare const devices: typeof import('./call-side');
declare const side: import('./call-side').CallSide;

/** Anna calls Boris, who takes the call. */
async function call({ open }: Stage): Promise<[anna: Page, boris: Page]> {
  const pages: [Page, Page] = [await open('Anna', BARE_PAGE), await open('Boris', BARE_PAGE)];
  for (const page of pages) {
    await page.context().grantPermissions(['microphone', 'camera']);
    await loadModules(page, 'devices', `export * from './e2e/call-side';`);
    await page.evaluate('globalThis.side = new devices.CallSide()');
  }
  await pages[0].evaluate(() => side.capture());
  await negotiate(...pages);
  return pages;
}

async function negotiate(anna: Page, boris: Page, iceRestart = false): Promise<void> {
  const offer = await anna.evaluate(iceRestart => side.offer(iceRestart), iceRestart);
  const answer = await boris.evaluate(offer => side.answer(offer), offer);
  await anna.evaluate(answer => side.accept(answer), answer);
  for (const page of [anna, boris]) {
    await expect.poll(() => page.evaluate(() => side.connection.connectionState)).toBe('connected');
  }
}

const touch = (page: Page) => page.mouse.click(10, 10);
const hears = (page: Page) => expect.poll(() => page.evaluate(() => side.hears()));
const sees = (page: Page) => expect.poll(() => page.evaluate(() => devices.seesMovement()));

browserTest('two people hear and see each other, unless one of them wants otherwise', async stage => {
  const [anna, boris] = await call(stage);
  for (const page of [anna, boris]) {
    await touch(page);
    await hears(page).toBe(true);
    await sees(page).toBe(true);
  }

  await anna.evaluate(() => side.mute(true));
  await hears(boris).toBe(false);
  await anna.evaluate(() => side.setCamera(undefined));
  await sees(boris).toBe(false);

  await anna.evaluate(() => side.mute(false));
  await anna.evaluate(() => side.setCamera('environment'));
  const path = () => anna.evaluate(() => side.connection.localDescription!.sdp.match(/a=ice-ufrag:.+/)![0]);
  const before = await path();
  await negotiate(anna, boris, true);
  expect(await path()).not.toBe(before);
  await hears(boris).toBe(true);
  await sees(boris).toBe(true);
});

browserTest('a page that may not play yet says so, and is heard at the first touch', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await anna.addInitScript(await bundleModules('devices', `export * from './e2e/call-side';`));
  await anna.addInitScript(() => {
    window.addEventListener('load', () => {
      const { stream } = new AudioContext().createMediaStreamDestination();
      const tell = async () => {
        document.title = (await audio.outputs()).notice ?? 'heard';
      };
      const audio = devices.attachAudio(stream, { captureReady: Promise.resolve(), blocked: () => void tell() });
    });
  });
  await anna.reload();
  await expect.poll(() => anna.title()).toBe('Коснитесь экрана, чтобы слышать собеседника.');
  await touch(anna);
  await expect.poll(() => anna.title()).toBe('heard');
});

browserTest('a microphone that is taken away ends, and can not be had again', async stage => {
  const [anna] = await call(stage);
  await anna.context().clearPermissions();
  await expect.poll(() => anna.evaluate(() => side.microphone!.getTracks()[0]!.readyState)).toBe('ended');
  await expect(anna.evaluate(() => side.capture())).rejects.toThrow(
    'Разрешите доступ к микрофону в настройках устройства.',
  );
});
