import { crc32, deflateSync } from 'node:zlib';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { BARE_PAGE, loadModules } from './page-modules';

type Device = {
  cleanCopy: import('@/native/clean-copy').CleanCopyModule;
  files: typeof import('@/platform/files').files;
};
declare const device: Device;

const SOURCE = 'file:///cache/source.dat';
const IMAGE = 'file:///cache/source.jpg';
const COPY = 'file:///cache/copy-1.jpg';

async function load(page: Page) {
  const modules = `export { cleanCopyStandIn as cleanCopy } from '@/native/stand-ins/clean-copy'; export { files } from '@/platform/files';`;
  await loadModules(page, 'device', modules);
}

browserTest('a clean copy covers what was read on the photo, and nobody else is asked', async ({ open, server }) => {
  const anna = await open('Anna', BARE_PAGE);
  await load(anna);
  const asked = new Set<string>();
  anna.on('request', request => asked.add(new URL(request.url()).origin));
  const seen = await anna.evaluate(
    async ([source, image, copy]) => {
      const canvas = new OffscreenCanvas(3000, 1500);
      const context = canvas.getContext('2d')!;
      context.fillStyle = 'white';
      context.fillRect(0, 0, 3000, 1500);
      context.fillStyle = 'black';
      context.font = '90px sans-serif';
      context.fillText('Паспорт 4509 123456', 200, 300);
      context.fillText('anna@example.org', 200, 1200);
      const photo = await canvas.convertToBlob({ type: 'image/png' });
      await device.files.write(source, new Uint8Array(await photo.arrayBuffer()));

      const prepared = await device.cleanCopy.prepareImage(source, image);
      const { blocks } = await device.cleanCopy.recognizeText(image);
      const { x, y, width, height } = blocks[0]!.rect;
      const rendered = await device.cleanCopy.renderImage(image, copy, [x, y, width, height]);
      return {
        prepared,
        rendered,
        texts: blocks.map(({ text }) => text),
        after: await device.cleanCopy.recognizeText(copy),
      };
    },
    [SOURCE, IMAGE, COPY] as const,
  );
  expect(seen.prepared).toEqual({ width: 2048, height: 1024 });
  expect(seen.rendered).toEqual(seen.prepared);
  expect(seen.texts).toEqual(['Паспорт 4509 123456', 'anna@example.org']);
  expect(seen.after.blocks.map(({ text }) => text)).toEqual(['anna@example.org']);
  expect([...asked]).toEqual([new URL(server.url).origin]);
});

browserTest('a canceled recognition fails at once, and others go on', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await load(anna);
  const [canceled, next] = await anna.evaluate(
    async ([source, image]) => {
      const photo = await new OffscreenCanvas(400, 400).getContext('2d')!.canvas.convertToBlob();
      await device.files.write(source, new Uint8Array(await photo.arrayBuffer()));
      await device.cleanCopy.prepareImage(source, image);
      const first = device.cleanCopy.recognizeText(image).catch((error: Error) => error.name);
      await device.cleanCopy.cancel(image);
      return [await first, await device.cleanCopy.recognizeText(image)];
    },
    [SOURCE, IMAGE] as const,
  );
  expect(canceled).toBe('AbortError');
  expect(next).toMatchObject({ blocks: [], limitedLanguages: true });
});

browserTest(
  'a recognition without a connection fails',
  async ({ open }) => {
    const anna = await open('Anna', BARE_PAGE);
    await load(anna);
    await anna.route('**/rus.traineddata.gz', route => route.abort());
    const failure = await anna.evaluate(
      async ([source, image]) => {
        const photo = await new OffscreenCanvas(40, 40).getContext('2d')!.canvas.convertToBlob();
        await device.files.write(source, new Uint8Array(await photo.arrayBuffer()));
        await device.cleanCopy.prepareImage(source, image);
        return device.cleanCopy.recognizeText(image).catch((error: Error) => error.message);
      },
      [SOURCE, IMAGE] as const,
    );
    expect(failure).toMatch(/^The text could not be read/);
  },
  { expected: /Failed to load resource/ },
);

/** A black picture of that size, in a few kilobytes. */
function blackPng(width: number, height: number): Buffer {
  const part = (name: string, content: Buffer) => {
    const named = Buffer.concat([Buffer.from(name), content]);
    const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(content.length);
    check.writeUInt32BE(crc32(named));
    return Buffer.concat([length, named, check]);
  };
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header[8] = 1;
  const rows = deflateSync(Buffer.alloc((1 + Math.ceil(width / 8)) * height));
  const start = Buffer.from('89504e470d0a1a0a', 'hex');
  return Buffer.concat([start, part('IHDR', header), part('IDAT', rows), part('IEND', Buffer.alloc(0))]);
}

browserTest('a photo beyond 64 megapixels is refused by name, one just below is made smaller', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  await load(anna);
  const prepare = (photo: Buffer) =>
    anna.evaluate(
      async ([source, image, bytes]) => {
        await device.files.write(
          source,
          Uint8Array.from(atob(bytes), character => character.charCodeAt(0)),
        );
        return device.cleanCopy.prepareImage(source, image).catch((error: Error) => error.message);
      },
      [SOURCE, IMAGE, photo.toString('base64')] as const,
    );
  expect(await prepare(blackPng(8001, 8000))).toBe('CLEAN_COPY_TOO_LARGE');
  expect(await prepare(blackPng(8000, 8000))).toEqual({ width: 2048, height: 2048 });
});
