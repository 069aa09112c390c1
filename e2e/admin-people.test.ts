import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import { keyOf } from '@/basics/numbered-ids.fixture';
import { browserTest } from './browser-test';
import { message, write } from './chat-steps';
import { openNewGroup } from './group-steps';
import { openSettings } from './home-steps';
import { drawPhotos, pick } from './picked-files';

/** From the home screen to a section of the administrators' panel. */
async function openPanel(page: Page, section: string): Promise<void> {
  await openSettings(page, 'Администрирование');
  await page.getByRole('button', { name: section, exact: true }).click();
}

/** The card of an account whose login begins with `name`. */
const card = (page: Page, name: string) => page.getByLabel(new RegExp(`^${name}-`)).last();

/** What is saved to a file when `button` is pressed. */
async function exported(page: Page, button: RegExp): Promise<{ name: string; content: Buffer }> {
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: button }).click();
  const file = await download;
  const chunks: Buffer[] = [];
  for await (const chunk of await file.createReadStream()) chunks.push(chunk as Buffer);
  return { name: file.suggestedFilename(), content: Buffer.concat(chunks) };
}

browserTest(
  'administrators give rights, take them, and delete an account',
  async ({ open, appoint }) => {
    const anna = await open('Anna', { account: true, contacts: ['Vera'] });
    const boris = await open('Boris', { account: true });
    const vera = await open('Vera', { account: true });
    await appoint('Anna');
    await openPanel(anna, 'Пользователи');

    await card(anna, 'boris').getByRole('button', { name: 'Дать права' }).click();
    await anna
      .getByRole('alertdialog', { name: 'Изменить права?' })
      .getByRole('button', { name: 'Подтвердить' })
      .click();
    await card(anna, 'boris').getByText('Администратор').waitFor();
    await openPanel(boris, 'Пользователи');

    // Both choose at once who is a dedicated client: the second hears of it.
    const choice = (page: Page) => card(page, 'vera').getByRole('switch', { name: /^Выделенный клиент/ });
    await choice(anna).click();
    await choice(boris).click();
    const save = (page: Page) => page.getByRole('button', { name: 'Сохранить изменения (1)' }).click();
    await save(anna);
    await anna.getByText('Изменения сохранены.').waitFor();
    await save(boris);
    await boris.getByText('Список уже изменён.').waitFor();
    await boris.getByRole('button', { name: 'Загрузить актуальный список' }).click();
    await boris.getByText('Список уже изменён.').waitFor({ state: 'hidden' });
    expect(await choice(boris).isChecked()).toBe(true);

    await anna.getByRole('textbox', { name: 'Поиск по логину' }).fill(' VERA');
    await card(anna, 'boris').waitFor({ state: 'hidden' });
    await card(anna, 'vera').getByRole('button', { name: 'Удалить пользователя' }).click();
    const login = (await anna.getByText(/^vera-/).textContent())!;
    const confirm = anna.getByRole('button', { name: 'Удалить аккаунт навсегда' });
    const field = anna.getByRole('textbox', { name: 'Для подтверждения введите логин' });
    await field.fill(login.toUpperCase());
    expect(await confirm.isDisabled()).toBe(true);
    await field.fill(login);
    await confirm.click();
    await anna.getByRole('textbox', { name: 'Поиск по логину' }).waitFor();
    await card(anna, 'vera').waitFor({ state: 'hidden' });
    // Her chats are still there, and signing out would close them for good.
    await vera.getByRole('button', { name: 'Создать резервную копию' }).waitFor();

    await anna.getByRole('textbox', { name: 'Поиск по логину' }).fill('');
    await card(anna, 'boris').getByRole('button', { name: 'Убрать права' }).click();
    await anna.getByRole('alertdialog').getByRole('button', { name: 'Подтвердить' }).click();
    // The panel that he has open goes.
    await boris.getByRole('button', { name: 'Повторить' }).waitFor();
    await card(boris, 'anna').waitFor({ state: 'hidden' });
  },
  { expected: /status of (401|403|409|410)/ },
);

browserTest('a complaint from a common chat is decided', async ({ open, appoint }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris', 'Vera'] });
  const boris = await open('Boris', { account: true });
  const vera = await open('Vera', { account: true });
  await appoint('Anna');
  await openNewGroup('Lake', anna, { Boris: boris, Vera: vera });
  await write(vera, 'Buy my watches!');
  await boris.getByText('Buy my watches!').click({ button: 'right' });
  await boris.getByRole('button', { name: /Пожаловаться/ }).click();
  await boris.getByRole('button', { name: 'Спам' }).click();
  await boris.getByRole('textbox', { name: 'Опишите ситуацию' }).fill('Watches, every day.');
  await boris.getByRole('button', { name: 'Отправить обращение' }).click();
  await boris.getByText('Обращение отправлено').waitFor();

  await anna.getByRole('button', { name: 'К общим чатам' }).click();
  await openPanel(anna, 'Служба поддержки');
  await anna.getByRole('button', { name: 'Жалобы на участников' }).click();
  const complaint = anna.getByRole('button', { name: /^Vera · Спам/ });
  await complaint.click();
  await anna.getByText('Watches, every day.').waitFor();
  await anna.getByRole('radio', { name: 'Решено' }).last().click();
  await anna.getByRole('textbox', { name: 'Комментарий администратора' }).fill('Спам удалён');
  await anna.getByRole('button', { name: 'Сохранить решение' }).click();
  await complaint.waitFor({ state: 'hidden' });
  await anna.getByRole('radio', { name: 'Решено' }).first().click();
  await complaint.waitFor();
  const { name, content } = await exported(anna, /^Скачать показанные жалобы/);
  expect(name).toMatch(/^rivu-moderation-.*Z\.json$/);
  expect(JSON.parse(`${content}`)).toMatchObject({
    partial: false,
    items: [{ status: 'resolved', note: 'Спам удалён' }],
  });
  await anna.getByText('Журнал скачан').waitFor();
});

browserTest(
  'a request to the support is answered once, whatever was cut off',
  async ({ open, appoint }) => {
    const anna = await open('Anna', { account: true, contacts: ['Vera'] });
    const vera = await open('Vera', { account: true });
    await appoint('Anna');
    await openSettings(vera, 'Помощь и поддержка');
    await vera.getByRole('button', { name: 'Чат службы поддержки' }).click();
    await write(vera, 'Пропали фото');
    const [photo] = await drawPhotos(vera, 1);
    await pick(vera, photo!);
    const uploaded = vera.waitForResponse(/\/api\/files\/parts?$/);
    await vera.getByRole('button', { name: 'Отправить (1)' }).click();
    await uploaded;

    await openPanel(anna, 'Служба поддержки');
    await anna.getByText('Пропали фото').waitFor();
    expect((await exported(anna, /^Скачать файл/)).name).toMatch(/jpg$/);

    // Twice the server takes the answer, and then nobody hears from it.
    let tries = 0;
    await anna.route('**/api/admin/help/reply', async route => {
      if (++tries > 2) return route.continue();
      await route.fetch();
      await route.abort();
    });
    await anna.getByRole('textbox', { name: 'Ответ пользователю' }).fill('Уже ищем');
    await anna.getByRole('button', { name: 'Отправить ответ' }).click();
    const again = anna.getByRole('button', { name: 'Повторить отправку' });
    await again.click();
    await message(vera, 'Уже ищем').waitFor();
    await again.click();
    await anna.getByText('Ответ отправлен в чат службы поддержки.').waitFor();
    await write(vera, 'Спасибо!');
    await anna.getByText('Спасибо!').waitFor();
    expect(await message(vera, 'Уже ищем').count()).toBe(1);
  },
  { expected: /ERR_FAILED/ },
);

browserTest('whom an administrator has chosen from a long list stays in sight', async ({ open, appoint }) => {
  await appoint('Anna');
  const anna = await open('Anna', { account: true });
  const people = Array.from({ length: 40 }, (_, place) => ({
    ...{ publicKey: keyOf(place + 1), name: '', login: `user-${place + 10}` },
    ...{ pending: 1, latest: true },
  }));
  await anna.route('**/api/admin/users?*', route => route.fulfill({ json: { users: people, nextUserCursor: null } }));
  await anna.route('**/api/admin/help', route => route.fulfill({ json: { items: people } }));
  await anna.route('**/api/admin/help/thread?*', route => {
    const user = new URL(route.request().url()).searchParams.get('user');
    return route.fulfill({ json: { user, items: [{ seq: 1, direction: 'in', time: 1, text: `Help ${user}` }] } });
  });
  const isInSight = (place: Locator) =>
    expect.poll(async () => (await place.boundingBox())?.y).toSatisfy(y => y > 0 && y < 915);

  await openPanel(anna, 'Служба поддержки');
  await anna.getByRole('button', { name: /^user-12/ }).click();
  await isInSight(anna.getByText(`Help ${keyOf(3)}`));
  await anna.getByRole('button', { name: 'Назад' }).click();
  await anna.getByRole('button', { name: 'Пользователи', exact: true }).click();
  const user = anna.getByLabel('user-40', { exact: true });
  await user.getByRole('button', { name: 'Журнал жалоб' }).click();
  await anna.getByRole('button', { name: 'Назад' }).click();
  await isInSight(user);
});
