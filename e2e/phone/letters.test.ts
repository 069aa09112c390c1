import { join } from 'node:path';
import { expect } from 'vitest';
import { PROJECT } from '../../scripts/run-program';
import { openChat, openContacts } from './phone-steps';
import { phoneTest } from './phone-test';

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
  await anna.press('Вложения');
  const photograph = async () => {
    await anna.press('Фото');
    await anna.press('Снять', 'menuitem');
  };
  await photograph();
  await anna.sees('Разрешите доступ к камере в настройках устройства.');
  expect(await anna.do('find', { role: 'link', name: 'Открыть настройки приложения' })).toBe(true);
  // The phone ends the app to make room for its camera.
  await anna.do('allow', 'android.permission.CAMERA');
  await anna.do('willPick', join(PROJECT, 'assets/app-icon/icon.png'));
  await anna.do('runOutOfMemory');
  await photograph();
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

phoneTest('on a small phone, whoever writes a letter sees what they write', async stage => {
  const [anna] = await openContacts(stage, 'Anna', 'Boris');
  const begin = async (kind: RegExp) => {
    await anna.kill();
    await anna.start();
    await openChat(anna, 'Boris');
    for (const name of ['Действия в разговоре', 'Вместе', kind, 'Создать конверт']) await anna.press(name);
  };
  anna.size = { width: 360, height: 640 };
  await begin(/^Открой, когда понадобится/);
  const tools = await anna.until('what else a letter has', () => anna.do('place', { name: 'Вложения' }));
  const words = (await anna.do('place', { role: 'textbox', name: 'Твои слова' }))!;
  expect(words.y + words.height).toBeLessThan(tools.y);

  await begin(/^Откроем вместе/);
  const field = { role: 'textbox', name: 'Ваши слова' };
  for (const lines of [20, 40]) {
    await anna.type(field.name, 'Do you remember?\n'.repeat(lines));
    // Whatever moves the page has done so by then.
    await anna.do('untilIdle');
    const { y, height } = (await anna.do('place', field))!;
    expect(y + height).toBeLessThanOrEqual(await anna.do('keyboardTop'));
  }
});
