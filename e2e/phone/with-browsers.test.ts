import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { PROJECT } from '../../scripts/run-program';
import { browserTest } from '../browser-test';
import { message, write } from '../chat-steps';
import { fingerOf, middleOf } from '../finger';
import { openGroup } from '../group-steps';
import { openChat } from '../home-steps';
import { drawPhotos, pick } from '../picked-files';
import { hears, watchCalls } from '../received-media';
import { AndroidPhone } from './android-phone';
import * as onPhone from './phone-steps';

/** Somebody at a browser makes a code, and somebody with a phone types it. */
async function connect(page: Page, phone: AndroidPhone): Promise<void> {
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await press('Добавить собеседника');
  await press('Пригласить пользователя');
  const field = page.getByRole('textbox', { name: 'Код приглашения' });
  await field.waitFor();
  await phone.press('Добавить собеседника');
  await onPhone.typeCode(phone, await field.inputValue());
  await page.getByText(/успешно добавлен/).waitFor();
  await press('RUVI — на главный экран');
}

async function say(page: Page): Promise<void> {
  await page.context().grantPermissions(['microphone']);
  const finger = await fingerOf(page);
  await finger.press(await middleOf(page.getByRole('button', { name: 'Записать голосовое сообщение' })));
  await page.getByRole('timer', { name: /^Идёт запись: 00:0[1-9]$/ }).waitFor();
  await finger.lift();
  await page.getByRole('button', { name: 'Отправить аудиозапись' }).click();
}

browserTest('phones and browsers exchange texts, photos, voice, files and calls, and meet in a group', async stage => {
  const { open, server } = stage;
  const clara = await open('Clara', { account: true, contacts: ['Dora'] });
  const dora = await open('Dora', { account: true });
  await watchCalls(clara);
  await clara.reload();
  const [anna, boris] = [new AndroidPhone(server), new AndroidPhone(server)];
  try {
    for (const phone of [anna, boris]) await phone.start();
    await Promise.all([onPhone.register(anna, 'Anna'), onPhone.register(boris, 'Boris')]);
    await onPhone.connect(anna, boris);
    await connect(clara, anna);
    await connect(dora, anna);

    await openChat(clara, 'Anna');
    await onPhone.openChat(anna, 'Clara');
    await write(clara, 'From a browser');
    await anna.sees('From a browser');
    await onPhone.write(anna, 'From a phone');
    await message(clara, 'From a phone').waitFor();
    await pick(clara, await drawPhotos(clara, 1));
    await clara.getByRole('button', { name: 'Отправить (1)' }).click();
    await anna.press('Открыть фото');
    await anna.press('Закрыть просмотр');
    await anna.do('willPick', join(PROJECT, 'assets/app-icon/icon.png'));
    for (const name of ['Действия в разговоре', 'Галерея', 'Отправить (1)']) await anna.press(name);
    await clara.getByRole('button', { name: 'Открыть фото' }).nth(1).waitFor();

    await say(clara);
    await anna.press('Воспроизвести');
    await anna.do('allow', 'android.permission.RECORD_AUDIO');
    await onPhone.speak(anna, 1500);
    await clara.getByRole('button', { name: 'Воспроизвести' }).nth(1).waitFor();

    await anna.do('share', join(PROJECT, 'README.md'));
    await anna.press('Отправить: Clara');
    await anna.press('Отправить выбранному');
    await clara.getByRole('button', { name: 'Открыть файл' }).waitFor();

    const press = (name: string) => clara.getByRole('button', { name, exact: true }).click();
    for (const [again, answer] of [
      ['Позвонить ещё раз', 'Отклонить'],
      ['Позвонить', 'Принять'],
    ] as const) {
      for (const isCalledByPhone of [true, false]) {
        await (isCalledByPhone ? anna.press(/^Позвонить/) : press(again));
        await (isCalledByPhone ? press(answer) : anna.press(answer));
        if (answer === 'Отклонить') continue;
        await hears(clara).toBe(true);
        await anna.until('the voice of Clara', () => anna.do('hears'));
        if (isCalledByPhone) {
          await anna.press('Выключить микрофон');
          await hears(clara).toBe(false);
        }
        await (isCalledByPhone ? press('Завершить разговор') : anna.press('Завершить разговор'));
      }
    }
    await press('К списку собеседников');
    await anna.press('К списку собеседников');

    await anna.press('Общие чаты', 'tab');
    await anna.press('Создать общий чат');
    await anna.type('Название чата', 'Weekend');
    for (const name of ['Boris', 'Clara', 'Dora']) await anna.press(name, 'checkbox');
    await anna.press('Создать чат');
    for (const page of [clara, dora]) {
      await page.getByRole('button', { name: 'Принять' }).click();
      await openGroup(page, 'Weekend');
    }
    await boris.press('Принять');
    await boris.press('Общие чаты', 'tab');
    await boris.press('Открыть общий чат: Weekend');
    await anna.sees('Участников: 4');
    await onPhone.write(boris, 'A phone in the group');
    await write(dora, 'A browser in the group');
    for (const text of ['A phone in the group', 'A browser in the group']) {
      for (const phone of [anna, boris]) await phone.sees(text);
      for (const page of [clara, dora]) await message(page, text).waitFor();
    }
  } finally {
    for (const phone of [anna, boris]) await phone.throwAway();
  }
});
