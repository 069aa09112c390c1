import { copyFile, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { PROJECT } from '../../scripts/run-program';
import { openChat, openContacts, write } from './phone-steps';
import { phoneTest } from './phone-test';

const PASSWORD = 'three quiet words';

phoneTest('a phone is saved to a file, lost, and another one has all of it', async stage => {
  const [anna] = await openContacts(stage, 'Anna', 'Boris');
  await openChat(anna, 'Boris');
  await write(anna, 'Hello');
  await anna.do('willPick', join(PROJECT, 'assets/app-icon/icon.png'));
  for (const name of ['Действия в разговоре', 'Галерея', 'Отправить (1)']) await anna.press(name);
  // Its size also stands in the gallery, before it is sent.
  await anna.until('the photo in the chat', () => anna.do('find', { role: 'button', name: 'Открыть фото' }));
  await anna.kill();
  await anna.start();
  // The photo may have been on its way into the chat: only what is there can be saved.
  await openChat(anna, 'Boris');
  await anna.until('the photo', () => anna.do('find', { role: 'button', name: 'Открыть фото' }));
  await anna.press('К списку собеседников');

  await anna.press('Настройки', 'tab');
  for (const name of ['Дополнительно', 'Создать резервную копию']) await anna.press(name);
  await anna.type('Пароль резервной копии', PASSWORD);
  await anna.type('Повторите пароль', PASSWORD);
  for (const name of ['Подготовить файл', 'Сохранить копию…']) await anna.press(name);
  await anna.sees(/^Копия передана системе/);
  const shelf = await mkdtemp(join(tmpdir(), 'rivu-'));
  try {
    const saved = fileURLToPath((await anna.do('shared')).at(-1)!);
    const kept = join(shelf, basename(saved));
    await copyFile(saved, kept);
    await anna.throwAway();

    const phone = await stage.open('Anna, on another phone');
    await phone.press('Восстановить из копии');
    await phone.do('willPick', kept);
    await phone.press('Выберите файл резервной копии.');
    await phone.sees(basename(kept));
    await phone.type('Пароль для восстановления', PASSWORD);
    for (const name of ['Проверить копию', 'Восстановить профиль']) await phone.press(name);
    await openChat(phone, 'Boris');
    await phone.sees('Hello');
    // Until the photo has been read from the disk, a touch doesn't open it.
    await phone.until('an open photo', async () => {
      await phone.do('press', { role: 'button', name: 'Открыть фото' });
      return phone.do('press', { role: 'button', name: 'Закрыть просмотр' });
    });
  } finally {
    await rm(shelf, { recursive: true });
  }
});
