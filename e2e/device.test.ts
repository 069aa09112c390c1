import { join } from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { PROJECT } from '../scripts/run-program';
import { browserTest } from './browser-test';

type Device = {
  keyValueStore: typeof import('@/platform/key-value-store').keyValueStore;
  secrets: typeof import('@/platform/secrets').secrets;
  files: typeof import('@/platform/files').files;
  singleTab: typeof import('@/platform/single-tab').singleTab;
  blobs: import('@/native/media-module').BlobStoreModule;
};
declare const device: Device;

/** A page of the app's address without the app, which would keep things of its own. */
const BARE_PAGE = { path: '/health' };

/** Puts the device modules of a browser into the page, as `device`. */
async function loadDevice(page: Page): Promise<void> {
  const bundle = await build({
    stdin: {
      contents: `
        export { keyValueStore } from '@/platform/key-value-store';
        export { secrets } from '@/platform/secrets';
        export { files } from '@/platform/files';
        export { singleTab } from '@/platform/single-tab';
        export { blobStoreStandIn as blobs } from '@/native/stand-ins/blob-store';`,
      resolveDir: PROJECT,
    },
    tsconfig: join(PROJECT, 'tsconfig.json'),
    resolveExtensions: ['.web.ts', '.ts', '.js'],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'device',
  });
  await page.evaluate(`${bundle.outputFiles[0]!.text}; globalThis.device = device;`);
}

browserTest('what the device keeps is the same after a new start', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await loadDevice(anna);
  const address = await anna.evaluate(async () => {
    await device.keyValueStore.multiSet([
      ['long', 'я'.repeat(20_000_000)],
      ['gone', '1'],
    ]);
    await device.keyValueStore.multiRemove(['gone']);
    await device.secrets.set('session', 'тайна', 'after-first-unlock');
    await device.blobs.localBlobRemove('voice', 'heard');
    await device.files.write(`${device.files.documents}a/${encodeURIComponent('отчёт 50%?.txt')}`, 'текст');
    await device.files.append(
      `${device.files.documents}a/${encodeURIComponent('отчёт 50%?.txt')}`,
      new Uint8Array([33]),
    );
    return await device.files.list(`${device.files.documents}a/`);
  });
  await anna.reload();
  await loadDevice(anna);
  const kept = await anna.evaluate(async () => ({
    keys: await device.keyValueStore.getAllKeys(),
    long: (await device.keyValueStore.getItem('long'))?.length,
    secret: await device.secrets.get('session'),
    blob: await device.blobs.localBlobImport('voice', 'heard', 'old'),
    files: await device.files.list(`${device.files.documents}a`),
    text: await device.files.readText(`${device.files.documents}a/отчёт 50%?.txt`),
  }));
  expect(kept).toEqual({
    keys: ['long'],
    long: 20_000_000,
    secret: 'тайна',
    blob: { kind: 'removed' },
    files: address,
    text: 'текст!',
  });
});

browserTest('a profile runs in one tab at a time', async ({ open }) => {
  const first = await open('Anna', BARE_PAGE);
  const second = await first.context().newPage();
  await second.goto(BARE_PAGE.path);
  for (const tab of [first, second]) {
    await loadDevice(tab);
    await tab.evaluate(() => {
      device.singleTab.watch(change => {
        document.title = change;
      });
    });
  }
  const claim = (tab: Page) => tab.evaluate(() => device.singleTab.claim());
  expect(await claim(first)).toBe(true);
  expect(await claim(second)).toBe(false);
  await second.evaluate(() => device.singleTab.takeOver());
  await first.waitForFunction(() => document.title === 'lost');
  expect(await claim(first)).toBe(false);
  await second.close();
  await first.waitForFunction(() => document.title === 'free');
  expect(await claim(first)).toBe(true);
});
