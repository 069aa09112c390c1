import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect } from 'vitest';
import { PROJECT } from '../../scripts/run-program';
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

phoneTest('photos of a chat are saved into a folder, for which several ask once', async stage => {
  const [anna, boris] = await openContacts(stage, 'Anna', 'Boris');
  await openChat(anna, 'Boris');
  const photo = join(PROJECT, 'assets/app-icon/icon.png');
  for (let sent = 0; sent < 2; sent++) {
    await anna.do('willPick', photo);
    for (const name of ['Действия в разговоре', 'Галерея', 'Отправить (1)']) await anna.press(name);
  }
  const folder = await mkdtemp(join(tmpdir(), 'rivu-saved-'));
  await openChat(boris, 'Anna');
  for (const name of ['Профиль контакта', 'Файлы в переписке']) await boris.press(name);
  await boris.sees(/^2 · /);
  for (const name of ['Выбрать', 'Выбрать всё во вкладке']) await boris.press(name);
  await boris.until('both photos', async () => {
    // They may still be on their way.
    if (await boris.do('hasPicked')) await boris.do('willPick', folder);
    await boris.do('press', { role: 'button', name: 'Сохранить' });
    return boris.do('find', { text: 'Сохранено: 2' });
  });
  await boris.press('Закрыть профиль');
  await boris.do('willPick', folder);
  await boris.until('the menu of a photo', async () => {
    await boris.do('press', { role: 'button', name: 'Открыть фото' }, 700);
    return boris.do('press', { role: 'button', name: 'Сохранить' });
  });
  await boris.sees('Сохранено');
  const names = await readdir(folder);
  expect(names.length).toBeGreaterThan(2);
  for (const name of names) expect((await readFile(join(folder, name))).length).toBeGreaterThan(1000);
  await rm(folder, { recursive: true });
});
