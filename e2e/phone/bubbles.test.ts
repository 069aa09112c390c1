import { expect } from 'vitest';
import { keyOf } from '@/basics/numbered-ids.fixture';
import { encodeChooseTogether } from '@/model/activities/choose-together';
import type { AndroidPhone } from './android-phone';
import { openChat, openContacts, openNewGroup, write } from './phone-steps';
import { phoneTest } from './phone-test';

const phones = [
  { width: 320, type: 1.6, language: 'fr-FR' },
  { width: 360, type: 1, language: 'de-DE' },
  { width: 384, type: 1, language: 'ru-RU' },
  { width: 411, type: 1.3, language: 'it-IT' },
  { width: 430, type: 1.6, language: 'en-GB' },
];

/** What an earlier version sent. */
const CHOICE = encodeChooseTogether({
  v: 1,
  kind: 'choice',
  question: 'Чай?',
  options: ['Да', 'Нет'],
  participants: [keyOf(1), keyOf(2)],
});

/** It says when it was written. */
const MESSAGE = { role: 'button', name: /\d:\d\d/ };

/** From a chat back into it. */
async function plan(phone: AndroidPhone, title: string): Promise<void> {
  for (const name of ['Действия в разговоре', 'Полезное вместе', /^Сговорились/]) await phone.press(name);
  await phone.type('Название события', title);
  await phone.type('Дела 1', 'Чай');
  await phone.press('Опубликовать');
  await phone.press('Назад');
}

/** In the menu of the message “Ок”. A finger on its text can't meet the author's name. */
async function choose(phone: AndroidPhone, action: string): Promise<void> {
  await phone.until(`${action} in a menu`, async () => {
    await phone.do('press', { text: /^Ок/ }, 700);
    return phone.do('press', { role: 'button', name: action });
  });
}

/** On each of these phones. `openIt` leads from the home screen into a chat that ends with a reaction. */
async function seesAllMessages(phone: AndroidPhone, openIt: () => Promise<unknown>): Promise<void> {
  for (const { width, type, language } of phones) {
    await phone.kill();
    Object.assign(phone, { size: { width, height: 800 }, fontScale: type, language });
    await phone.start();
    await openIt();
    await phone.sees('❤️');
    await phone.do('untilIdle');
    const spilled = await phone.do('spilled', MESSAGE);
    expect(spilled, `${width} points, type × ${type}, ${language}`).toEqual([]);
  }
}

async function react(anna: AndroidPhone, boris: AndroidPhone): Promise<void> {
  await write(boris, 'Ок');
  await choose(anna, 'Реакция 👍');
  await choose(boris, 'Реакция ❤️');
  await anna.sees('❤️');
}

phoneTest('no message lies over the next one, whatever the phone, its type and its language', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  await plan(boris, 'Пикник');
  await write(boris, CHOICE);
  await react(anna, boris);
  await choose(anna, 'Ответить');
  await write(anna, 'И я');
  await plan(anna, 'Ужин');
  await seesAllMessages(anna, () =>
    anna.until('the chat', () => anna.do('press', { role: 'button', name: / Boris$/, place: 0 })),
  );
});

phoneTest('nor does one in a group', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  await openNewGroup('Weekend', anna, 'Boris', boris);
  await react(anna, boris);
  await plan(anna, 'Ужин');
  await seesAllMessages(anna, async () => {
    await anna.until('the groups', () => anna.do('press', { role: 'tab', place: 2 }));
    await anna.press(/Weekend/);
  });
});
