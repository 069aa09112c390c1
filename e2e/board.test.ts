import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { fingerOf, middleOf } from './finger';

const FRIENDS = ['Boris', 'Clara', 'Dora'];

const contact = (page: Page, name: string) => page.getByRole('button', { name: `Открыть диалог: ${name}` }).last();
const favorites = (page: Page) => page.getByTestId('favorite-contacts');
const middle = (page: Page, name: string) => middleOf(contact(page, name));

/** The favourites, in the order in which they stand. */
async function order(page: Page): Promise<string> {
  const names = await favorites(page)
    .getByText(/^(Boris|Clara|Dora)$/)
    .allTextContents();
  return names.map(name => name[0]).join('');
}

browserTest('favourites are ordered by finger, mouse and keys, and stay so', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: FRIENDS });
  const finger = await fingerOf(anna);
  for (const name of FRIENDS) {
    const start = await middle(anna, name);
    await finger.swipe(start, { x: start.x + 120, y: start.y });
    await anna.getByRole('button', { name: 'Добавить в избранное' }).click();
    await favorites(anna).getByText(name, { exact: true }).waitFor();
  }
  await expect.poll(() => order(anna)).toBe('BCD');

  await finger.press(await middle(anna, 'Dora'));
  await anna.getByRole('slider', { name: 'Переместить: Dora' }).waitFor();
  await finger.move(await middle(anna, 'Boris'));
  await finger.lift();
  await expect.poll(() => order(anna)).toBe('DBC');

  // A finger that doesn't wait wants to scroll, unless it takes the handle.
  await finger.swipe(await middle(anna, 'Dora'), await middle(anna, 'Clara'));
  await anna.waitForTimeout(300);
  expect(await order(anna)).toBe('DBC');
  const handle = anna.getByRole('slider', { name: 'Переместить: Dora' });
  const [from, to] = [await middleOf(handle), await middle(anna, 'Clara')];
  await anna.mouse.move(from.x, from.y);
  await anna.mouse.down();
  await anna.mouse.move(to.x, to.y, { steps: 5 });
  await anna.waitForTimeout(200);
  await anna.mouse.up();
  await expect.poll(() => order(anna)).toBe('BCD');

  await anna.getByRole('slider', { name: 'Переместить: Clara' }).press('ArrowUp');
  await expect.poll(() => order(anna)).toBe('CBD');
  await anna.goBack();
  await anna.getByRole('slider').first().waitFor({ state: 'detached' });
  await anna.reload();
  await favorites(anna).waitFor();
  expect(await order(anna)).toBe('CBD');
});

browserTest(
  'a contact leaves the favourites and stays, or is deleted on both sides after a question',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'] });
    const boris = await open('Boris', { account: true });
    const finger = await fingerOf(anna);
    const start = await middle(anna, 'Boris');
    await finger.swipe(start, { x: start.x + 120, y: start.y });
    await anna.getByRole('button', { name: 'Добавить в избранное' }).click();
    await favorites(anna).waitFor();

    await finger.press(await middle(anna, 'Boris'));
    await anna.getByRole('button', { name: 'Убрать из избранного: Boris' }).waitFor();
    await finger.lift();
    await anna.getByRole('button', { name: 'Убрать из избранного: Boris' }).click();
    await anna.getByRole('button', { name: 'Убрать из избранного', exact: true }).click();
    await favorites(anna).waitFor({ state: 'detached' });

    const row = await middle(anna, 'Boris');
    await finger.press(row);
    await anna.getByRole('button', { name: 'Удалить контакт: Boris' }).waitFor();
    await finger.lift();
    await anna.getByRole('button', { name: 'Готово: Все контакты' }).click();
    await finger.swipe(row, { x: row.x - 80, y: row.y });
    await anna.getByRole('button', { name: 'Удалить контакт: Boris' }).click();
    await anna.getByText('Контакт будет удалён у вас обоих').waitFor();
    await anna.getByRole('button', { name: 'Отмена' }).click();
    await contact(boris, 'Anna').waitFor();
    await finger.swipe(row, { x: row.x - 80, y: row.y });
    await anna.getByRole('button', { name: 'Удалить контакт: Boris' }).click();
    await anna.getByRole('button', { name: 'Удалить контакт', exact: true }).click();
    await contact(anna, 'Boris').waitFor({ state: 'detached' });
    await contact(boris, 'Anna').waitFor({ state: 'detached' });
  },
);

browserTest(
  'a contact is called by two taps, and spoken to by a hold that ends on the button',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'] });
    const boris = await open('Boris', { account: true });
    await anna.context().grantPermissions(['microphone']);
    const finger = await fingerOf(anna);
    const phone = anna.getByRole('button', { name: 'Позвонить: Boris', disabled: false });
    await phone.waitFor();
    const button = await middleOf(phone);
    const recording = anna.getByRole('timer', { name: /^Идёт запись: 00:0[1-9]$/ });

    await finger.tap(button);
    await finger.press(button);
    await recording.waitFor();
    await finger.move({ x: button.x - 90, y: button.y });
    await finger.lift();
    await recording.waitFor({ state: 'detached' });
    expect(await anna.getByRole('button', { name: 'Удалить контакт: Boris' }).count()).toBe(0);

    await finger.press(button);
    await recording.waitFor();
    await finger.lift();
    await boris.getByRole('img', { name: 'Непрослушанных голосовых: 1' }).waitFor();
    // Neither the first tap nor the recording that was given up has reached him.
    expect(await boris.getByRole('button', { name: 'Принять' }).count()).toBe(0);

    await finger.press(button);
    await recording.waitFor();
    await anna.context().setOffline(true);
    await anna.getByText('Сервер доступен').waitFor({ state: 'detached' });
    await finger.lift();
    await anna.context().setOffline(false);
    await boris.getByRole('img', { name: 'Непрослушанных голосовых: 2' }).waitFor();
    await phone.waitFor();
    await finger.tapTwice(button);
    await boris.getByRole('button', { name: 'Принять' }).waitFor();
  },
  { expected: /ERR_INTERNET_DISCONNECTED/ },
);

browserTest('the list is as it was when a chat is left', async ({ open }) => {
  const people = Array.from({ length: 20 }, (_, number) => `Contact${number}`);
  const anna = await open('Anna', { account: true, contacts: people });
  await contact(anna, 'Contact0').hover();
  const last = contact(anna, 'Contact19');
  await expect
    .poll(async () => {
      await anna.mouse.wheel(0, 600);
      return last.isVisible();
    })
    .toBe(true);
  await last.scrollIntoViewIfNeeded();
  await anna.waitForTimeout(300);
  const place = (await last.boundingBox())!;
  await last.click();
  await anna.getByPlaceholder('Сообщение').waitFor();
  await anna.goBack();
  // Rows that were never drawn again have a height that is a guess.
  await expect.poll(async () => Math.abs((await last.boundingBox())!.y - place.y)).toBeLessThan(20);

  await anna.getByRole('tab', { name: 'Чаты', exact: true }).click();
  await anna.getByPlaceholder('Найти близкого').fill('contact7');
  await contact(anna, 'Contact7').click();
  await anna.getByPlaceholder('Сообщение').waitFor();
  await anna.goBack();
  await contact(anna, 'Contact7').waitFor();
  const search = anna.getByPlaceholder('Найти близкого');
  expect(await search.inputValue()).toBe('contact7');

  // In a window that grows the list comes back behind the menu, which still closes first.
  await contact(anna, 'Contact7').click();
  await anna.getByRole('button', { name: 'Действия в разговоре' }).click();
  const attach = anna.getByText('Галерея', { exact: true });
  await attach.waitFor();
  await anna.setViewportSize({ width: 1000, height: 800 });
  await search.waitFor();
  await anna.goBack();
  await attach.waitFor({ state: 'detached' });
  expect(await search.inputValue()).toBe('contact7');
  await anna.goBack();
  await expect.poll(() => search.inputValue()).toBe('');
});

browserTest('a contact is silenced or blocked, and stays so', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const finger = await fingerOf(anna);
  const press = (name: string) => anna.getByRole('button', { name, exact: true }).click();
  const reveal = async () => {
    const { x, y } = await middle(anna, 'Boris');
    await finger.swipe({ x, y }, { x: x - 80, y });
  };
  await anna.getByRole('button', { name: 'Позвонить: Boris', disabled: false }).waitFor();
  await reveal();
  await press('Выключить звук: Boris');
  await anna.getByRole('button', { name: 'Включить звук: Boris' }).waitFor();
  await press('Удалить контакт: Boris');
  await press('В чёрный список');
  await anna.getByText('В чёрном списке').waitFor();
  await anna.reload();
  await anna.getByText('В чёрном списке').waitFor();
  await anna.getByRole('button', { name: 'Позвонить: Boris', disabled: true }).waitFor();
  await reveal();
  await anna.getByRole('button', { name: 'Включить звук: Boris' }).waitFor();
});
