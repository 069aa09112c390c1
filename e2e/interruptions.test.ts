import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { button } from './buttons';
import { message, messageField, write } from './chat-steps';
import { openChat } from './home-steps';
import { clickNotice, drawer, noticeTest, setHidden } from './notice-drawer';
import { choose, drawPhotos, pick } from './picked-files';

const RECORD = 'Записать голосовое сообщение';

browserTest('a call that nobody answers leaves what is being made', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true });
  await openChat(anna, 'Boris');
  const ring = async () => {
    await button(anna, 'Позвонить').click();
    await button(boris, 'Принять').waitFor();
    await button(anna, 'Отменить вызов').click();
    await button(boris, 'Закрыть').last().click();
    await button(boris, 'Позвонить ещё раз').waitFor({ state: 'detached' });
  };

  await button(boris, 'Мой статус').click();
  await choose(boris, 'Выбрать фото и видео', await drawPhotos(boris, 1));
  const caption = boris.getByRole('textbox', { name: 'Подпись к фото или видео' });
  await caption.fill('The lake');
  await ring();
  expect(await caption.inputValue()).toBe('The lake');
  await button(boris, 'Закрыть').click();
  await button(boris, 'Закрыть').click();

  await openChat(boris, 'Anna');
  await button(boris, 'Действия в разговоре').click();
  await button(boris, 'Полезное вместе').click();
  await button(boris, 'Сговорились').click();
  const title = boris.getByTestId('experiment-title');
  await title.fill('Birthday of Dora');
  await ring();
  expect(await title.inputValue()).toBe('Birthday of Dora');
  await button(boris, 'Назад').click();
  await button(boris, 'Удалить').click();

  const film = async () => {
    await button(boris, 'Начать запись видео').click();
    await boris.getByText(/0:0[2-9] . 1:00/).waitFor();
    await ring();
  };
  await button(boris, 'Записать круглое видео').click();
  await film();
  await button(boris, 'Отправить').click();

  await button(boris, 'Действия в разговоре').click();
  await button(boris, 'Вместе').click();
  await boris.getByRole('button', { name: 'Открой, когда понадобится' }).click();
  await button(boris, 'Создать конверт').click();
  await button(boris, 'Вложения').click();
  await button(boris, 'Видео').click();
  await boris.getByRole('menuitem', { name: 'Снять' }).click();
  await film();
  await button(boris, 'Добавить в конверт').click();
  await button(boris, 'Убрать вложение из конверта: Видео').waitFor();
});

browserTest(
  'whoever answers a call finds all that they were making, and is asked before they leave it',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'] });
    const boris = await open('Boris', { account: true, contacts: ['Clara'] });
    await boris.context().grantPermissions(['microphone']);
    await openChat(anna, 'Boris');
    await openChat(boris, 'Clara');
    const talk = async () => {
      await button(anna, 'Позвонить').click();
      await button(boris, 'Принять').click();
      await button(boris, 'Открыть переписку').click();
    };
    const stay = async () => {
      await button(boris, 'Отмена').waitFor();
      // It answers the question, and asks none itself.
      await boris.goBack();
      await button(boris, 'Завершить разговор').click();
    };

    await boris.getByRole('button', { name: RECORD, disabled: false }).press('Space');
    await boris.getByRole('timer', { name: /^Идёт запись: 00:0[1-9]$/ }).waitFor();
    await talk();
    await stay();
    await button(boris, 'Отправить аудиозапись').click();
    await button(boris, 'Воспроизвести').waitFor();

    // Nobody is asked about words: they wait in the message field.
    await button(boris, 'Действия в разговоре').click();
    await button(boris, 'Местоположение').click();
    await boris.getByRole('textbox', { name: 'Сообщение к геопозиции' }).fill('At the gate');
    await talk();
    await button(boris, 'Завершить разговор').click();
    await button(boris, 'К списку собеседников').click();
    await openChat(boris, 'Clara');
    await expect.poll(() => messageField(boris).inputValue()).toBe('At the gate');

    await pick(boris, await drawPhotos(boris, 1));
    const caption = boris.getByRole('textbox', { name: 'Подпись' });
    await caption.fill('The lake');
    await talk();
    await stay();
    expect(await caption.inputValue()).toBe('The lake');
    await talk();
    await button(boris, 'Удалить').click();
    await boris.getByText('Anna', { exact: true }).first().waitFor();
    await caption.waitFor({ state: 'detached' });
  },
);

noticeTest(
  'a clicked notice leads to its chat once what is being made there loses nothing',
  async ({ open, server }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'] });
    const boris = await open('Boris', { account: true, contacts: ['Clara'] });
    await boris.context().grantPermissions(['notifications'], { origin: server.url });
    await boris.reload();
    await openChat(anna, 'Boris');
    await openChat(boris, 'Clara');

    await pick(boris, await drawPhotos(boris, 1));
    const caption = boris.getByRole('textbox', { name: 'Подпись' });
    await caption.fill('The lake');
    // Beside the sheet, and beside the menu to which “back” leads.
    await boris.touchscreen.tap(200, 200);
    await boris.keyboard.press('Escape');
    await button(boris, 'Контакты').waitFor();
    await boris.waitForTimeout(500);
    await boris.touchscreen.tap(200, 200);
    await button(boris, 'Отмена').click();

    await setHidden(boris, true);
    await write(anna, 'Are you there?');
    await expect.poll(() => drawer(boris)).not.toEqual([]);
    await clickNotice(boris.context(), 'Anna');
    await setHidden(boris, false);
    await boris.getByText('Чат «Anna» откроется, когда вы здесь закончите.').last().waitFor();
    expect(await caption.inputValue()).toBe('The lake');
    await button(boris, 'Отправить (1)').click();
    await message(boris, 'Are you there?').waitFor();
  },
);
