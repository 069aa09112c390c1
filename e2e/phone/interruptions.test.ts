import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { PROJECT } from '../../scripts/run-program';
import type { AndroidPhone } from './android-phone';
import { askWhere, openChat, openContacts, write } from './phone-steps';
import { phoneTest } from './phone-test';

phoneTest('whoever leaves the app finds what they had begun, and no pressed notice ends it', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  for (const phone of [anna, boris]) await phone.do('allow', 'android.permission.RECORD_AUDIO');
  await boris.do('allow', 'notices');
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  const record = { role: 'button', name: 'Записать голосовое сообщение' };
  await boris.until('a recording', () => boris.do('press', record, 1300));
  await boris.do('leave');
  await wait(500);
  await boris.do('comeBack');
  // A busy machine lifts the finger late.
  const paused = async () => /Запись на паузе: 00:0(\d)/.exec(await boris.screen());
  const [, second] = await boris.until('a recording that rests', paused);
  // Nobody speaks to it meanwhile.
  await wait(3000);
  await boris.press('Отправить аудиозапись');
  await anna.press('Воспроизвести');
  await anna.sees(new RegExp(`^0:0${second} . 0:0${second}$`));

  await boris.press('К списку собеседников');
  await boris.press('Общие чаты', 'tab');
  await boris.press('Создать общий чат');
  await boris.type('Название чата', 'Weekend');
  await boris.do('leave');
  await write(anna, 'Are you there?');
  await boris.until('a notice', () => boris.do('tapNotice', 'Anna'));
  await boris.do('comeBack');
  await boris.sees('Чат «Anna» откроется, когда вы здесь закончите.');
  await boris.until('the name of the group', async () => (await boris.valueOf('Название чата')) === 'Weekend');
  await boris.until('a question', async () => {
    await boris.do('goBack');
    return boris.do('dialog');
  });
  await boris.do('answer', 'Удалить');
  await boris.sees('Are you there?');
});

/** Another app is opened, and the system needs the room. */
async function endBehindAnother(phone: AndroidPhone): Promise<void> {
  await phone.do('leave');
  // No system ends an app that has just gone out of sight.
  await phone.do('untilIdle');
  await phone.kill();
  await phone.start();
}

phoneTest('the words of what was half done are there after the system has ended the app', async stage => {
  const [anna] = await openContacts(stage, 'Anna', 'Boris');
  const finds = (words: string) =>
    anna.until(`“${words}” in the message field`, async () => (await anna.valueOf('Сообщение')) === words);

  await openChat(anna, 'Boris');
  await anna.do('willPick', join(PROJECT, 'assets/app-icon/icon.png'));
  for (const name of ['Действия в разговоре', 'Галерея']) await anna.press(name);
  await anna.type('Подпись к фото или видео', 'The lake');
  // Whoever comes back finds them where they were, and not a second time.
  await anna.do('leave');
  await wait(500);
  await anna.do('comeBack');
  await endBehindAnother(anna);
  await openChat(anna, 'Boris');
  await finds('The lake');

  for (const name of ['Действия в разговоре', 'Полезное вместе', /^Сговорились/]) await anna.press(name);
  await anna.type('Название события', 'Picnic');
  await endBehindAnother(anna);
  await openChat(anna, 'Boris');
  await finds('The lake\nPicnic');

  await askWhere(anna, 'Which half?');
  await endBehindAnother(anna);
  await openChat(anna, 'Boris');
  await finds('The lake\nPicnic\nWhich half?');
});

phoneTest('the caption of a status, which is for no single chat, is there for the next status', async stage => {
  const [anna] = await openContacts(stage, 'Anna', 'Boris');
  const photograph = async () => {
    await anna.do('allow', 'android.permission.CAMERA');
    for (const name of ['Мой статус', 'Режим фото', 'Сделать фото']) await anna.press(name);
  };
  await photograph();
  await anna.type('Подпись к фото или видео', 'The waves');
  await endBehindAnother(anna);
  await photograph();
  await anna.until('the caption', async () => (await anna.valueOf('Подпись к фото или видео')) === 'The waves');
  // A thumb at the edge of the screen doesn't throw the photo away.
  await anna.do('goBack');
  await anna.until('a question', () => anna.do('dialog'));
});
