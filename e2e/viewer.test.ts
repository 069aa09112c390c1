import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { button } from './buttons';
import { fingerOf } from './finger';
import { drawPhotos, film, pick, twoChats } from './picked-files';

/** A photo or video in the chat, which can be opened as soon as it is drawn. */
const inChat = (page: Page, name: string) => page.getByRole('button', { name: /^Открыть / }).getByLabel(name);
/** The one in the middle of the viewer. */
const shown = (page: Page, name: string) => page.getByRole('dialog').getByLabel(name);
const closed = (page: Page) => button(page, 'Закрыть просмотр').waitFor({ state: 'detached' });

browserTest('a photo is enlarged, moved, saved, forwarded and deleted', async stage => {
  const [anna, boris] = await twoChats(stage);
  await pick(anna, await drawPhotos(anna, 1));
  await button(anna, 'Отправить (1)').click();
  await inChat(boris, 'photo-0.jpg').click();
  await shown(boris, 'photo-0.jpg').waitFor();
  const finger = await fingerOf(boris);
  const middle = { x: 206, y: 450 };
  // To rest on a photo does nothing, least of all to the chat behind it.
  await finger.press(middle);
  await boris.waitForTimeout(800);
  await finger.lift();
  expect(await boris.getByText('Обои этого чата').count()).toBe(0);
  await finger.tapTwice(middle);
  await boris.getByText('2×').waitFor();
  // An enlarged photo is moved; the next one doesn't come.
  await finger.swipe({ x: 380, y: 450 }, { x: 60, y: 450 });
  await boris.getByText('2×').waitFor();
  await boris.mouse.move(middle.x, middle.y);
  await boris.mouse.wheel(0, -2000);
  await boris.getByText('4×').waitFor();
  await button(boris, 'Сбросить масштаб').click();
  await boris.getByText('1×').waitFor();
  const download = boris.waitForEvent('download');
  await button(boris, 'Отправить').last().click();
  expect((await download).suggestedFilename()).toBe('photo-0.jpg');
  await boris.goBack();
  await closed(boris);

  await inChat(anna, 'photo-0.jpg').click();
  await button(anna, 'Переслать').click();
  await button(anna, 'Переслать: Clara').click();
  await button(anna, 'Отправить выбранному').click();
  await anna.getByText('Переслано: Clara').waitFor();
  await inChat(anna, 'photo-0.jpg').click();
  await button(anna, 'Удалить').click();
  await button(anna, 'Удалить у меня').click();
  await inChat(anna, 'photo-0.jpg').waitFor({ state: 'detached' });
});

browserTest('an album is gone through with a finger, which also pulls it away', async stage => {
  const [anna] = await twoChats(stage);
  await pick(anna, await drawPhotos(anna, 3));
  await button(anna, 'Отправить (3)').click();
  // The viewer goes on to what has been sent.
  await inChat(anna, 'photo-2.jpg').waitFor();
  // A reaction leaves the middle free, also of a small photo.
  await inChat(anna, 'photo-0.jpg').click({ button: 'right' });
  await anna.getByRole('button', { name: /❤️/ }).click();
  await button(anna, '❤️: 1').waitFor();
  await inChat(anna, 'photo-0.jpg').click();
  await shown(anna, 'photo-0.jpg').waitFor();
  const finger = await fingerOf(anna);
  for (const name of ['photo-1.jpg', 'photo-2.jpg']) {
    await finger.swipe({ x: 380, y: 450 }, { x: 60, y: 450 });
    await shown(anna, name).waitFor();
  }
  await button(anna, 'Назад').click();
  await shown(anna, 'photo-1.jpg').waitFor();
  await finger.swipe({ x: 206, y: 450 }, { x: 206, y: 700 });
  await closed(anna);
});

browserTest('a video is played, paused and scrubbed', async stage => {
  const [anna, boris] = await twoChats(stage);
  await pick(anna, await film(anna, 'clip.mp4', 20, 320, 180));
  await button(anna, 'Отправить (1)').click();
  // Its button plays it where it stands, and a tap beside that opens it.
  await button(boris, 'Воспроизвести видео').click();
  await boris.waitForFunction(() => (document.querySelector('video')?.currentTime ?? 0) > 0);
  await button(boris, 'Приостановить видео').click();
  await button(boris, 'Воспроизвести видео').waitFor();
  await inChat(boris, 'clip.mp4').click({ position: { x: 20, y: 20 } });
  await boris.waitForFunction(() => document.querySelectorAll('video').length === 1);

  // It plays by itself, and its controls leave. They come back with a tap, for a while.
  const show = button(boris, 'Показать управление видео');
  await show.waitFor();
  const viewer = boris.getByRole('dialog');
  const pause = viewer.getByRole('button', { name: 'Приостановить видео' });
  const play = viewer.getByRole('button', { name: 'Воспроизвести видео' });
  const inTime = { timeout: 2000 };
  await expect
    .poll(async () => {
      await show.click(inTime).catch(() => {});
      await pause.click(inTime).catch(() => {});
      return play.waitFor(inTime).then(
        () => true,
        () => false,
      );
    })
    .toBe(true);
  const slider = boris.getByRole('slider', { name: 'Перемотать видео' });
  const seconds = async () => Number(await slider.getAttribute('aria-valuenow'));
  const { x, y, width, height } = (await slider.boundingBox())!;
  const at = (share: number) => ({ x: x + width * share, y: y + height / 2 });
  await (await fingerOf(boris)).swipe(at(0.1), at(0.55));
  await expect.poll(seconds).toBe(11);
  await slider.press('ArrowLeft');
  await expect.poll(seconds).toBe(6);
  await button(boris, 'Закрыть просмотр').click();
  await closed(boris);
});
