import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { message, messageField } from './chat-steps';
import { fingerOf } from './finger';
import { openChat } from './home-steps';
import { choose, drawPhotos, film, type PickedFile } from './picked-files';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true, disabled: false }).last();
const caption = (page: Page, words: string | RegExp) => page.getByText(words, { exact: true });

/** Chooses what is to become a status, and writes its caption. */
async function take(page: Page, file: PickedFile, words: string): Promise<void> {
  await choose(page, 'Выбрать фото и видео', file);
  await page.getByRole('textbox', { name: 'Подпись к фото или видео' }).fill(words);
}

async function look(page: Page, author: string): Promise<void> {
  await openChat(page, author);
  await button(page, `Истории контакта: ${author}`).click();
}

browserTest(
  'a photo and a video are shared with all contacts, who answer, and are gone once they are deleted',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris', 'Clara'] });
    await anna.context().grantPermissions(['microphone', 'camera']);
    const clip = await film(anna, 'waves.mp4', 2, 360, 640);
    await button(anna, 'Мой статус').click();
    await button(anna, 'Режим фото').click();
    await button(anna, 'Сделать фото').click();
    await anna.getByRole('textbox', { name: 'Подпись к фото или видео' }).fill('The lake');
    await button(anna, 'Ок!').click();
    await take(anna, clip, 'The waves');
    await button(anna, 'Ок!').click();
    await caption(anna, '2 / 15 · 24 часа').waitFor();
    await caption(anna, 'The waves').waitFor({ state: 'detached' });

    const boris = await open('Boris', { account: true });
    await boris.getByTestId('unseen-story-ring').waitFor();
    await look(boris, 'Anna');
    await caption(boris, 'The lake').waitFor();
    // However slow the answer is, they follow by themselves, and begin anew.
    await boris.route('**/api/stories/reaction', async route => {
      await new Promise(resolve => setTimeout(resolve, 500));
      await route.continue();
    });
    await button(boris, 'Реакция: ❤️').click();
    await caption(boris, 'The waves').waitFor();
    await caption(boris, 'The lake').waitFor();
    await boris.getByRole('button', { name: 'Реакция: ❤️', pressed: true }).waitFor();
    await boris.getByRole('textbox', { name: 'Комментарий к истории' }).fill('How lovely');
    await button(boris, 'Отправить комментарий').click();
    await expect.poll(() => boris.getByRole('textbox', { name: 'Комментарий к истории' }).inputValue()).toBe('');

    await button(anna, 'Посмотреть мои истории').click();
    await button(anna, '❤️: 1').click();
    await anna.getByText('Boris', { exact: true }).last().waitFor();
    await button(anna, 'Закрыть просмотр').click();
    const clara = await open('Clara', { account: true });
    await look(clara, 'Anna');
    await caption(clara, 'The lake').waitFor();
    // She is still writing when it goes.
    await clara.getByRole('textbox', { name: 'Комментарий к истории' }).fill('Where is that?');
    await button(anna, 'Посмотреть мои истории').click();
    for (const words of ['The lake', 'The waves']) {
      await caption(anna, words).waitFor();
      await button(anna, 'Удалить историю').click();
      await button(anna, 'Удалить').click();
    }
    await caption(anna, '0 / 15 · 24 часа').waitFor();
    for (const page of [boris, clara]) {
      await caption(page, 'Пока нет активных историй.').waitFor();
      await button(page, 'Закрыть просмотр').click();
      await expect.poll(() => page.getByTestId(/story-ring/).count()).toBe(0);
    }
    expect(await messageField(clara).inputValue()).toBe('Where is that?');
    await button(anna, 'Закрыть').click();
    await openChat(anna, 'Boris');
    await message(anna, 'How lovely').waitFor();
  },
  // The page that makes the film has what it is made with twice; and what is deleted is asked for once more.
  { expected: /loaded twice|410 \(Gone\)/ },
);

browserTest(
  'a finger or a mouse holds a status, asks for another, and enlarges it',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'] });
    const photos = await drawPhotos(anna, 3);
    await button(anna, 'Мой статус').click();
    for (const [place, photo] of photos.entries()) {
      await take(anna, photo, `Photo ${place + 1}`);
      await button(anna, 'Ок!').click();
    }
    await caption(anna, 'Photo 3').waitFor({ state: 'detached' });

    const boris = await open('Boris', { account: true });
    let loaded = 0;
    boris.on('requestfinished', request => {
      if (request.url().includes('/api/stories/files/part')) loaded++;
    });
    await look(boris, 'Anna');
    // The next two are there before their turn.
    await expect.poll(() => loaded).toBeGreaterThan(2);
    await boris.context().setOffline(true);
    const finger = await fingerOf(boris);
    const [left, right] = [
      { x: 60, y: 400 },
      { x: 300, y: 400 },
    ];
    const drag = async () => {
      await boris.mouse.move(right.x, right.y);
      await boris.mouse.down();
      await boris.mouse.move(left.x, left.y, { steps: 4 });
      await boris.mouse.up();
    };
    const steps: [() => Promise<unknown>, number][] = [
      [() => finger.tap(right), 2],
      [() => finger.tap(left), 1],
      [() => finger.swipe(left, right), 3],
      [() => finger.swipe(right, left), 1],
      [() => boris.mouse.click(right.x, right.y), 2],
      [drag, 3],
      [() => boris.getByRole('slider').press('ArrowLeft'), 2],
      [() => boris.getByRole('slider').press('ArrowRight'), 3],
    ];
    const sees = (number: number) => boris.getByRole('img', { name: `photo-${number - 1}.jpg` }).waitFor();
    await sees(1);
    for (const [act, expected] of steps) {
      await act();
      await sees(expected);
    }
    // Longer than a photo is seen.
    await finger.press(right);
    await boris.waitForTimeout(5500);
    await finger.lift();
    await sees(3);
    await finger.spread(right);
    await finger.tap(right);
    await boris.waitForTimeout(5500);
    await sees(3);
    await button(boris, 'Закрыть просмотр').click();
    await boris.getByTestId('seen-story-ring').waitFor();
  },
  { expected: /ERR_INTERNET_DISCONNECTED/ },
);

browserTest(
  'a status that can’t leave waits for the connection, or is thrown away; one that was cut off is nowhere until it goes on',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'] });
    const photos = await drawPhotos(anna, 3);
    await button(anna, 'Мой статус').click();
    await take(anna, photos[0]!, 'Thrown away');
    await anna.context().setOffline(true);
    await button(anna, 'Ок!').click();
    await button(anna, 'Удалить').click();
    await caption(anna, 'Thrown away').waitFor({ state: 'detached' });
    await take(anna, photos[1]!, 'Late');
    await button(anna, 'Ок!').click();
    await button(anna, 'Повторить').waitFor();
    await anna.context().setOffline(false);
    await caption(anna, 'Late').waitFor({ state: 'detached' });

    const isCommitted = anna.waitForRequest('**/api/stories/commit');
    await anna.route('**/api/stories/commit', () => {});
    await take(anna, photos[2]!, 'Cut off');
    await button(anna, 'Ок!').click();
    await isCommitted;
    await anna.reload();

    const boris = await open('Boris', { account: true });
    await look(boris, 'Anna');
    await caption(boris, 'Late').waitFor();
    await (await fingerOf(boris)).tap({ x: 300, y: 400 });
    await caption(boris, 'Late').waitFor();

    await anna.unroute('**/api/stories/commit');
    await anna.reload();
    await caption(boris, 'Cut off').waitFor();
  },
  { expected: /ERR_INTERNET_DISCONNECTED/ },
);
