import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Phone, startPhone } from '@/chat/personal/phones.fixture';
import { digestFile } from '@/core/crypto/codecs';
import { copyOfDevice, resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { saveAttachment } from '@/core/storage/media/attachment-store';
import { listContacts } from '@/model/contacts/contact-list';
import type { ChatMessage } from '@/model/messages/message-records';
import type { Attachment } from '@/core/formats/attachment';
import { partCount } from '@/core/formats/attachment-limits';
import type { RunningServer } from '../server/start';
import { browserTest } from './browser-test';
import { loadModules } from './page-modules';
import { fillPhone, People } from './people';

type Sent = { bytes: Uint8Array; meta: Attachment };

/** A photo that says how large it is, and its little preview. */
async function photo(page: Page, width: number, height: number, more: Partial<Attachment> = {}): Promise<Sent> {
  const [content, preview] = await page.evaluate(
    async ({ width, height }) => {
      const draw = async (edge: number) => {
        const scale = edge / Math.max(width, height);
        const canvas = new OffscreenCanvas(Math.round(width * scale), Math.round(height * scale));
        const pen = canvas.getContext('2d')!;
        pen.scale(scale, scale);
        const sky = pen.createLinearGradient(0, 0, width, height);
        sky.addColorStop(0, '#f7b267');
        sky.addColorStop(1, '#2a6f97');
        pen.fillStyle = sky;
        pen.fillRect(0, 0, width, height);
        pen.fillStyle = '#ffffff';
        pen.font = `${height / 6}px sans-serif`;
        pen.fillText(`${width} × ${height}`, width / 12, height / 2);
        const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.6 });
        return btoa(String.fromCharCode(...new Uint8Array(await blob.arrayBuffer())));
      };
      return [await draw(Math.max(width, height)), await draw(160)];
    },
    { width, height },
  );
  const bytes = Buffer.from(content!, 'base64');
  return file(`photo ${width}x${height}.jpg`, bytes, {
    mime: 'image/jpeg',
    kind: 'image',
    delivery: { v: 1, preview: `data:image/jpeg;base64,${preview}` },
    ...more,
  });
}

async function file(name: string, content: Uint8Array, more: Partial<Attachment> = {}): Promise<Sent> {
  const bytes = new Uint8Array(content);
  const meta: Attachment = {
    name,
    mime: 'application/pdf',
    kind: 'file',
    bytes: bytes.length,
    parts: partCount(bytes.length),
    digest: await digestFile(bytes),
    delivery: { v: 1 },
    ...more,
  };
  return { bytes, meta };
}

/** Anna in the browser, and Boris, who has a phone without a screen. */
async function twoPeople(open: (person: string) => Promise<Page>, server: RunningServer): Promise<[Page, Phone, string]> {
  const people = new People(server);
  const anna = await open('Anna');
  const annas = await people.phoneOf('Anna', ['Boris']);
  const boriss = await people.phoneOf('Boris', []);
  await fillPhone(anna, new URL('/', server.url), annas);
  await anna.goto('/');
  const boris = await startPhone('Boris', { url: server.url } as never, boriss);
  const { publicKey } = (await boris.contacts.listContacts())[0]!;
  return [anna, boris, publicKey];
}

declare const clips: typeof import('./sample-clip');

async function video(page: Page, more: Partial<Attachment> = {}): Promise<Sent> {
  await loadModules(page, 'clips', `export { makeClip } from './e2e/sample-clip';`);
  const content = await page.evaluate(async () => {
    const clip = await (await fetch((await clips.makeClip(2, 640, 360)).url)).arrayBuffer();
    return Array.from(new Uint8Array(clip));
  });
  return file('lake.mp4', Uint8Array.from(content), { mime: 'video/mp4', kind: 'video', ...more });
}

/** Nothing but the header of a PNG of that size. */
function pngHeader(width: number, height: number): Buffer {
  const header = Buffer.alloc(64);
  header.write('\x89PNG\r\n\x1a\n\0\0\0\rIHDR', 'latin1');
  header.writeUInt32BE(width, 16);
  header.writeUInt32BE(height, 20);
  return header;
}


declare const store: typeof import('@/native/media-module');

browserTest('own photos', async ({ open, server }) => {
  const people = new People(server);
  const anna = await open('Anna');
  const more: Sent[] = [await photo(anna, 1200, 800), await photo(anna, 500, 800, { caption: 'Башня' })];
  for (let index = 0; index < 4; index++) {
    more.push(await photo(anna, 900, 700 + 100 * index, { album: { id: 'a'.repeat(32), index, count: 4 } }));
  }
  more.push(await video(anna, { roundVideo: true }));
  const reply = { id: 'c'.repeat(32), author: 'b'.repeat(64), text: 'Приедете в субботу? Мама печёт пирог с яблоками.' };
  const messages = more.map(({ meta }, index): ChatMessage => ({
    id: String(index + 1).padStart(32, '0'),
    from: 'me',
    text: 'Фото',
    time: Date.now() - 60_000 + index,
    status: 'pending',
    attachment: meta,
    ...(index === 0 && { replyTo: reply }),
    ...(index === 1 && { forwarded: true }),
  }));
  const annas = await people.phoneOf('Anna', ['Boris'], { Boris: messages });
  resetDevice(annas);
  await nativeProfile.initialize();
  const identity = await getIdentity();
  const peer = (await listContacts())[0]!.publicKey;
  for (const [index, { meta, bytes }] of more.entries()) {
    await saveAttachment(identity, peer, messages[index]!.id, meta, bytes);
  }
  const content = copyOfDevice();
  const boriss = await people.phoneOf('Boris', []);
  await fillPhone(anna, new URL('/', server.url), content);
  await anna.goto(new URL('/health', server.url).href);
  await loadModules(anna, 'store', `export { mediaModule } from '@/native/media-module';`);
  await anna.evaluate(async blobs => {
    for (const [name, value] of blobs) {
      const [namespace, ...key] = name.split(' ');
      if (value !== null) await store.mediaModule().localBlobSet(namespace as 'attachment', key.join(' '), value);
    }
  }, [...content.blobs]);
  let mode = 'hold';
  await anna.route(/api.files.parts?/, async route => {
    while (mode === 'hold') await new Promise(resolve => setTimeout(resolve, 100));
    if (mode === 'fail') return route.fulfill({ status: 500, body: '{"error":"Busy"}' });
    return route.continue();
  });
  mode = process.env.MODE ?? 'go';
  await anna.goto('/');
  const start = Date.now();
  await anna.getByRole('button', { name: 'Boris' }).click();
  let last = '';
  while (Date.now() - start < 14_000) {
    const state = await anna.evaluate(() =>
      [...document.querySelectorAll('[aria-label^="Открыть"]')].map(each => each.querySelectorAll('img').length).join(' '),
    );
    if (state !== last) console.log(Date.now() - start, state);
    last = state;
    await anna.waitForTimeout(100);
  }
}, { expected: /./ });
