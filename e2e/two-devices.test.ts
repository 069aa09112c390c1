import type { Page } from 'playwright-core';
import { browserTest } from './browser-test';
import { openChat, openSettings } from './home-steps';
import { setHidden } from './notice-drawer';
import { choose, drawPhotos } from './picked-files';

/** Turns to another device and back: the app asks what has changed there. */
async function comeBack(page: Page): Promise<void> {
  await setHidden(page, true);
  await setHidden(page, false);
}

async function note(page: Page, text: string): Promise<void> {
  await page.getByRole('button', { name: 'Изменить' }).click();
  await page.getByRole('textbox', { name: 'Подпись контакта' }).fill(text);
  const isSaved = page.waitForResponse(response => response.url().endsWith('/api/accounts/backup') && response.ok());
  await page.getByRole('button', { name: 'Сохранить контакт' }).click();
  await page.getByText(text).first().waitFor();
  await isSaved;
}

browserTest(
  'what somebody changes on one device holds on the other',
  async ({ open }) => {
    const phone = await open('Anna', { account: true, contacts: ['Boris'] });
    const laptop = await open('Anna', { account: true });
    const boris = await open('Boris', { account: true });
    const photo = boris.locator('img[alt="Фото: Anna"]').first();

    for (const page of [phone, laptop]) {
      await openChat(page, 'Boris');
      await page.getByRole('button', { name: 'Профиль контакта' }).click();
    }
    await note(phone, 'From the phone');
    await note(laptop, 'From the laptop');
    await comeBack(phone);
    await phone.getByText('From the laptop').first().waitFor();

    for (const page of [phone, laptop]) {
      await page.reload();
      await openSettings(page);
      await page.getByRole('button', { name: 'Как меня видят пользователи' }).click();
      await page.getByRole('button', { name: 'Изменить' }).click();
      await choose(page, 'Галерея', await drawPhotos(page, 1));
      await page.getByRole('button', { name: 'Использовать фото' }).click();
      await page.getByRole('button', { name: 'Фото: Anna', disabled: false }).waitFor();
      await photo.waitFor({ state: 'attached' });
    }
    await laptop.getByRole('button', { name: 'Изменить' }).click();
    await laptop.getByRole('button', { name: 'Убрать фото' }).click();
    await photo.waitFor({ state: 'detached' });
    await comeBack(phone);
    await phone.getByRole('button', { name: 'Фото: Anna', disabled: true }).waitFor();
  },
  { expected: /Failed to load resource/ },
);
