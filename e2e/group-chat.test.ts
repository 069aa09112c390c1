import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { button } from './buttons';
import { message, messageField, write } from './chat-steps';
import { drawnRows, restOfRows, watchDrawnRows } from './drawn-rows';
import { fingerOf, middleOf } from './finger';
import { openGroup, openNewGroup } from './group-steps';
import { openChat, openSettings } from './home-steps';
import { drawPhotos, pick } from './picked-files';

/** How far a recording was heard, and how long it is. */
const TO_THE_END = /^(\d:\d\d) \/ \1$/;

async function act(page: Page, text: string, action: string): Promise<void> {
  await message(page, text).click({ button: 'right' });
  await page.getByRole('button', { name: action, exact: true }).click();
}

browserTest('a group talks, and one message draws one row', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris', 'Clara'] });
  const boris = await open('Boris', { account: true });
  const clara = await open('Clara', { account: true });
  await watchDrawnRows(anna);
  await openNewGroup('Weekend', anna, { Boris: boris, Clara: clara });
  await write(anna, 'Who comes to the lake?');
  for (const page of [boris, clara]) await message(page, 'the lake').waitFor();
  await write(boris, 'Me!');
  await message(anna, 'Me!').getByText('Boris').waitFor();
  // Each receipt draws its message.
  await message(anna, 'the lake').getByRole('img', { name: 'Прочитано', exact: true }).waitFor();
  await message(boris, 'Me!').getByRole('img', { name: 'Прочитано', exact: true }).waitFor();
  await restOfRows(anna);

  await messageField(clara).fill('I have to');
  await anna.getByText('Clara — пишет сообщение').waitFor();
  expect(await drawnRows(anna)).toEqual([]);
  await write(clara, 'I have to work');
  await message(anna, 'I have to work').waitFor();
  expect(await restOfRows(anna)).toHaveLength(1);

  await act(anna, 'I have to work', 'Ответить');
  await write(anna, 'What a pity');
  await message(boris, 'What a pity').getByText('I have to work').waitFor();
  await message(anna, 'What a pity').getByRole('img', { name: 'Прочитано', exact: true }).waitFor();
  expect(await drawnRows(anna)).toHaveLength(1);

  await act(boris, 'What a pity', 'Реакция ❤️');
  await anna.getByRole('button', { name: '❤️: 1' }).click();
  await anna.getByRole('dialog').getByText('Boris').waitFor();
  expect(await drawnRows(anna)).toHaveLength(1);

  // Whoever holds the picture of a member holds no wallpaper.
  await anna.keyboard.press('Escape');
  const finger = await fingerOf(anna);
  await finger.press(await middleOf(button(anna, 'Меню участника Boris')));
  await anna.waitForTimeout(800);
  await finger.lift();
  await anna.getByRole('dialog').getByText('Boris').waitFor();
  expect(await anna.getByText('Обои этого чата').count()).toBe(0);
});

browserTest('own photos and recordings stay after they were forwarded, and after a backup', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true });
  await anna.context().grantPermissions(['microphone']);
  // Whoever makes it is told later that the other one has joined, and that would end a recording that has only just begun.
  await openNewGroup('Weekend', boris, { Anna: anna });
  await pick(anna, await drawPhotos(anna, 1));
  await button(anna, 'Отправить (1)').click();
  const photo = button(anna, 'Открыть фото');
  await photo.locator('img').waitFor();
  const finger = await fingerOf(anna);
  await finger.press(await middleOf(button(anna, 'Записать голосовое сообщение')));
  await anna.getByRole('timer', { name: /0[1-9]$/ }).waitFor();
  await finger.lift();
  await button(anna, 'Отправить аудиозапись').click();
  const hear = async () => {
    await button(anna, 'Воспроизвести').click();
    await anna.getByText(TO_THE_END).waitFor();
  };
  await hear();
  const rows = anna.getByRole('group', { name: 'Действия с сообщением' });
  await rows.getByRole('img', { name: 'Прочитано', exact: true }).nth(1).waitFor();

  await rows.last().click({ button: 'right', position: { x: 5, y: 5 } });
  await button(anna, 'Выбрать').click();
  await anna.getByRole('group', { name: 'Выбрать сообщение' }).first().click();
  await button(anna, 'Переслать выбранные').click();
  await button(anna, 'Переслать: Boris').click();
  await button(anna, 'Отправить выбранному').click();
  await anna.getByText('Переслано: Boris').waitFor();
  const comeBack = async () => {
    await openGroup(anna, 'Weekend');
    await photo.locator('img').waitFor();
    await hear();
    await button(anna, 'К общим чатам').click();
  };
  await button(anna, 'К общим чатам').click();
  await comeBack();

  await openSettings(anna, 'Дополнительно');
  await button(anna, 'Создать резервную копию').click();
  await anna.getByLabel('Пароль резервной копии').fill('three quiet words');
  await anna.getByLabel('Повторите пароль').fill('three quiet words');
  await button(anna, 'Подготовить файл').click();
  await button(anna, 'Сохранить копию…').waitFor();
  await comeBack();
});

browserTest(
  'back from a group leads to the groups, also for whoever came from a chat with a contact',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'] });
    const boris = await open('Boris', { account: true });
    await openChat(boris, 'Anna');
    await openNewGroup('Weekend', anna, { Boris: boris });
    await boris.goBack();
    await boris.getByRole('tab', { name: 'Общие чаты', selected: true }).waitFor();
  },
);
