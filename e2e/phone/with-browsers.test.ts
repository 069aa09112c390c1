import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { beforeAll } from 'vitest';
import { PROJECT } from '../../scripts/run-program';
import { browserTest, type Stage } from '../browser-test';
import { message, write } from '../chat-steps';
import { fingerOf, middleOf } from '../finger';
import { openChat } from '../home-steps';
import { drawPhotos, film, pick } from '../picked-files';
import { hears, sees, watchCalls } from '../received-media';
import { androidApp, LONGEST_BUILD_MS } from './android-app';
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

/** What a message with a photo, a voice and a file has to press. */
const MEDIA = ['Открыть фото', 'Воспроизвести', 'Открыть файл'];
const TEXT = { name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('Bread and milk') };

async function sendFromBrowser(page: Page): Promise<void> {
  for (const file of [...(await drawPhotos(page, 1)), TEXT]) {
    await pick(page, file);
    await page.getByRole('button', { name: 'Отправить (1)' }).click();
  }
  await page.context().grantPermissions(['microphone']);
  const finger = await fingerOf(page);
  await finger.press(await middleOf(page.getByRole('button', { name: 'Записать голосовое сообщение' })));
  await page.getByRole('timer', { name: /^Идёт запись: 00:0[1-9]$/ }).waitFor();
  await finger.lift();
  await page.getByRole('button', { name: 'Отправить аудиозапись' }).click();
}

async function sendFromPhone(phone: AndroidPhone, chat: string): Promise<void> {
  await phone.do('willPick', join(PROJECT, 'assets/app-icon/icon.png'));
  for (const name of ['Действия в разговоре', 'Галерея', 'Отправить (1)']) await phone.press(name);
  await phone.do('allow', 'android.permission.RECORD_AUDIO');
  await onPhone.speak(phone, 1500);
  await phone.do('share', join(PROJECT, 'README.md'));
  await phone.press(`Отправить: ${chat}`);
  await phone.press('Отправить выбранному');
}

/** Looks at the newest photo and plays the newest voice. */
async function lookAndListen(phone: AndroidPhone): Promise<void> {
  for (const name of ['Открыть фото', 'Закрыть просмотр', 'Воспроизвести']) await phone.press(name);
}

/** Waits until a chat has so many of each kind. */
async function haveMedia(people: readonly (Page | AndroidPhone)[], count: number): Promise<void> {
  for (const person of people) {
    for (const name of MEDIA) {
      if (person instanceof AndroidPhone) {
        const last = { role: 'button', name, place: count - 1 };
        await person.until(`${count} × ${name}`, () => person.do('find', last));
      } else {
        const buttons = person.getByRole('button', { name });
        await buttons.nth(count - 1).waitFor();
      }
    }
  }
}

beforeAll(androidApp, LONGEST_BUILD_MS);

/** A test with people whose phones run the app beside those who open it in a browser. */
const mixedTest = (
  name: string,
  play: (stage: Stage, startPhone: (person: string) => Promise<AndroidPhone>) => Promise<void>,
): void =>
  browserTest(name, async stage => {
    const phones: AndroidPhone[] = [];
    try {
      await play(stage, async person => {
        const phone = new AndroidPhone(stage.server);
        phones.push(phone);
        await phone.start();
        await onPhone.register(phone, person);
        return phone;
      });
    } finally {
      for (const phone of phones) await phone.throwAway();
    }
  });

mixedTest('a phone and a browser exchange texts, photos, voice, films and files', async ({ open }, startPhone) => {
  const [clara, anna] = await Promise.all([open('Clara', { account: true }), startPhone('Anna')]);
  await connect(clara, anna);
  await openChat(clara, 'Anna');
  await onPhone.openChat(anna, 'Clara');
  await write(clara, 'From a browser');
  await anna.sees('From a browser');
  await onPhone.write(anna, 'From a phone');
  await message(clara, 'From a phone').waitFor();
  await sendFromBrowser(clara);
  await haveMedia([anna], 1);
  await lookAndListen(anna);
  await sendFromPhone(anna, 'Clara');
  await haveMedia([anna, clara], 2);
  await clara.getByRole('button', { name: 'Воспроизвести' }).last().click();
  // To its end. A busy phone may have recorded for longer than it was to.
  await clara.getByText(/^(0:0[1-9]) . \1$/).waitFor();
  await pick(clara, await film(clara, 'lake.mp4', 3, 640, 360));
  await clara.getByRole('button', { name: 'Отправить (1)' }).click();
  await anna.until('a still of the lake', async () => (await anna.do('picture')).includes('.mp4.rivu-preview'));
  await anna.press('Воспроизвести видео');
});

mixedTest('a phone and a browser call each other', async ({ open }, startPhone) => {
  const [clara, anna] = await Promise.all([open('Clara', { account: true }), startPhone('Anna')]);
  await watchCalls(clara);
  await clara.reload();
  await connect(clara, anna);
  await openChat(clara, 'Anna');
  await onPhone.openChat(anna, 'Clara');
  await clara.context().grantPermissions(['microphone']);
  await anna.do('allow', 'android.permission.RECORD_AUDIO');
  const press = (name: string) => clara.getByRole('button', { name, exact: true }).click();
  for (const answer of ['Отклонить', 'Принять']) {
    for (const isCalledByPhone of [true, false]) {
      await (isCalledByPhone ? anna.press(/^Позвонить/) : press('Позвонить'));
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
  await clara.context().grantPermissions(['camera']);
  await anna.do('allow', 'android.permission.CAMERA');
  await anna.press('Видеозвонок');
  await press('Принять видеозвонок');
  await sees(clara).toBe(true);
  await anna.until('a picture of Clara', () => anna.do('sees'));
  await anna.press('Выключить камеру');
  await clara.getByText('Собеседник выключил камеру').waitFor();
  await press('Завершить разговор');
});

mixedTest('phones and browsers meet in a group', async ({ open }, startPhone) => {
  const clara = await open('Clara', { account: true, contacts: ['Dora'] });
  const dora = await open('Dora', { account: true });
  const [anna, boris] = await Promise.all([startPhone('Anna'), startPhone('Boris')]);
  await onPhone.connect(anna, boris);
  await connect(clara, anna);
  await connect(dora, anna);
  await anna.press('Общие чаты', 'tab');
  await anna.press('Создать общий чат');
  await anna.type('Название чата', 'Weekend');
  for (const name of ['Boris', 'Clara', 'Dora']) await anna.press(name, 'checkbox');
  await anna.press('Создать чат');
  for (const page of [clara, dora]) await page.getByRole('button', { name: 'Принять' }).click();
  await boris.press('Принять');
  // What somebody writes who doesn't know all members yet is refused at first, and then sent to all of them.
  for (const phone of [anna, boris]) await phone.sees('Участников: 4');
  for (const page of [clara, dora]) await page.getByText('Участников: 4').first().waitFor();
  await onPhone.write(boris, 'A phone in the group');
  await write(dora, 'A browser in the group');
  for (const text of ['A phone in the group', 'A browser in the group']) {
    for (const phone of [anna, boris]) await phone.sees(text);
    for (const page of [clara, dora]) await message(page, text).waitFor();
  }
  await sendFromPhone(boris, 'Weekend');
  await haveMedia([anna, clara, dora], 1);
  await sendFromBrowser(dora);
  await haveMedia([anna, boris, clara], 2);
  await lookAndListen(boris);
});
