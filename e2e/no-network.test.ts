import { cpSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, expect } from 'vitest';
import { BROWSER_APP } from '../scripts/browser-app';
import { browserTest } from './browser-test';
import { message, write } from './chat-steps';
import { openChat } from './home-steps';

const site = mkdtempSync(join(tmpdir(), 'rivu-site-'));
afterAll(() => rmSync(site, { recursive: true }));

/** Puts another build in the place of the one that is there: all its files have other names. */
function release(): void {
  const rename = (text: string) =>
    text.replace(/(?<=[.-])[0-9a-f]{32}(?=\.\w)/g, digest => [...digest].reverse().join(''));
  for (const entry of readdirSync(site, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const file = join(entry.parentPath, entry.name);
    if (/\.(js|json|html)$/.test(file)) writeFileSync(file, rename(readFileSync(file, 'utf8')));
    renameSync(file, join(entry.parentPath, rename(entry.name)));
  }
}

const buildOf = (page: Page) => page.locator('script[data-files]').getAttribute('data-files');

/** Ends the network once the page's build is kept, and takes what the browser keeps by itself. */
async function loseNetwork(page: Page): Promise<string> {
  const build = (await buildOf(page))!;
  await expect.poll(() => page.evaluate(async () => (await caches.match('/'))?.text())).toContain(build);
  await (await page.context().newCDPSession(page)).send('Network.clearBrowserCache');
  await page.context().setOffline(true);
  return build;
}

async function reloadWithoutNetwork(page: Page): Promise<void> {
  const build = await loseNetwork(page);
  await page.reload();
  expect(await buildOf(page)).toBe(build);
}

browserTest(
  'without a network the app opens, shows what was said, and sends later what is written',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'] });
    const boris = await open('Boris', { account: true });
    await openChat(boris, 'Anna');
    await write(boris, 'Call me');
    await openChat(anna, 'Boris');
    await message(anna, 'Call me').waitFor();

    await reloadWithoutNetwork(anna);
    await openChat(anna, 'Boris');
    await message(anna, 'Call me').waitFor();
    await write(anna, 'In a tunnel');
    await message(anna, 'In a tunnel').waitFor();
    // It is stored, and an attempt to send it has failed.
    await anna.getByRole('button', { name: 'Повторить отправку' }).waitFor();
    await anna.goto(`/web#invite=${'1'.repeat(32)}.${'2'.repeat(64)}`);
    await anna.getByRole('tab', { name: 'Настройки' }).waitFor();
    await anna.context().setOffline(false);
    await message(boris, 'In a tunnel').waitFor();
    await anna.getByRole('button', { name: 'Принять приглашение и запросить код' }).waitFor();
  },
  { expected: /ERR_INTERNET_DISCONNECTED/ },
);

browserTest(
  'a new build opens at once while there is a network, and then without one, too',
  async ({ open }) => {
    cpSync(BROWSER_APP, site, { recursive: true });
    const anna = await open('Anna', { account: true });
    const old = await buildOf(anna);
    await reloadWithoutNetwork(anna);
    await anna.context().setOffline(false);
    release();
    await anna.reload();
    expect(await buildOf(anna)).not.toBe(old);
    await reloadWithoutNetwork(anna);
    await anna.getByRole('tab', { name: 'Настройки' }).waitFor();
  },
  { site, expected: /ERR_INTERNET_DISCONNECTED/ },
);

browserTest(
  'the worker gives the files of an open page only once the network has ended',
  async ({ open }) => {
    const anna = await open('Anna', { account: true });
    await anna.evaluate(() => navigator.serviceWorker.ready.then(() => {}));
    const scripts = new Map<string, boolean>();
    anna.on('response', answer => {
      if (answer.request().resourceType() === 'script') scripts.set(answer.url(), answer.fromServiceWorker());
    });
    await anna.reload();
    await anna.getByRole('tab', { name: 'Настройки' }).waitFor();
    expect(scripts.size).toBeGreaterThan(3);
    // Chromium compiles those that come from the worker anew each time it is started.
    expect([...scripts].filter(([, isFromWorker]) => isFromWorker)).toEqual([]);
    await loseNetwork(anna);
    const [file = ''] = scripts.keys();
    expect(await anna.evaluate(async file => (await fetch(file)).ok, file)).toBe(true);
  },
  { expected: /ERR_INTERNET_DISCONNECTED/ },
);
