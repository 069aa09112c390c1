import { askWhere, openChat, openContacts } from './phone-steps';
import { phoneTest } from './phone-test';

phoneTest('a photo is shared for a day, and its author learns who likes it', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  await anna.do('allow', 'android.permission.CAMERA');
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
  await anna.until('his reaction', async () => {
    await anna.do('press', { role: 'button', name: 'Обновить' });
    return anna.do('press', { role: 'button', name: '👍: 1' });
  });
});

phoneTest('somebody asks where, and the other answers there', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  await openChat(anna, 'Boris');
  await askWhere(anna, 'Which half?');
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
