import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect } from 'vitest';
import { PROJECT } from '../../scripts/run-program';
import { openChat, openContacts, openNewGroup, PASSWORD, register, speak, write } from './phone-steps';
import { phoneTest } from './phone-test';

phoneTest('two people write to each other, and all is there after the app was killed', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  for (const part of [1, 2, 3]) await write(boris, `${'A long story\n'.repeat(12)}Part ${part}`);
  await anna.sees(/Part 3$/);
  // A screen reader says what is written in it.
  const message = { role: 'button', name: /Part 3/ };
  await anna.until('the menu of a message', async () => {
    // A list that still moves to its end takes the finger away.
    await anna.do('press', message, 700);
    return anna.do('press', { role: 'button', name: /^Ответить/ });
  });
  await write(anna, 'Hello');
  await boris.sees('Hello');
  // For so long a list tries to get to its end, which moves as the quote above the field goes.
  await wait(1000);
  await anna.until('the answer above the field', async () => {
    const [answer, field] = [await anna.do('place', { text: 'Hello' }), await anna.do('place', { role: 'textbox' })];
    return answer!.y + answer!.height < field!.y;
  });
  await write(boris, 'Good morning');
  await anna.sees('Good morning');

  await anna.do('willPick', join(PROJECT, 'assets/app-icon/icon.png'));
  await anna.press('Действия в разговоре');
  await anna.press('Галерея');
  await anna.press('Отправить (1)');
  await boris.press('Открыть фото');
  await boris.press('Закрыть просмотр');

  await boris.kill();
  await boris.start();
  await openChat(boris, 'Anna');
  for (const text of ['Hello', 'Good morning']) await boris.sees(text);
  await boris.until('the photo without a hint on it', async () => {
    // On a slow phone he has had the hint before the app was killed.
    await boris.do('press', { role: 'button', name: 'Закрыть подсказки' });
    return boris.do('press', { role: 'button', name: 'Открыть фото' });
  });
  await boris.press('Закрыть просмотр');

  await anna.do('share', join(PROJECT, 'README.md'));
  await anna.press('Отправить: Boris');
  await anna.press('Отправить выбранному');
  await boris.press('Открыть файл');

  await boris.press('Профиль контакта');
  await boris.press('Изменить');
  await boris.press('Открыть календарь');
  await boris.until('a calendar', () => boris.do('dialog'));
  await boris.do('answer', '1990-03-12');
  await boris.until('the chosen day', async () => (await boris.valueOf('День рождения контакта')) === '12.03.1990');
});

phoneTest('a screen reader stops once at each thing, and says what it is', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  const contact = ['Открыть диалог: Boris', 'в сети', 'Открыть диалог: Boris', 'Позвонить: Boris'];
  const section = ['Все контакты', 'Смахните вправо, чтобы добавить в избранное', ...contact];
  const top = ['RUVI — на главный экран', 'Мой статус', 'Добавить собеседника', 'Те, кто рядом', 'Сервер доступен'];
  const tabs = ['Чаты', 'Звонки', 'Общие чаты', 'Настройки'];
  await expect.poll(() => anna.do('listen')).toEqual([...top, 'Поиск собеседника', ...section, ...tabs]);

  await boris.do('allow', 'android.permission.RECORD_AUDIO');
  await openChat(boris, 'Anna');
  await speak(boris, 1500);
  await openChat(anna, 'Boris');
  const recording = [/^Голосовое сообщение, 0:0\d, /, 'Воспроизвести', /^Голосовое сообщение, 0:00 \/ 0:0\d$/];
  const heard = recording.map(words => expect.stringMatching(words));
  await expect.poll(async () => (await anna.do('listen')).slice(1, 4)).toEqual(heard);

  await anna.press('Действия в разговоре');
  const menu = ['Прикрепить', 'Закрыть', 'Галерея'];
  await expect.poll(async () => (await anna.do('listen')).slice(0, 3)).toEqual(menu);
  await anna.press('Закрыть');

  await anna.press('К списку собеседников');
  await anna.press('Настройки', 'tab');
  await anna.press('Звук, звонки');
  const named = ['Вибрация', 'Мелодия звонка'];
  await expect.poll(async () => (await anna.do('listen')).filter(words => named.includes(words))).toEqual(named);
});

phoneTest('a phone in the pocket tells of messages and rings', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  for (const phone of [anna, boris]) await phone.do('allow', 'android.permission.RECORD_AUDIO');
  await boris.do('allow', 'notices');
  await openChat(anna, 'Boris');
  await boris.do('leave');
  await write(anna, 'Are you there?');
  await boris.until('a notice', () => boris.do('tapNotice', 'Anna'));
  await boris.do('comeBack');
  await boris.sees('Are you there?');

  await boris.do('leave');
  await anna.press('Позвонить');
  await boris.until('a call', async () => (await boris.do('notices')).some(({ body }) => body === 'Входящий звонок'));
  await boris.do('comeBack');
  await boris.press('Принять');
  for (const phone of [anna, boris]) await phone.sees('Вы разговариваете');
  await boris.press('Завершить разговор');
  await anna.until('an end of the call', async () => !(await anna.screen()).includes('Вы разговариваете'));

  // Now and then the phone starts the app for its regular work alone.
  await boris.do('leave');
  await boris.kill();
  await write(anna, 'Good night');
  await anna.press('Позвонить');
  await anna.sees('Вызываем…');
  await anna.press('Отменить вызов');
  await boris.start({ isHidden: true });
  await boris.do('allow', 'notices');
  await boris.do('runTask', 'rivu.periodic-work.v1');
  const told = (await boris.do('notices')).map(({ body }) => body);
  expect(told.sort()).toEqual(['Good night', 'Пропущенный звонок']);
  expect(await boris.do('badge')).toBe(2);
});

phoneTest('a group reaches a phone in the pocket, and what is there when it is opened counts as read', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  await openNewGroup('Weekend', anna, 'Boris', boris);
  await boris.do('leave');
  await boris.kill();
  await write(anna, 'Who comes to the lake?');
  await boris.start({ isHidden: true });
  await boris.do('allow', 'notices');
  await boris.do('runTask', 'rivu.periodic-work.v1');
  expect(await boris.do('notices')).toMatchObject([{ title: 'Anna · Weekend', body: 'Who comes to the lake?' }]);
  await boris.do('tapNotice', 'Anna · Weekend');
  await boris.do('comeBack');
  await anna.until('a mark that it was read', () => anna.do('find', { role: 'img', name: 'Прочитано' }));
  await boris.until('no number', async () => (await boris.do('badge')) === 0);
});

phoneTest('the same link and the same file open the app anew each time', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  const link = `rivu://invite#invite=${'1'.repeat(32)}.${'2'.repeat(64)}`;
  for (const count of [1, 2]) {
    await anna.kill();
    await anna.start({ link });
    await anna.press('Не сейчас');
    await anna.kill();
    await anna.start({ file: join(PROJECT, 'README.md') });
    await anna.press('Отправить: Boris');
    await anna.press('Отправить выбранному');
    const name = `Непрочитанных сообщений: ${count}`;
    await boris.until(name, () => boris.do('find', { role: 'img', name }));
  }
});

phoneTest('on the home screen “back” ends a search and the ordering of contacts', async stage => {
  const [anna] = await openContacts(stage, 'Anna', 'Boris');
  await anna.type('Поиск собеседника', 'Clara');
  await anna.sees('Никого не нашли. Попробуйте другое имя.');
  // The keyboard goes first.
  for (const _ of ['keyboard', 'search']) await anna.do('goBack');
  await anna.sees('Boris');
  const done = { role: 'button', name: 'Готово: Все контакты' };
  await anna.until('an order to change', async () => {
    await anna.do('press', { role: 'button', name: 'Открыть диалог: Boris' }, 700);
    return anna.do('find', done);
  });
  await anna.do('goBack');
  await anna.until('the order as it stays', async () => !(await anna.do('find', done)));
});

phoneTest('what is typed on the home screen stands above the keyboard', async ({ open }) => {
  const [anna, other] = await Promise.all([open('Anna'), open('Anna, elsewhere')]);
  await register(anna, 'Anna');
  const isSeen = (name: string) =>
    anna.until(`${name} above the keyboard`, async () => {
      const field = await anna.do('place', { role: 'textbox', name });
      return field && field.y + field.height <= (await anna.do('keyboardTop'));
    });
  await anna.press('Настройки', 'tab');
  for (const name of ['Профиль и аккаунт', 'Изменить пароль']) await anna.press(name);
  await anna.type('E-mail для восстановления', 'anna@example.org');
  await isSeen('E-mail для восстановления');
  await anna.press('Получить код на e-mail');
  await isSeen('Код из письма');
  await anna.press('Чаты', 'tab');

  // Once her account is deleted, a copy of her chats can be made beside her contacts.
  await other.press('Войти');
  await other.type('Логин', 'anna');
  await other.type('Пароль', PASSWORD);
  await other.press('Войти');
  await other.press('Настройки', 'tab');
  for (const name of ['Профиль и аккаунт', 'Удалить аккаунт', 'Продолжить удаление']) await other.press(name);
  await other.type('Пароль для удаления', PASSWORD);
  await other.press('Удалить безвозвратно');
  for (const name of ['Выйти из профиля', 'Создать резервную копию']) await anna.press(name);
  await anna.type('Повторите пароль', PASSWORD);
  await isSeen('Повторите пароль');
});
