import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { button } from './buttons';
import { message, write } from './chat-steps';
import { openNewGroup } from './group-steps';
import { openChat } from './home-steps';
import { choose, drawPhotos, pick } from './picked-files';

const openSettings = (page: Page) => button(page, 'Настройки чата').click();
const confirm = (page: Page) => button(page, 'Подтвердить').click();
const toolOf = (page: Page, tool: string, name: string) => {
  const row = page.getByRole('dialog').locator('div', { has: button(page, `Меню участника ${name}`) });
  return row.last().getByRole('button', { name: tool, exact: true });
};
const title = (page: Page) => page.getByRole('textbox', { name: 'Название чата' });

// Who is removed may be reading the group at that moment.
const options = { expected: /status of 404/ };

browserTest(
  'members of a group get rights, are removed and come back',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris', 'Clara'] });
    const boris = await open('Boris', { account: true });
    const clara = await open('Clara', { account: true });
    await openNewGroup('Weekend', anna, { Boris: boris, Clara: clara });
    await openSettings(anna);
    await openSettings(boris);
    await boris.getByRole('button', { name: 'Меню участника Boris', description: /^Участник · Вы/ }).waitFor();
    expect(await title(boris).count()).toBe(0);
    await toolOf(anna, 'Назначить администратором', 'Boris').click();
    await confirm(anna);

    // Both change the group at once, and neither undoes what the other one did.
    await title(boris).fill('Weekend at the lake');
    await button(anna, 'Добавить описание').click();
    await anna.getByRole('textbox', { name: 'Описание чата' }).fill('Bring towels');
    await button(boris, 'Сохранить изменения').click();
    await expect.poll(() => title(anna).inputValue()).toBe('Weekend at the lake');
    await button(anna, 'Сохранить изменения').click();
    await boris.getByText('Bring towels').waitFor();
    expect(await title(boris).inputValue()).toBe('Weekend at the lake');

    await toolOf(boris, 'Удалить участника', 'Clara').click();
    await confirm(boris);
    await clara.getByText('Вы больше не участвуете в этом общем чате.').waitFor();
    await button(anna, 'Добавить').click();
    // With the keys, too.
    await anna.getByRole('checkbox', { name: 'Clara' }).press('Space');
    await button(anna, 'Добавить').click();
    // The list of members says so, and a notice that may lie over it.
    await anna.getByText('Ожидаем подтверждения').last().waitFor();
    await button(clara, 'Принять').click();
    await button(anna, 'Меню участника Clara').waitFor();

    const [photo] = await drawPhotos(boris, 1);
    await choose(boris, 'Выбрать обложку', photo!);
    await button(boris, 'Использовать фото').click();
    const cover = (page: Page) => page.locator('img[alt="Обложка чата"]');
    await cover(anna).waitFor({ state: 'attached' });
    await button(anna, 'Убрать').click();
    await cover(boris).waitFor({ state: 'detached' });
    await boris.getByRole('dialog').getByRole('button', { name: 'Фото: Weekend at the lake' }).click();
    await button(boris, 'Посмотреть или сменить фото').click();
    await choose(boris, 'Выбрать фото', photo!);
    await button(boris, 'Использовать фото').click();
    await anna.getByRole('dialog').locator('img[alt="Фото: Weekend at the lake"]').waitFor({ state: 'attached' });

    // Its window closes once the photo is saved, and what is pressed at that moment doesn't count.
    await button(boris, 'Выбрать фото').waitFor({ state: 'detached' });
    await button(boris, 'Выйти из чата').click();
    await confirm(boris);
    await boris.getByText('Здесь будут ваши общие чаты.').waitFor();
    await anna.getByText('Перед выходом назначьте другого администратора').waitFor();
    expect(await button(anna, 'Выйти из чата').isDisabled()).toBe(true);
    await button(anna, 'Удалить чат для всех').click();
    await confirm(anna);
    await anna.getByText('Здесь будут ваши общие чаты.').waitFor();
  },
  options,
);

browserTest('somebody of a group who is no contact is complained about, and written to', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris', 'Clara'] });
  const boris = await open('Boris', { account: true });
  const clara = await open('Clara', { account: true });
  await openNewGroup('Weekend', anna, { Boris: boris, Clara: clara });
  await write(clara, 'Buy my watches!');
  await boris.getByText('Buy my watches!').click({ button: 'right' });
  await boris.getByRole('button', { name: /Пожаловаться/ }).click();
  await button(boris, 'Спам').click();
  await boris.getByRole('textbox', { name: 'Опишите ситуацию' }).fill('Watches, every day.');
  await button(boris, 'Отправить обращение').click();
  await boris.getByText('Обращение отправлено').waitFor();
  await button(boris, 'Готово').click();

  await pick(clara, await drawPhotos(clara, 2));
  await button(clara, 'Отправить (2)').click();
  // A blank behind the name is nothing that could be lost.
  await openSettings(anna);
  await title(anna).fill('Weekend ');
  await button(anna, 'Закрыть').click();
  await title(anna).waitFor({ state: 'detached' });
  // Whoever goes on to a photo while they write something is asked first.
  await openSettings(anna);
  await title(anna).fill('Weekend at the lake');
  await button(anna, 'Файлы в переписке').click();
  const locate = async () => {
    await anna.getByRole('button', { name: 'Открыть файл: ' }).first().click({ button: 'right' });
    await button(anna, 'Где в чате').click();
  };
  await locate();
  const answer = (name: string) => anna.getByRole('alertdialog').getByRole('button', { name }).click();
  await answer('Отмена');
  expect(await title(anna).inputValue()).toBe('Weekend at the lake');
  await locate();
  await answer('Удалить');
  await title(anna).waitFor({ state: 'detached' });

  await openSettings(boris);
  await button(boris, 'Файлы в переписке').click();
  const file = boris.getByRole('button', { name: 'Открыть файл: ' });
  await expect.poll(() => file.count()).toBe(2);
  await button(boris, 'Удалить файлы вкладки').click();
  await button(boris, 'Удалить у меня').click();
  await boris.getByText('Медиа удалены на этом устройстве. Текст переписки сохранён.').waitFor();
  expect(await file.count()).toBe(0);
  await button(boris, 'Очистить чат').click();
  await confirm(boris);
  await boris.getByText('Buy my watches!').waitFor({ state: 'detached' });

  await boris.getByRole('dialog').getByRole('button', { name: 'Меню участника Clara' }).click();
  expect(await button(boris, 'Позвонить контакту').isDisabled()).toBe(true);
  await button(boris, 'Открыть чат').click();
  // The group's chat has such a field, too.
  await button(boris, 'Профиль контакта').waitFor();
  await write(boris, 'Please stop.');
  await button(clara, 'К общим чатам').click();
  await clara.getByRole('tab', { name: 'Чаты', exact: true }).click();
  await openChat(clara, 'Boris');
  await message(clara, 'Please stop.').waitFor();
});
