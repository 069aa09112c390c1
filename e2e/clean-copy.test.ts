import { crc32, deflateSync } from 'node:zlib';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { openNewGroup } from './group-steps';
import { openChat } from './home-steps';
import { BARE_PAGE, loadModules } from './page-modules';
import { type PickedFile, pick, twoChats } from './picked-files';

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
function blackPng(width: number, height: number, isWhole = true): Buffer {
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
  const rows = isWhole ? deflateSync(Buffer.alloc((1 + Math.ceil(width / 8)) * height)) : Buffer.alloc(9);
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

const LINES = ['Привет с озера', '+7 912 345-67-89', '4111 1111 1111 1111', 'ул. Ленина, д. 5', 'Good weather today'];
/** Where each line stands, in fractions of the photo. */
const LINE = { x: 0.1, height: 0.04, y: (index: number) => 0.12 + 0.17 * index };
/** What a camera notes beside the picture. */
const NOTES = 'GPS 55.7558, 37.6173';

async function privatePhoto(page: Page): Promise<PickedFile> {
  const content = await page.evaluate(
    async ({ lines, left, tops }) => {
      const canvas = new OffscreenCanvas(1600, 2000);
      const pen = canvas.getContext('2d')!;
      pen.fillStyle = 'white';
      pen.fillRect(0, 0, 1600, 2000);
      pen.fillStyle = 'black';
      pen.font = '64px sans-serif';
      pen.textBaseline = 'top';
      for (const [index, line] of lines.entries()) pen.fillText(line, left * 1600, tops[index]! * 2000);
      const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.95 });
      return [...new Uint8Array(await blob.arrayBuffer())];
    },
    { lines: LINES, left: LINE.x, tops: LINES.map((_, index) => LINE.y(index)) },
  );
  const notes = Buffer.from(`\0\0\0\0Exif\0\0${NOTES}`);
  notes.writeUInt16BE(0xffe1, 0);
  notes.writeUInt16BE(notes.length - 2, 2);
  const picture = Buffer.from(content);
  const buffer = Buffer.concat([picture.subarray(0, 2), notes, picture.subarray(2)]);
  return { name: 'letter.jpg', mimeType: 'image/jpeg', buffer };
}

/** Covers a line by hand; the last one with all that is below. */
async function coverLine(page: Page, index: number): Promise<void> {
  await page.getByRole('button', { name: 'Выделить вручную' }).click();
  const { x, y, width, height } = (await page.getByTestId('clean-copy-image').boundingBox())!;
  const [top, bottom] = [LINE.y(index) - 0.01, LINE.y(index) + LINE.height + 0.01];
  await page.mouse.move(x + 0.05 * width, y + top * height);
  await page.mouse.down();
  await page.mouse.move(x + 0.5 * width, y + bottom * height, { steps: 3 });
  await page.mouse.move(x + 0.95 * width, y + (index === LINES.length - 1 ? 1.3 : bottom) * height);
  await page.mouse.up();
  await page.getByRole('button', { name: 'Закончить выделение' }).click();
}

/** What is seen of each line: "black" where it is covered, "text" where something is written. */
function seenLines(page: Page, picture: string): Promise<string[]> {
  return page.evaluate(
    async ({ picture, tops, left, high }) => {
      const image = await createImageBitmap(await (await fetch(picture)).blob());
      const pen = new OffscreenCanvas(image.width, image.height).getContext('2d')!;
      pen.drawImage(image, 0, 0);
      return tops.map(top => {
        const { width, height } = image;
        // Where letters are thick: the tiny picture has a few points for each line.
        const place = [left * 1.2 * width, (top + high / 3) * height, 0.2 * width, Math.max(1, (high / 6) * height)];
        const { data } = pen.getImageData(...(place.map(Math.round) as [number, number, number, number]));
        return data.some((value, index) => index % 4 === 0 && value > 100) ? 'text' : 'black';
      });
    },
    { picture, tops: LINES.map((_, index) => LINE.y(index)), left: LINE.x, high: LINE.height },
  );
}

/** The newest photo of the chat as it came, and the tiny one that came before it. */
async function received(page: Page): Promise<{ file: Buffer; preview: string }> {
  const photo = page.getByRole('group', { name: 'Действия с сообщением' }).last();
  await photo.getByRole('button', { name: 'Открыть фото' }).waitFor();
  await photo.click({ button: 'right', position: { x: 20, y: 60 } });
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Сохранить' }).click();
  const parts: Buffer[] = [];
  for await (const part of await (await download).createReadStream()) parts.push(part as Buffer);
  const file = Buffer.concat(parts);
  // An answer quotes a photo by its preview.
  await photo.click({ button: 'right', position: { x: 20, y: 60 } });
  await page.getByRole('button', { name: 'Ответить' }).click();
  const preview = await page.locator('img[src^="data:image/jpeg"]').last().getAttribute('src');
  return { file, preview: preview! };
}

/** Photos in the clear that lie in the device's cache folder, and folders of work on them. */
function leftInCache(page: Page): Promise<string[]> {
  return page.evaluate(async () => {
    const cache = await (await navigator.storage.getDirectory()).getDirectoryHandle('cache');
    const names = await Array.fromAsync(cache.keys());
    return names.filter(name => /^rivu-clean-|\.(jpg|dat)$/.test(name));
  });
}

/** Finds three private lines, and covers the first line and the last in place of the address. */
async function coverPrivate(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Найти личные данные' }).click();
  await page.getByText('Скрыто областей: 3').waitFor();
  await page.getByRole('button', { name: 'Удалить плашку 3' }).click();
  await coverLine(page, 4);
  await coverLine(page, 0);
  // The phone number stays. With the keys, too.
  await page.getByTestId('clean-copy-mask-auto-1').press('Space');
  await page.getByText('Скрыто областей: 3').waitFor();
  await page.getByRole('button', { name: 'Использовать чистую копию' }).click();
}
const COVERED = ['black', 'text', 'black', 'text', 'black'];

async function expectCovered(page: Page): Promise<void> {
  const { file, preview } = await received(page);
  expect(await seenLines(page, `data:image/jpeg;base64,${file.toString('base64')}`)).toEqual(COVERED);
  expect(await seenLines(page, preview)).toEqual(COVERED);
  expect([file.includes('Exif'), file.includes(NOTES)]).toEqual([false, false]);
}

browserTest('what is covered on a photo before it is sent reaches nobody', async stage => {
  const [anna, boris] = await twoChats(stage);
  await pick(anna, await privatePhoto(anna));
  await anna.getByRole('button', { name: 'Скрыть личное' }).click();
  await coverPrivate(anna);
  await anna.getByText('✓ Чистая копия').waitFor();
  await anna.getByRole('button', { name: 'Отправить (1)' }).click();
  await expectCovered(boris);
  await expect.poll(() => leftInCache(anna)).toEqual([]);
});

browserTest('of a photo that somebody has sent to a common chat a covered copy is forwarded', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris', 'Clara'] });
  const boris = await open('Boris', { account: true });
  const clara = await open('Clara', { account: true });
  await openNewGroup('Lake', anna, { Boris: boris });
  await openChat(clara, 'Anna');
  await pick(boris, await privatePhoto(boris));
  await boris.getByRole('button', { name: 'Отправить (1)' }).click();
  // Until then it is still on its way.
  await anna.getByRole('button', { name: 'Открыть фото' }).waitFor();
  await anna.getByRole('button', { name: 'Действия с фото' }).click();
  await anna.getByRole('button', { name: 'Переслать чистую копию' }).click();
  await coverPrivate(anna);
  await anna.getByRole('button', { name: 'Переслать: Clara' }).click();
  await anna.getByRole('button', { name: 'Отправить выбранному' }).click();
  await anna.getByText('Переслано: Clara').waitFor();
  await expectCovered(clara);
  await expect.poll(() => leftInCache(anna)).toEqual([]);
});

browserTest(
  'a hostile picture costs a sentence, and a page that is gone leaves nothing of a photo',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'] });
    await openChat(anna, 'Boris');
    const refused: [buffer: Buffer, text: string][] = [
      [blackPng(30_000, 30_000, false), 'Файл превышает ограничения сжатия. Файл не отправлен.'],
      [Buffer.from('<svg onload="alert(1)"/>'), 'Неподдерживаемый формат фотографии.'],
    ];
    const choose = (buffer: Buffer) => pick(anna, { name: 'photo.png', mimeType: 'image/png', buffer });
    const closeSheet = () => anna.getByRole('button', { name: 'Закрыть' }).last().click();
    for (const [buffer, text] of refused) {
      await choose(buffer);
      await anna.getByText(text).waitFor();
      await closeSheet();
    }
    const unfit: [buffer: Buffer, text: string][] = [
      [blackPng(9000, 9000, false), 'Выберите фото до 20 МБ и 64 мегапикселей.'],
      [blackPng(900, 900, false), 'Не удалось открыть фото. Попробуйте JPG или PNG.'],
    ];
    for (const [buffer, text] of unfit) {
      await choose(buffer);
      await anna.getByRole('button', { name: 'Скрыть личное' }).click();
      await anna.getByRole('alert').filter({ hasText: text }).waitFor();
      await anna.getByRole('button', { name: 'Отмена' }).click();
      await anna.getByRole('button', { name: 'Убрать файл' }).click();
      await closeSheet();
    }
    await pick(anna, await privatePhoto(anna));
    await anna.getByRole('button', { name: 'Скрыть личное' }).click();
    await anna.getByTestId('clean-copy-image').locator('img').waitFor();
    const inWork = async () => (await leftInCache(anna)).filter(name => name.startsWith('rivu-clean-')).length;
    expect(await inWork()).toBe(1);
    await anna.reload();
    await expect.poll(inWork).toBe(0);
  },
);
