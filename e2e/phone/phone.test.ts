import { join } from 'node:path';
import { expect } from 'vitest';
import { PROJECT } from '../../scripts/run-program';
import { openChat, openContacts, speak, write } from './phone-steps';
import { phoneTest } from './phone-test';

phoneTest('two people write to each other, and all is there after the app was killed', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  await write(anna, 'Hello');
  await boris.sees('Hello');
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
  await boris.press('Закрыть подсказки');
  await boris.press('Открыть фото');
  await boris.press('Закрыть просмотр');

  await anna.do('share', join(PROJECT, 'README.md'));
  await anna.press('Отправить: Boris');
  await anna.press('Отправить выбранному');
  await boris.press('Открыть файл');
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
  await boris.start({ isHidden: true });
  await boris.do('allow', 'notices');
  await boris.do('runTask', 'rivu.periodic-work.v1');
  expect(await boris.do('notices')).toMatchObject([{ title: 'Anna', body: 'Good night' }]);
  expect(await boris.do('badge')).toBe(1);
});

phoneTest('a photo is shared for a day, and its author learns who likes it', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  for (const device of ['CAMERA', 'RECORD_AUDIO']) await anna.do('allow', `android.permission.${device}`);
  await anna.press('Мой статус');
  await anna.press('Режим фото');
  await anna.press('Сделать фото');
  await anna.type('Подпись к фото или видео', 'The lake');
  await anna.press('Ок!');
  await anna.press('Посмотреть мои истории');
  await anna.sees('The lake');

  await openChat(boris, 'Anna');
  await boris.press('Истории контакта: Anna');
  await boris.sees('The lake');
  await boris.press('Реакция: 👍');
  await anna.press('Просмотры истории');
  await anna.press('👍: 1');
});

phoneTest('somebody asks where, and the other answers there', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  await openChat(anna, 'Boris');
  await anna.do('willPick', join(PROJECT, 'assets/app-icon/icon.png'));
  for (const name of ['Действия в разговоре', 'Полезное вместе', /^Покажи где/, 'Галерея']) await anna.press(name);
  await anna.press(/^icon/, 'img');
  await anna.type('Комментарий…', 'Which half?');
  for (const name of ['Ещё действия', 'Уточнить положение', 'Точку вправо', 'Готово', 'Отправить'])
    await anna.press(name);

  await openChat(boris, 'Anna');
  await boris.press(/^Открыть «Покажи где»/);
  await boris.sees('Which half?');
  await boris.press('Написать комментарий…');
  await boris.type('Комментарий…', 'The white one');
  await boris.press('Отправить');
  await anna.press(/^Открыть «Покажи где»/);
  await anna.sees('The white one');
});

phoneTest('a phone shows where it is', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  await anna.do('allow', 'android.permission.ACCESS_FINE_LOCATION');
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  for (const share of [['Отправить точку'], ['Делиться геоданными', 'Отправить геопозицию']]) {
    await anna.press('Действия в разговоре');
    await anna.press('Местоположение');
    for (const name of share) await anna.press(name);
  }
  await boris.sees('Место на карте');
  await boris.sees(/^Осталось 59:/);
  // Her contacts follow her on, whatever page she is on.
  await anna.kill();
  await anna.start();
  await anna.do('allow', 'android.permission.ACCESS_FINE_LOCATION');
  await anna.do('move', { latitude: 55.77, accuracy: 30 });
  await boris.sees('Точность: около 30\u00a0м');
  await openChat(anna, 'Boris');
  await anna.press('Закрыть подсказки');
  await anna.press('Перестать делиться');
  await boris.sees('Передача остановлена');
});

phoneTest('somebody asks about a moment of a voice message, and hears the answer there', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  for (const phone of [anna, boris]) await phone.do('allow', 'android.permission.RECORD_AUDIO');
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  await speak(anna, 4300);
  await boris.pressText(/^\d\d:\d\d$/);
  await boris.press('Момент в исходном голосовом', 'slider');
  await boris.type('Что хочется уточнить?', 'What was that?');
  // The phone's question about the microphone covers the app just so.
  await boris.do('leave');
  await boris.do('comeBack');
  await boris.press('Отправить');
  await anna.pressText('What was that?');
  await anna.sees('Ответить на вопрос · 00:02');
  await anna.press('Голос');
  await speak(anna, 1000);

  await boris.sees('Ответ · Anna');
  await boris.press('−5');
  await boris.press('С обсуждением');
  await boris.until('the voice message', () => boris.do('press', { role: 'button', name: 'Слушать', place: 0 }));
  await boris.sees('Прочитайте вставку и продолжите голосовое.');
  await boris.press('Продолжить');
  await boris.sees('00:02 · Anna');
  // Then the voice message goes on.
  await boris.sees('00:03');
});

phoneTest('two people open a letter with a photo together, and one waits until it is needed', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  const path = ['Действия в разговоре', 'Вместе', /^Откроем вместе/];
  await openChat(anna, 'Boris');
  for (const name of [...path, 'Создать конверт']) await anna.press(name);
  await anna.type('Название конверта', 'Our first evening');
  await anna.type('Ваши слова', 'Do you remember the pier?');
  await anna.do('willPick', join(PROJECT, 'assets/app-icon/icon.png'));
  for (const name of ['Вложения', 'Фото']) await anna.press(name);
  await anna.press('Из галереи', 'menuitem');
  for (const name of ['Посмотреть перед отправкой', 'Отправить конверт']) await anna.press(name);

  await openChat(boris, 'Anna');
  await boris.press(/^Для вас есть конверт с сюрпризом/);
  for (const phone of [anna, boris]) await phone.press(/^Our first evening/);
  for (const phone of [anna, boris]) await phone.press('Готов(а) открыть');
  for (const phone of [anna, boris]) {
    await phone.sees('Do you remember the pier?');
    await phone.press('Просмотр фото');
    await phone.press('Закрыть');
    await phone.press('К альбому');
    await phone.press('Назад');
    await phone.press(/^Открой, когда понадобится/);
  }

  await anna.press('Создать конверт');
  await anna.type('Название конверта', 'When it rains');
  await anna.type('Твои слова', 'The sun is still there');
  // The phone ends the app to make room for its camera.
  await anna.do('allow', 'android.permission.CAMERA');
  await anna.do('willPick', join(PROJECT, 'assets/app-icon/icon.png'));
  await anna.do('runOutOfMemory');
  for (const name of ['Вложения', 'Фото']) await anna.press(name);
  await anna.press('Снять', 'menuitem');
  await anna.until('a photo', () => anna.do('hasPicked'));
  await anna.kill();
  await anna.start();
  await openChat(anna, 'Boris');
  for (const name of [...path.slice(0, 2), /^Открой, когда понадобится/]) await anna.press(name);
  for (const name of ['Посмотреть перед отправкой', 'Отправить конверт']) await anna.press(name);
  await boris.press(/^When it rains/);
  await boris.press('Открыть письмо');
  await boris.sees('The sun is still there');
  await boris.press('Просмотр фото');
  await boris.press('Закрыть просмотр');
  await anna.sees(/^Просмотрен/);
});
