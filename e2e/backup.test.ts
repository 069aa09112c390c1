import { readFile } from 'node:fs/promises';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { message, write } from './chat-steps';
import { openGroup, openNewGroup } from './group-steps';
import { openChat, openSettings } from './home-steps';
import { choose, drawPhotos, pick, twoChats } from './picked-files';

const PASSWORD = 'three quiet words';

browserTest(
  'a profile is saved, its phone is lost, and another one has all of it',
  async stage => {
    const [anna, boris] = await twoChats(stage);
    await write(anna, 'Завтра в семь у фонтана');
    const [photo] = await drawPhotos(anna, 1);
    await pick(anna, photo!);
    await anna.getByRole('button', { name: 'Отправить' }).last().click();
    await anna.getByRole('button', { name: 'Открыть фото' }).waitFor();
    for (const page of [anna, boris]) await page.reload();
    await openNewGroup('Поход', anna, { Boris: boris });
    await write(anna, 'Кто берёт палатку?');
    await message(boris, 'Кто берёт палатку?').waitFor();
    await anna.reload();

    await openSettings(anna, 'Дополнительно');
    await anna.getByRole('button', { name: 'Создать резервную копию' }).click();
    await anna.getByLabel('Пароль резервной копии').fill(PASSWORD);
    await anna.getByLabel('Повторите пароль').fill(PASSWORD);
    await anna.getByRole('button', { name: 'Подготовить файл' }).click();
    const download = anna.waitForEvent('download');
    await anna.getByRole('button', { name: 'Сохранить копию…' }).click();
    const saved = await download;
    const name = saved.suggestedFilename();
    expect(name).toMatch(/^roda-full-backup-[\dTZ-]+\.roda$/);
    const buffer = await readFile(await saved.path());
    await anna.getByText('Копия передана системе.').waitFor();
    await anna.context().close();

    const phone = await stage.open('Anna, on another phone');
    await phone.getByRole('button', { name: 'Восстановить из копии' }).click();
    const file = { name, mimeType: '', buffer };
    await choose(phone, 'Выберите файл резервной копии.', file);
    const password = phone.getByLabel('Пароль для восстановления');
    await password.fill('three quiet birds');
    await phone.getByRole('button', { name: 'Проверить копию' }).click();
    await phone.getByText('Неверный пароль или файл повреждён. Данные не изменены.').waitFor();
    await password.fill(PASSWORD);
    await phone.getByRole('button', { name: 'Проверить копию' }).click();
    await phone.getByText('Профиль «Anna». Контактов: 2.').waitFor();
    const restore = phone.getByRole('button', { name: 'Восстановить профиль' });
    await restore.click();
    // Cut at any moment, it has not begun or goes on by itself.
    await phone.reload();
    const fromCopy = phone.getByRole('button', { name: 'Восстановить из копии' });
    await fromCopy.or(phone.getByRole('tab', { name: 'Настройки' })).waitFor();
    if (await fromCopy.isVisible()) {
      await fromCopy.click();
      await choose(phone, 'Выберите файл резервной копии.', file);
      await password.fill(PASSWORD);
      await phone.getByRole('button', { name: 'Проверить копию' }).click();
      await restore.click();
    }
    await openGroup(phone, 'Поход');
    await message(phone, 'Кто берёт палатку?').waitFor();
    await phone.reload();
    await openChat(phone, 'Boris');
    await message(phone, 'Завтра в семь у фонтана').waitFor();
    await phone.getByRole('button', { name: 'Открыть фото' }).locator('img').first().waitFor();
  },
  // What still waited in the backup has left since: the server says so.
  { expected: /409/ },
);
