import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { BARE_PAGE, loadModules } from './page-modules';

type Device = {
  shares: import('@/platform/shared-content').IncomingShares;
  files: typeof import('@/platform/files').files;
};
declare const device: Device;

async function load(page: Page) {
  const modules = `export { incomingShares as shares } from '@/platform/shared-content'; export { files } from '@/platform/files';`;
  await loadModules(page, 'device', modules);
}

browserTest('what another app shares waits until the app takes it', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await load(anna);
  await anna.evaluate(async () => {
    device.shares.watch(() => {});
    await navigator.serviceWorker.ready;
    // The form that a browser sends for an installed app.
    document.body.innerHTML = `<form method="post" action="/share" enctype="multipart/form-data">
      <input name="title" value=""><input name="text" value="Смотри: https://example.org/a">
      <input name="url" value="https://example.org/a"><input type="file" name="files" multiple></form>`;
  });
  await anna.setInputFiles('input[type=file]', [
    { name: 'фото 1.jpg', mimeType: 'image/jpeg', buffer: Buffer.from('picture') },
    { name: 'отчёт', mimeType: '', buffer: Buffer.from('report') },
  ]);
  await Promise.all([anna.waitForURL('/'), anna.evaluate(() => document.querySelector('form')!.submit())]);

  await anna.goto(BARE_PAGE.path);
  await load(anna);
  const { texts, files, contents, next } = await anna.evaluate(async () => {
    type Content = import('@/platform/shared-content').SharedContent;
    const taken: Content[] = [];
    // Whoever can't keep it now gets it again.
    const fail = () => Promise.reject(new Error('full'));
    await device.shares.take(fail).catch(() => {});
    const keep = async (content: Content) => void taken.push(content);
    await device.shares.take(keep);
    const { texts, files } = taken[0]!;
    const contents = await Promise.all(files.map(({ uri }) => device.files.readText(uri)));
    return { texts, files, contents, next: await device.shares.take(keep) };
  });
  expect(texts).toEqual(['Смотри: https://example.org/a']);
  expect(files).toMatchObject([
    { name: 'фото 1.jpg', mime: 'image/jpeg', size: 7 },
    { name: 'отчёт', mime: 'application/octet-stream', size: 6 },
  ]);
  expect(contents).toEqual(['picture', 'report']);
  expect(next).toBe(false);
  // While the server answers, no page waits for the worker.
  expect(
    await anna.evaluate(
      () => (performance.getEntriesByType('navigation')[0] as PerformanceNavigationTiming).workerStart,
    ),
  ).toBe(0);
});
