import { BARE_PAGE, loadModules } from '../e2e/page-modules';
import { launchBrowser, openPhone } from '../e2e/phone';
import { PROJECT } from '../scripts/run-program';
import { startServer } from '../server/start';
import { compare } from './compare';

declare const device: typeof import('@/native/media-module') & typeof import('@/platform/files');
declare const photo: Blob;

const server = await startServer({ site: PROJECT, development: true, log: () => {} });
const browser = await launchBrowser();
const page = await openPhone(browser, server.url);
await page.goto(BARE_PAGE.path);
await loadModules(
  page,
  'device',
  `export { mediaModule } from '@/native/media-module'; export { files } from '@/platform/files';`,
);

// 12 megapixels and 3 MB, as phones take them.
await page.evaluate(async () => {
  const canvas = new OffscreenCanvas(4000, 3000);
  const pen = canvas.getContext('2d')!;
  for (let spot = 0; spot < 60_000; spot++) {
    pen.fillStyle = `hsl(${Math.random() * 360} 60% 50% / 0.5)`;
    pen.fillRect(Math.random() * 4000, Math.random() * 3000, 20, 20);
  }
  const content = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 });
  await device.files.write(`${device.files.cache}photo.jpg`, new Uint8Array(await content.arrayBuffer()));
  Object.assign(globalThis, { photo: content });
});

await compare('preparing a photo of 12 megapixels, against one bare pass over a canvas', {
  wanted: 0.8,
  baseline: () =>
    page.evaluate(async () => {
      const picture = await createImageBitmap(photo);
      const canvas = new OffscreenCanvas(1600, 1200);
      canvas.getContext('2d')!.drawImage(picture, 0, 0, 1600, 1200);
      picture.close();
      await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.78 });
    }),
  candidate: () =>
    page.evaluate(async () => {
      const limits = { maxEdge: 1600, maxPixels: 25e6, quality: 0.78, inputMaxBytes: 2e7, outputMaxBytes: 2e7 };
      const source = `${device.files.cache}photo.jpg`;
      const { uri } = await device.mediaModule().prepareImageWithLimit('1', source, { mime: 'image/jpeg', ...limits });
      await device.files.remove(uri);
    }),
});
await browser.close();
await server.close();
