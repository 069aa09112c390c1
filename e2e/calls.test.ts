import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { button, press } from './buttons';
import { fingerOf, middleOf } from './finger';
import { openChat, openSettings } from './home-steps';
import { setHidden } from './notice-drawer';
import { hears, openPhones, sees, voiceLimit } from './received-media';

const shows = (page: Page, text: string) => page.getByText(text, { exact: true }).first().waitFor();

async function call(caller: Page, name: string, callee: Page, isVideo = false): Promise<void> {
  await openChat(caller, name);
  await press(caller, isVideo ? 'Видеозвонок' : 'Позвонить');
  await press(callee, isVideo ? 'Принять видеозвонок' : 'Принять');
  for (const page of [caller, callee]) await button(page, 'Завершить разговор').waitFor();
}

/** By two taps. */
async function callFromHome(page: Page, name: string): Promise<void> {
  const phone = button(page, `Позвонить: ${name}`);
  // Waits until it can be pressed.
  await phone.click({ trial: true });
  await (await fingerOf(page)).tapTwice(await middleOf(phone));
}

const openCalls = (page: Page) => page.getByRole('tab', { name: /^Звонки/ }).click();

browserTest('two people talk, and write to each other meanwhile', async stage => {
  const [anna, boris] = await openPhones(stage, 'Anna', 'Boris');
  await call(anna, 'Boris', boris);
  await press(anna, 'Выключить микрофон');
  await shows(boris, 'Собеседник выключил микрофон.');
  await press(anna, 'Включить микрофон');
  await hears(boris).toBe(true);
  await press(anna, 'Включить громкую связь');
  await button(anna, 'Выключить громкую связь').waitFor();

  await press(anna, 'Открыть переписку');
  await anna.getByPlaceholder('Сообщение').fill('Can you hear me?');
  await press(anna, 'Отправить');
  await shows(anna, 'Can you hear me?');
  await press(anna, 'Вернуться к звонку');
  await press(anna, 'Открыть переписку');
  await press(anna, 'Профиль контакта');
  await press(anna, 'Позвонить контакту');
  await press(anna, 'Выключить громкую связь');
  await press(anna, 'Завершить разговор');
  for (const page of [anna, boris]) await button(page, 'Завершить разговор').waitFor({ state: 'detached' });
});

browserTest('whoever is declined can call again, and give that up', async stage => {
  const [anna, boris] = await openPhones(stage, 'Anna', 'Boris');
  await callFromHome(anna, 'Boris');
  await button(boris, 'Отклонить').waitFor();
  // Somebody who was typing: it answers nothing.
  await boris.keyboard.press('Enter');
  await press(boris, 'Отклонить');
  await shows(anna, 'Звонок отклонён');
  await press(anna, 'Позвонить ещё раз');
  await button(boris, 'Принять').waitFor();
  await press(anna, 'Отменить вызов');
  await shows(boris, 'Собеседник отменил звонок');
  await press(boris, 'Закрыть');
  for (const page of [anna, boris]) await openCalls(page);
});

browserTest('a call that nobody heard is counted once', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  await anna.context().grantPermissions(['microphone']);
  await callFromHome(anna, 'Boris');
  await shows(anna, 'Вызываем…');
  await press(anna, 'Отменить вызов');
  const boris = await open('Boris', { account: true });
  await boris.getByRole('tab', { name: 'Звонки. Пропущенных звонков: 1' }).waitFor();
  await openCalls(boris);
  // A screen reader says so as well.
  await boris.getByRole('button', { name: /^Открыть диалог: Anna\. Пропущенный звонок\. \d/ }).waitFor();
  expect(await boris.getByRole('button', { name: 'Позвонить из журнала: Anna' }).count()).toBe(1);
});

browserTest('a page that is loaded anew rings on, and hangs up when it was talking', async stage => {
  const [anna, boris] = await openPhones(stage, 'Anna', 'Boris');
  await openChat(anna, 'Boris');
  await press(anna, 'Позвонить');
  await button(boris, 'Принять').waitFor();
  await boris.reload();
  await press(boris, 'Принять');
  await hears(anna).toBe(true);
  await anna.reload();
  // Far sooner than a lost connection is given up.
  await button(boris, 'Завершить разговор').waitFor({ state: 'detached', timeout: 30_000 });
  await openCalls(anna);
  await shows(anna, 'Звонок завершён');
});

browserTest('whoever calls somebody who talks hears that they do', async stage => {
  const [boris, anna, clara] = await openPhones(stage, 'Boris', 'Anna', 'Clara');
  await call(anna, 'Boris', boris);
  await callFromHome(clara, 'Boris');
  await shows(clara, 'Абонент разговаривает');
  await hears(boris).toBe(true);
  await hears(anna).toBe(true);
});

browserTest('two people see each other as long as they want to, and look', async stage => {
  const [anna, boris] = await openPhones(stage, 'Anna', 'Boris');
  await call(anna, 'Boris', boris, true);
  await sees(boris).toBe(true);
  await press(anna, 'Переключить камеру');
  await sees(boris).toBe(true);
  await press(anna, 'Выключить камеру');
  await shows(boris, 'Собеседник выключил камеру');
  await press(anna, 'Включить камеру');
  await sees(boris).toBe(true);

  await setHidden(anna, true);
  await shows(boris, 'Собеседник выключил камеру');
  await hears(boris).toBe(true);
  await setHidden(anna, false);
  await button(anna, 'Включить камеру').waitFor();
  await press(anna, 'Свернуть видеозвонок');
  await press(anna, 'Вернуться к видеозвонку');
  await press(anna, 'Завершить разговор');
  await button(boris, 'Завершить разговор').waitFor({ state: 'detached' });
});

browserTest(
  'whoever allows no camera takes a video call without it, and both read why',
  async stage => {
    const [anna, boris] = await openPhones(stage, 'Anna', 'Boris');
    await boris.context().clearPermissions();
    await boris.context().grantPermissions(['microphone']);
    await call(anna, 'Boris', boris, true);
    await shows(anna, 'Камера собеседника приостановлена');
    await shows(boris, 'Разрешите доступ к камере в настройках устройства.');
    await sees(boris).toBe(true);
    await hears(anna).toBe(true);
  },
  // The light one lets every page use a camera.
  { browser: 'whole' },
);

browserTest('whom the server lets choose chooses how good calls are, and finds out what is possible', async stage => {
  const [anna, boris] = await openPhones(stage, 'Anna', 'Boris');
  await stage.dedicate('Anna');
  await anna.reload();
  await openSettings(anna, 'Качество связи');
  await press(anna, 'Проверить скорость связи');
  await press(anna, 'Начать проверку');
  await anna.getByText(/^С сервера: \d+\.\d\d Мбит/).waitFor();
  await press(anna, 'Закрыть');
  await anna.getByRole('tab', { name: /^Чаты/ }).click();

  await call(anna, 'Boris', boris);
  expect(await button(boris, 'Качество связи').count()).toBe(0);
  await press(anna, 'Качество связи');
  await anna.getByRole('radio', { name: 'Хороший, 32–48 кбит/с' }).click();
  await press(anna, 'Закрыть качество связи');
  await shows(anna, 'Качество связи · Хороший');
  await voiceLimit(anna).toBe(40_000);
});
