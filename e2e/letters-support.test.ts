import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { openChat } from './home-steps';
import { setHidden } from './notice-drawer';
import { drawPhotos } from './picked-files';

const button = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name, exact: true, disabled: false }).last();
const item = (page: Page, name: string | RegExp) => page.getByRole('menuitem', { name, exact: true });
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });

/** From the home screen to the letters that help later. */
async function openMailbox(page: Page, contact: string): Promise<void> {
  await openChat(page, contact);
  await button(page, 'Действия в разговоре').click();
  await button(page, 'Вместе').click();
  await button(page, /Открой, когда понадобится/).click();
}

browserTest(
  'a letter of support is written with photos and voice, taken back before it left, sent again, found and kept',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris', 'Clara'], height: 640 });
    await anna.context().grantPermissions(['microphone']);
    const photos = await drawPhotos(anna, 2);
    await openMailbox(anna, 'Boris');
    await button(anna, 'Создать конверт').click();
    await field(anna, 'Название конверта').fill('When it rains');
    await field(anna, 'Твои слова').pressSequentially('The sun is still there', { delay: 50 });
    await anna.reload();
    await openMailbox(anna, 'Boris');
    await expect.poll(() => field(anna, 'Твои слова').inputValue()).toBe('The sun is still there');

    await button(anna, 'Вложения').click();
    await button(anna, 'Фото').click();
    const chooser = anna.waitForEvent('filechooser');
    await item(anna, 'Из галереи').click();
    await (await chooser).setFiles(photos);
    const media = anna.getByRole('button', { name: /^Убрать вложение из конверта/ });
    await media.nth(1).waitFor();
    // A small phone scrolls to what has come.
    const top = async (part: Locator) => (await part.boundingBox())!.y;
    expect(await top(media.last())).toBeLessThan(await top(anna.getByTestId('support-mailbox-footer')));
    await button(anna, 'Голос').click();
    const record = async () => {
      await button(anna, 'Записать голосовое сообщение').press('Space');
      await anna.getByRole('timer', { name: /^Идёт запись: 00:0[1-9]$/ }).waitFor();
    };
    await record();
    await button(anna, 'Приостановить запись').press('Space');
    await button(anna, 'Добавить в конверт').click();
    await expect.poll(() => media.count()).toBe(3);
    // What was only spoken so far is kept with the draft.
    await record();
    await setHidden(anna, true);
    await setHidden(anna, false);
    await button(anna, 'Назад').click();
    await item(anna, 'Сохранить черновик').click();

    await anna.context().setOffline(true);
    const draft = button(anna, /^When it rains Черновик/);
    const send = async () => {
      await draft.click();
      await button(anna, 'Посмотреть перед отправкой').click();
      await button(anna, 'Отправить конверт').click();
    };
    await send();
    await button(anna, /^When it rains, Boris, Ожидает отправки/).waitFor();
    await button(anna, 'Действия с конвертом: When it rains').click();
    await item(anna, /^Отозвать конверт/).click();
    await button(anna, 'Отозвать конверт').click();
    await draft.click();
    await expect.poll(() => media.count()).toBe(4);
    await button(anna, 'Назад').click();
    await anna.context().setOffline(false);
    await send();

    const boris = await open('Boris', { account: true });
    await openMailbox(boris, 'Anna');
    await button(boris, /^When it rains, Anna/).click();
    await button(boris, 'Открыть письмо').click();
    await boris.getByText('The sun is still there').waitFor();
    expect(await button(boris, 'Просмотр фото').count()).toBe(1);
    await button(boris, 'Добавить в избранное').click();
    await button(boris, 'Убрать из избранного').waitFor();

    // As it leaves, a list that ends there moves, which ends a hold.
    await anna.getByText(/^Конверт сохранён/).waitFor({ state: 'detached' });
    await button(anna, /^When it rains, Boris, Просмотрен/).hover();
    await anna.mouse.down();
    await anna.getByText('Выбрано: 1').waitFor();
    await anna.mouse.up();
    await button(anna, 'Удалить выбранные').click();
    await button(anna, 'Подтвердить удаление').click();
    await anna.getByText('Здесь пока нет конвертов').waitFor();
  },
  { expected: /ERR_INTERNET_DISCONNECTED/ },
);
