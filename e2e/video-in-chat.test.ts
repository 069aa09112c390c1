import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest, type Stage } from './browser-test';
import { openNewGroup } from './group-steps';
import { openChat } from './home-steps';
import { BARE_PAGE } from './page-modules';
import { film, type PickedFile, pick, twoChats } from './picked-files';

/** What the receiver hears of a video that its sender has taken back. */
const WITHDRAWN = { expected: /status of 410/ };

/** Made where no other work waits for it. */
async function filmLake({ open }: Stage): Promise<PickedFile> {
  const studio = await open('A studio', BARE_PAGE);
  const clip = await film(studio, 'lake.mp4', 8, 640, 360);
  await studio.close();
  return clip;
}

async function send(page: Page, file: PickedFile): Promise<void> {
  await pick(page, file);
  await page.getByRole('button', { name: 'Отправить (1)' }).click();
}

/** Lets the first of these requests through, and the others when it is told to. */
async function hold(page: Page, requests = '**/api/media-v2/segments'): Promise<() => void> {
  let release = () => {};
  const released = new Promise<void>(resolve => {
    release = resolve;
  });
  let isFirst = true;
  await page.route(requests, async route => {
    if (!isFirst) await released;
    isFirst = false;
    await route.continue().catch(() => {});
  });
  return release;
}

/** The names of all that a device keeps of streamed videos: a finished one is named by what it holds. */
function keptOf(page: Page): Promise<string[]> {
  return page.evaluate(async () => {
    const names: string[] = [];
    const list = async (folder: FileSystemDirectoryHandle) => {
      for await (const [name, entry] of folder.entries()) {
        if (entry.kind === 'directory') await list(entry as FileSystemDirectoryHandle);
        else names.push(name);
      }
    };
    const root = await navigator.storage.getDirectory();
    const open = (folder: FileSystemDirectoryHandle, name: string) => folder.getDirectoryHandle(name, { create: true });
    await list(await open(await open(root, 'documents'), 'streaming-video'));
    await list(await open(root, 'video-sources'));
    return names.sort();
  });
}

const videos = (page: Page) => page.getByRole('button', { name: 'Открыть видео' });
const progress = (page: Page) => page.getByRole('progressbar');

/** Both have the same whole video, and nothing else of it but the small picture. */
async function expectSameVideo(anna: Page, boris: Page): Promise<void> {
  const filmsOf = async (page: Page) => (await keptOf(page)).filter(name => !name.includes('.rivu-preview'));
  for (const page of [anna, boris]) {
    await expect.poll(() => videos(page).count()).toBe(1);
    await expect.poll(() => progress(page).count()).toBe(0);
    await expect.poll(() => filmsOf(page)).toEqual([expect.stringMatching(/^[0-9a-f]{64}\.mp4$/)]);
  }
  expect(await filmsOf(anna)).toEqual(await filmsOf(boris));
}

async function play(page: Page): Promise<void> {
  await page.getByRole('img', { name: 'lake.mp4' }).waitFor();
  await videos(page).click({ position: { x: 20, y: 20 } });
  await page.waitForFunction(() => (document.querySelector('video')?.currentTime ?? 0) > 0.5);
}

browserTest('a video is played to its end while it comes in', async stage => {
  const clip = await filmLake(stage);
  const [anna, boris] = await twoChats(stage);
  const release = await hold(anna);
  await send(anna, clip);
  await play(boris);
  release();
  await boris.waitForFunction(() => document.querySelector('video')?.ended);
  expect(await boris.evaluate(() => document.querySelector('video')!.currentTime)).toBeGreaterThan(7);
  await boris.getByRole('button', { name: 'Закрыть просмотр' }).click();
  await expectSameVideo(anna, boris);
});

browserTest('a video is played in a group to its end while it comes in', async stage => {
  const clip = await filmLake(stage);
  const anna = await stage.open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await stage.open('Boris', { account: true });
  await openNewGroup('Weekend', anna, { Boris: boris });
  const release = await hold(boris, '**/api/groups/history/files/part*');
  await send(anna, clip);
  await boris.getByRole('button', { name: 'Воспроизвести видео' }).click();
  await boris.waitForFunction(() => (document.querySelector('video')?.currentTime ?? 0) > 0.5);
  release();
  await boris.waitForFunction(() => document.querySelector('video')?.ended);
  expect(await boris.evaluate(() => document.querySelector('video')!.currentTime)).toBeGreaterThan(7);
  await boris.getByRole('button', { name: 'Закрыть просмотр' }).click();
  for (const page of [anna, boris]) {
    await videos(page).waitFor();
    await expect.poll(() => progress(page).count()).toBe(0);
    expect(await keptOf(page)).toEqual([]);
  }
});

browserTest('a video arrives whole when its receiver reloads, and its sender leaves the chat', async stage => {
  const clip = await filmLake(stage);
  const [anna, boris] = await twoChats(stage);
  const release = await hold(anna);
  await send(anna, clip);
  await videos(boris).waitFor();
  await anna.getByRole('button', { name: 'К списку собеседников' }).click();
  await boris.reload();
  release();
  await openChat(boris, 'Anna');
  await openChat(anna, 'Boris');
  await expectSameVideo(anna, boris);
  await boris.reload();
  await openChat(boris, 'Anna');
  await play(boris);
});

browserTest('a video that no browser can read leaves as it was picked, and can be saved', async stage => {
  const clip = await filmLake(stage);
  const [anna, boris] = await twoChats(stage);
  const { buffer } = clip;
  buffer.write('xvid', buffer.indexOf('avc1', buffer.indexOf('stsd')));
  await send(anna, clip);
  await anna.getByRole('button', { name: 'Отправить видео без сжатия' }).click();

  const failure = boris.getByRole('alert').getByText('Не удалось воспроизвести файл. Сохраните его');
  await boris.getByRole('button', { name: 'Воспроизвести видео' }).click();
  await failure.waitFor();
  await boris.getByRole('button', { name: 'Закрыть' }).click();
  await videos(boris).click({ position: { x: 20, y: 20 } });
  await failure.waitFor();
  const download = boris.waitForEvent('download');
  await boris.getByRole('button', { name: 'Отправить', exact: true }).last().click();
  expect(readFileSync(await (await download).path())).toEqual(buffer);
});

browserTest(
  'a video arrives whole when both lose the network meanwhile',
  async stage => {
    const clip = await filmLake(stage);
    const [anna, boris] = await twoChats(stage);
    const release = await hold(anna);
    await send(anna, clip);
    await videos(boris).waitFor();
    await Promise.all([anna, boris].map(page => page.context().setOffline(true)));
    release();
    await boris.getByText('Загрузка прервана.').waitFor();
    await Promise.all([anna, boris].map(page => page.context().setOffline(false)));
    await expectSameVideo(anna, boris);
  },
  { expected: /ERR_INTERNET_DISCONNECTED/ },
);

browserTest(
  'a video that was picked without a network leaves when there is one',
  async stage => {
    const clip = await filmLake(stage);
    const [anna, boris] = await twoChats(stage);
    await anna.context().setOffline(true);
    await send(anna, clip);
    await anna.getByText(/Не удалось подключиться|Проверь интернет/).waitFor();
    await anna.context().setOffline(false);
    await expectSameVideo(anna, boris);
  },
  { expected: /ERR_INTERNET_DISCONNECTED/ },
);

browserTest(
  'a video that its sender left half-way goes on by itself',
  async stage => {
    const clip = await filmLake(stage);
    const [anna, boris] = await twoChats(stage);
    const release = await hold(anna);
    await send(anna, clip);
    await videos(boris).waitFor();
    await anna.reload();
    release();
    await openChat(anna, 'Boris');
    await expectSameVideo(anna, boris);
    await play(anna);
  },
  WITHDRAWN,
);

browserTest(
  'nothing is left of a video that its sender deletes half-way',
  async stage => {
    const clip = await filmLake(stage);
    const [anna, boris] = await twoChats(stage);
    await hold(anna);
    await send(anna, clip);
    await play(boris);
    await progress(anna).click({ button: 'right', force: true });
    await anna.getByRole('button', { name: 'Удалить' }).click();
    await anna.getByRole('button', { name: 'Удалить у всех' }).click();
    await boris.getByRole('button', { name: 'Закрыть просмотр' }).waitFor({ state: 'detached' });
    for (const page of [anna, boris]) {
      await expect.poll(() => progress(page).count()).toBe(0);
      await expect.poll(() => keptOf(page)).toEqual([]);
    }
  },
  WITHDRAWN,
);
