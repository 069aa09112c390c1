import { join } from 'node:path';
import { PROJECT } from '../../scripts/run-program';
import type { AndroidPhone } from './android-phone';
import type { PhoneStage } from './phone-test';

export const PASSWORD = 'three quiet words';

/** From the start menu to the home screen of somebody new. */
export async function register(phone: AndroidPhone, name: string): Promise<void> {
  const login = name.toLowerCase();
  await phone.press('Создать аккаунт');
  await phone.type('Ваше имя', name);
  await phone.type('Логин', login);
  await phone.type('E-mail', `${login}@example.org`);
  await phone.type('Пароль', PASSWORD);
  await phone.type('Повторите пароль', PASSWORD);
  await phone.until('documents to accept', async () => {
    // A phone that is busy with its start may miss the server's first answer. Its owner then asks again.
    await phone.do('press', { role: 'button', name: 'Попробовать снова' });
    return phone.do('find', { role: 'checkbox', name: /принимаю/ });
  });
  for (const consent of [/принимаю/, /ознакомился/, /даю согласие/]) await phone.press(consent, 'checkbox');
  await phone.type('Номер телефона', '79990000000');
  await phone.press('Получить проверочный номер');
  await phone.sees(/^Номер телефона подтвержд/);
  await phone.press('Создать аккаунт');
  await phone.sees(/^RIVU-/);
  await phone.press(/./, 'checkbox');
  await phone.press('Завершить регистрацию');
  await phone.press('Закрыть подсказки');
}

/** Two new people who are contacts, on their home screens. */
export async function openContacts({ open }: PhoneStage, one: string, other: string) {
  const phones = await Promise.all([open(one), open(other)]);
  await Promise.all([register(phones[0], one), register(phones[1], other)]);
  await connect(...phones);
  return phones;
}

/** One makes a code, the other types it. */
export async function connect(one: AndroidPhone, other: AndroidPhone): Promise<void> {
  for (const phone of [one, other]) await phone.press('Добавить собеседника');
  await one.press('Пригласить пользователя');
  await typeCode(other, await one.valueOf('Код приглашения'));
  await goHome(one);
}

/** From the page on which people connect to the home screen, with a new contact. */
export async function typeCode(phone: AndroidPhone, code: string): Promise<void> {
  await phone.press('У меня есть код приглашения');
  await phone.type('Код приглашения', code);
  await phone.press('Проверить код');
  await phone.press('Добавить');
  await goHome(phone);
}

async function goHome(phone: AndroidPhone): Promise<void> {
  await phone.sees(/успешно добавлен/);
  await phone.press('RUVI — на главный экран');
}

/** Makes a group with a contact, who joins it: both are in its chat then. */
export async function openNewGroup(title: string, maker: AndroidPhone, name: string, other: AndroidPhone) {
  await maker.press('Общие чаты', 'tab');
  await maker.press('Создать общий чат');
  await maker.type('Название чата', title);
  await maker.press(name, 'checkbox');
  await maker.press('Создать чат');
  await other.press('Принять');
  await other.sees('Участников: 2');
  // The window that said that the other one is awaited now tells this.
  await maker.sees('Приглашение принято');
  await maker.press('Понятно');
}

export async function openChat(phone: AndroidPhone, name: string): Promise<void> {
  await phone.press(`Открыть диалог: ${name}`);
}

export async function write(phone: AndroidPhone, text: string): Promise<void> {
  await phone.type('Сообщение', text);
  await phone.press('Отправить');
}

/** From the open chat to a photo with a point and a question. */
export async function askWhere(phone: AndroidPhone, question: string): Promise<void> {
  await phone.do('willPick', join(PROJECT, 'assets/app-icon/icon.png'));
  for (const name of ['Действия в разговоре', 'Полезное вместе', /^Покажи где/, 'Галерея']) await phone.press(name);
  await phone.until('a point', async () => {
    // The photo takes one once it has been drawn.
    await phone.do('press', { role: 'img', name: /^icon/ });
    return phone.do('find', { role: 'textbox', name: 'Комментарий…' });
  });
  await phone.type('Комментарий…', question);
}

/** Speaks for so long, and sends it. */
export async function speak(phone: AndroidPhone, ms: number): Promise<void> {
  const button = { role: 'button', name: 'Записать голосовое сообщение' };
  await phone.until('a recording', () => phone.do('press', button, ms));
  await phone.press('Отправить аудиозапись');
  // Nothing can be heard before.
  await phone.until('the end of the recording', () => phone.do('find', button));
}
