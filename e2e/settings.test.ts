import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { button } from './buttons';
import { message, write } from './chat-steps';
import { openChat, openSettings } from './home-steps';
import { choose } from './picked-files';

const radio = (page: Page, name: string) => page.getByRole('radio', { name, exact: true });
const toChats = (page: Page) => page.getByRole('tab', { name: /^Чаты/ }).click();

/** The files that the page begins to play from now on. */
async function heard(page: Page): Promise<() => Promise<string[]>> {
  await page.evaluate(() => {
    const sounds: string[] = [];
    Object.assign(window, { sounds });
    const { play } = HTMLMediaElement.prototype;
    HTMLMediaElement.prototype.play = function (this: HTMLMediaElement) {
      sounds.push(this.src);
      return play.call(this);
    };
  });
  return () => page.evaluate(() => (window as unknown as { sounds: string[] }).sounds);
}

browserTest(
  'what is chosen is seen and heard in the chat at once, and still there after a restart',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'] });
    const boris = await open('Boris', { account: true });
    await openChat(boris, 'Anna');
    await write(boris, 'Plain');
    await openChat(anna, 'Boris');
    const roundest = () =>
      message(anna, 'Plain').evaluate(element =>
        Math.max(
          ...[...element.querySelectorAll('*')].map(part => parseFloat(getComputedStyle(part).borderRadius) || 0),
        ),
      );
    await message(anna, 'Plain').waitFor();
    const plain = await roundest();
    const builtInWallpaper = anna.locator('img[src*="chat-wallpaper"]').first();
    await builtInWallpaper.waitFor({ state: 'attached' });
    await anna.goBack();

    await openSettings(anna, 'Темы');
    const looks = ['Тёмная тема', 'Книжная полка', 'Объятие'];
    for (const look of looks) await radio(anna, look).click();
    const picture = await anna.screenshot({ type: 'png' });
    await choose(anna, 'Выбрать обои', { name: 'sky.png', mimeType: 'image/png', buffer: picture });
    await button(anna, 'Использовать фото').click();
    await button(anna, 'Использовать фото').waitFor({ state: 'detached' });

    await openSettings(anna, 'Звук, звонки');
    const sounds = await heard(anna);
    await radio(anna, 'Звонкий колокольчик').click();
    await button(anna, 'Прослушать сообщение').click();
    await expect.poll(sounds).toEqual([expect.stringContaining('bell')]);
    await toChats(anna);
    await write(boris, 'Ring');
    await expect.poll(sounds).toEqual([expect.stringContaining('bell'), expect.stringContaining('bell')]);
    await openChat(anna, 'Boris');
    await message(anna, 'Ring').waitFor();
    expect(await roundest()).toBeGreaterThan(plain);
    await builtInWallpaper.waitFor({ state: 'detached' });

    await anna.reload();
    await openSettings(anna, 'Темы');
    for (const look of looks) await expect.poll(() => radio(anna, look).isChecked()).toBe(true);
    await anna.goBack();
    // Whoever clicks twice has chosen nothing on the page that opens.
    await button(anna, 'Язык приложения').dblclick();
    await anna.waitForTimeout(400);
    expect(await radio(anna, 'Русский').isChecked()).toBe(true);
    await anna.goBack();
    await button(anna, 'Звук, звонки').click();
    await expect.poll(() => radio(anna, 'Звонкий колокольчик').isChecked()).toBe(true);
  },
);

browserTest('temporary files are counted and deleted, and who was blocked may write again', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true });
  await anna.evaluate(async () => {
    const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle('cache', { create: true });
    const file = await folder.getFileHandle(`rivu-message-${Date.now()}-abc.jpg`, { create: true });
    const writer = await file.createWritable();
    await writer.write(new Uint8Array(3 * 2 ** 20));
    await writer.close();
  });
  await openChat(anna, 'Boris');
  await button(anna, 'Профиль контакта').click();
  await button(anna, 'Управление контактом').click();
  await button(anna, 'В чёрный список').click();
  await button(anna, 'В чёрный список').waitFor({ state: 'detached' });
  await anna.reload();

  await openSettings(anna, 'Безопасность и данные');
  await anna.getByText(/^Занято кэшем: 3,\d\d МБ$/).waitFor();
  await button(anna, 'Очистить кэш').click();
  await button(anna, 'Подтвердить очистку').click();
  await anna.getByText('Временные файлы очищены. Личные данные сохранены.').waitFor();
  // What the app notes of its requests stays, and may be there by now.
  await anna.getByText(/^Занято кэшем: 0,\d\d МБ$/).waitFor();

  await button(anna, 'Чёрный список').click();
  await radio(anna, 'Boris').click();
  await button(anna, 'Разблокировать').click();
  await anna.getByText('Заблокированных контактов нет.').waitFor();
  await button(anna, 'Закрыть').click();
  await openChat(boris, 'Anna');
  await write(boris, 'Here I am');
  await toChats(anna);
  await openChat(anna, 'Boris');
  await message(anna, 'Here I am').waitFor();
});
