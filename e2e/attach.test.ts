import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { message, write } from './chat-steps';
import { openChat } from './home-steps';
import { drawPhotos, pick, twoChats } from './picked-files';

const photos = (page: Page) => page.getByRole('button', { name: 'Открыть фото' });

browserTest('what was picked leaves by itself, also when its chat is left at once', async stage => {
  const [anna, boris] = await twoChats(stage);
  const [photo, ...album] = await drawPhotos(anna, 5);
  await pick(anna, [photo!]);
  await anna.getByRole('textbox', { name: 'Подпись к фото или видео' }).fill('The lake');
  await anna.getByRole('button', { name: 'Отправить (1)' }).click();
  await photos(boris).waitFor();
  await boris.getByText('The lake').click({ button: 'right' });
  const download = boris.waitForEvent('download');
  await boris.getByRole('button', { name: 'Сохранить' }).click();
  expect((await download).suggestedFilename()).toBe('photo-0.jpg');

  await pick(anna, album);
  await anna.getByRole('button', { name: 'Отправить (4)' }).click();
  await anna.getByRole('button', { name: 'К списку собеседников' }).click();
  await expect.poll(() => photos(boris).count()).toBe(5);
});

browserTest('what the chat shows as being sent arrives, also when the page is closed at that moment', async stage => {
  const [anna, boris] = await twoChats(stage);
  await pick(anna, await drawPhotos(anna, 2));
  await anna.evaluate(() => {
    const look = () => document.querySelector('[aria-label="Подготовка вложения"]') && location.reload();
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
  });
  const reloaded = anna.waitForEvent('load');
  await anna.getByRole('button', { name: 'Отправить (2)' }).click({ noWaitAfter: true });
  await reloaded;
  await expect.poll(() => photos(boris).count()).toBe(2);

  // They stay before what was written after them.
  await openChat(anna, 'Boris');
  await anna.route('**/api/media/policy', () => {});
  await pick(anna, await drawPhotos(anna, 1));
  await anna.getByRole('button', { name: 'Отправить (1)' }).click();
  await anna.getByLabel('Подготовка вложения').waitFor();
  await write(anna, 'Which one?');
  await message(boris, 'Which one?').waitFor();
  await anna.unrouteAll();
  await anna.reload();
  await openChat(anna, 'Boris');
  for (const page of [boris, anna]) {
    await expect.poll(() => photos(page).count()).toBe(3);
    await page.getByRole('group', { name: 'Действия с сообщением' }).last().getByText('Which one?').waitFor();
  }
});

browserTest('a large file arrives, and no copy of it stays behind', async stage => {
  const [anna, boris] = await twoChats(stage);
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  await writeFile(join(folder, 'Plan.pdf'), Buffer.alloc(20 * 2 ** 20, '%PDF-1.4 '));
  await pick(anna, join(folder, 'Plan.pdf'));
  await anna.getByRole('button', { name: 'Отправить (1)' }).click();
  await boris.getByRole('button', { name: 'Открыть файл' }).waitFor();
  // Nothing that was picked stays beside the sealed copy.
  const left = await anna.evaluate(async () => {
    const cache = await (await navigator.storage.getDirectory()).getDirectoryHandle('cache');
    return (await Array.fromAsync(cache.entries())).filter(([name]) => /\.(jpg|pdf)$/.test(name));
  });
  expect(left).toEqual([]);
  await rm(folder, { recursive: true });
});

browserTest(
  'messages are forwarded once, also when the way breaks off between them',
  async stage => {
    const [anna, boris] = await twoChats(stage);
    const clara = await stage.open('Clara', { account: true });
    await openChat(clara, 'Anna');
    const texts = ['The first', 'The second', 'The third'];
    for (const text of texts) {
      await write(boris, text);
      await message(anna, text).waitFor();
    }
    await message(anna, 'first').click({ button: 'right' });
    await anna.getByRole('button', { name: 'Выбрать' }).click();
    for (const text of ['second', 'third']) {
      await anna.getByRole('group', { name: 'Выбрать сообщение' }).filter({ hasText: text }).click();
    }
    for (const text of texts) {
      const row = anna.getByRole('group', { name: 'Выбрать сообщение' }).filter({ hasText: text });
      await row.getByRole('img', { name: 'Выбрано' }).waitFor();
    }
    await anna.getByRole('button', { name: 'Переслать выбранные' }).click();
    await anna.getByRole('button', { name: 'Переслать: Clara' }).click();

    let copies = 0;
    await anna.route('**/api/envelope', route => {
      const isCopy = route.request().postDataJSON().kind === 'message';
      return isCopy && ++copies === 2 ? route.abort() : route.continue();
    });
    await anna.getByRole('button', { name: 'Отправить выбранному' }).click();
    await anna.getByText('Переслано: Clara').waitFor();
    await message(clara, 'third').waitFor();
    for (const text of texts) expect(await message(clara, text).count()).toBe(1);
  },
  { expected: /ERR_FAILED/ },
);
