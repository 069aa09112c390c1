import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Phone, startPhone } from '@/chat/personal/phones.fixture';
import { digestFile } from '@/core/crypto/codecs';
import type { Attachment } from '@/core/formats/attachment';
import { partCount } from '@/core/formats/attachment-limits';
import { browserTest, type Stage } from './browser-test';
import { openChat } from './home-steps';
import { loadModules } from './page-modules';
import { fillPhone, People } from './people';

declare const clips: typeof import('./sample-clip');

type SendFile = (name: string, content: Uint8Array, more?: Partial<Attachment>) => Promise<void>;

/** Anna in the browser, with the chat open, and Boris, whose phone has no screen. He sends. */
async function twoPeople({ open, server }: Stage): Promise<{ anna: Page; boris: Phone; send: SendFile }> {
  const people = new People(server);
  const anna = await open('Anna');
  await fillPhone(anna, new URL('/', server.url), await people.phoneOf('Anna', ['Boris']));
  const boris = await startPhone('Boris', { url: server.url } as never, await people.phoneOf('Boris', []));
  await anna.goto('/');
  await openChat(anna, 'Boris');
  const [contact] = await boris.contacts.listContacts();
  const { conversation } = await boris.dialog({ key: contact!.publicKey });
  const send: SendFile = async (name, content, more = {}) => {
    const bytes = new Uint8Array(content);
    const digest = await digestFile(bytes);
    const meta = { name, mime: 'application/pdf', kind: 'file', bytes: bytes.length, parts: partCount(bytes.length) };
    await conversation.sendAttachment({ ...meta, digest, delivery: { v: 1 }, ...more } as Attachment, bytes);
  };
  return { anna, boris, send };
}

/** A photo and its little preview, drawn in the page. */
async function drawPhoto(page: Page, width: number, height: number): Promise<[Buffer, Partial<Attachment>]> {
  const draw = (edge: number) =>
    page.evaluate(
      async ([width, height]) => {
        const canvas = new OffscreenCanvas(width!, height!);
        const pen = canvas.getContext('2d')!;
        pen.fillStyle = '#2a6f97';
        pen.fillRect(0, 0, width!, height! / 2);
        const blob = await canvas.convertToBlob({ type: 'image/jpeg' });
        return btoa(String.fromCharCode(...new Uint8Array(await blob.arrayBuffer())));
      },
      [width, height].map(side => Math.round((side * edge) / Math.max(width, height))),
    );
  const preview = `data:image/jpeg;base64,${await draw(160)}`;
  const photo = Buffer.from(await draw(Math.max(width, height)), 'base64');
  return [photo, { mime: 'image/jpeg', kind: 'image', delivery: { v: 1, preview } }];
}

async function drawVideo(page: Page): Promise<Uint8Array> {
  await loadModules(page, 'clips', `export { makeClip } from './e2e/sample-clip';`);
  const content = await page.evaluate(async () => {
    const clip = await (await fetch((await clips.makeClip(2, 320, 180)).url)).arrayBuffer();
    return Array.from(new Uint8Array(clip));
  });
  return Uint8Array.from(content);
}

browserTest(
  'photos arrive, and what could not be fetched is fetched again, while nothing moves',
  async stage => {
    const { anna, boris, send } = await twoPeople(stage);
    let isOnline = false;
    await anna.route(/\/api\/files\/parts?\?/, route => (isOnline ? route.continue() : route.abort()));
    const [photo, meta] = await drawPhoto(anna, 1210, 807);
    await send('lake.jpg', photo, meta);
    await send('Tickets.pdf', Buffer.from('%PDF-1.4'));

    const retries = anna.getByRole('button', { name: 'Повторить загрузку' });
    await retries.nth(1).waitFor();
    const places = async () => {
      const rows = await anna.getByRole('group', { name: 'Действия с сообщением' }).all();
      return Promise.all(rows.map(row => row.boundingBox()));
    };
    const before = await places();
    isOnline = true;
    await retries.last().click();
    await retries.first().click();
    await anna.getByRole('img', { name: 'lake.jpg' }).waitFor();
    await anna.getByRole('button', { name: 'Открыть файл' }).waitFor();
    expect(await places()).toEqual(before);

    await send('boat.mp4', await drawVideo(anna), { mime: 'video/mp4', kind: 'video' });
    await anna.getByRole('button', { name: 'Открыть видео' }).waitFor();
    await anna.getByRole('button', { name: 'Открыть фото' }).click();
    await anna.getByRole('button', { name: 'Далее' }).click();
    await anna.waitForFunction(() => (document.querySelector('video')?.currentTime ?? 0) > 0);
    await anna.getByRole('button', { name: 'Закрыть просмотр' }).click();
    const download = anna.waitForEvent('download');
    await anna.getByRole('button', { name: 'Открыть файл' }).click();
    expect((await download).suggestedFilename()).toBe('Tickets.pdf');
    boris.kill();
  },
  { expected: /ERR_FAILED/ },
);

browserTest('a photo that would fill the memory, and one that is none, cost a sentence', async stage => {
  const { anna, boris, send } = await twoPeople(stage);
  const huge = Buffer.alloc(64);
  huge.write('\x89PNG\r\n\x1a\n\0\0\0\rIHDR', 'latin1');
  huge.writeUInt32BE(30_000, 16);
  huge.writeUInt32BE(30_000, 20);
  await send('huge.png', huge, { mime: 'image/png', kind: 'image' });
  await send('page.jpg', Buffer.from(`<html>${'a'.repeat(99)}`), { mime: 'image/jpeg', kind: 'image' });
  await anna.getByText('Предпросмотр недоступен. Фото можно сохранить.').nth(1).waitFor();
  await anna
    .getByRole('button', { name: 'Открыть фото' })
    .first()
    .click({ position: { x: 20, y: 20 } });
  await anna.getByRole('dialog').getByText('Предпросмотр недоступен.').waitFor();
  boris.kill();
});
