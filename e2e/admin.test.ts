import { readFile } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { pictureHeaderOf } from '@/basics/picture-header';
import { browserTest } from './browser-test';
import { button } from './buttons';
import { openChat } from './home-steps';
import { drawPhotos, pick } from './picked-files';
import { openPhones } from './received-media';

const press = (page: Page, ...names: string[]) =>
  names.reduce((before, name) => before.then(() => button(page, name).click()), Promise.resolve());
const choose = (page: Page, name: string) => page.getByRole('radio', { name, exact: true }).click();
const saved = (page: Page) => page.getByText('Изменения сохранены.').waitFor();

/** From the home screen to a section of the administrators' panel. */
async function openPanel(page: Page, section: string): Promise<void> {
  await page.getByRole('tab', { name: 'Настройки' }).click();
  await press(page, 'Администрирование', section);
}

/** What the app has put into its cache for exports. */
const exported = (page: Page) =>
  page.evaluate(async () => {
    const cache = await (await navigator.storage.getDirectory()).getDirectoryHandle('cache', { create: true });
    const names: string[] = [];
    for await (const name of cache.keys()) if (name.startsWith('rivu-preview-')) names.push(name);
    return names;
  });

browserTest(
  'two administrators set what holds for all, and lose their panel with their rights',
  async ({ open, appoint }) => {
    await appoint('Anna');
    await appoint('Vera');
    const [anna, vera] = (await Promise.all(
      ['Anna', 'Vera'].map(name => open(name, { account: true, contacts: ['Boris'] })),
    )) as [Page, Page];
    await Promise.all([anna, vera].map(page => openPanel(page, 'Качество фото и видео')));
    await choose(anna, 'Стандартное · до 1600 px');
    await choose(vera, '720p');
    await vera.keyboard.press('Escape');
    await press(vera, 'Отмена');
    await press(anna, 'Сохранить изменения');
    await saved(anna);
    await press(vera, 'Сохранить изменения');
    await press(vera, 'Загрузить актуальные настройки', 'Продолжить');
    await vera.getByRole('radio', { name: 'Стандартное · до 1600 px', checked: true }).waitFor();
    await choose(vera, '720p');
    await press(vera, 'Сохранить изменения');
    await saved(vera);

    const boris = await open('Boris', { account: true });
    await openChat(boris, 'Anna');
    await pick(boris, await drawPhotos(boris, 1));
    await press(boris, 'Отправить (1)');
    await press(anna, 'Назад', 'Вернуться в приложение');
    await anna.getByRole('tab', { name: /^Чаты/ }).click();
    await openChat(anna, 'Boris');
    await button(anna, 'Открыть фото').click({ button: 'right' });
    const download = anna.waitForEvent('download');
    await press(anna, 'Сохранить');
    const photo = pictureHeaderOf(await readFile(await (await download).path()));
    expect([photo?.width, photo?.height]).toEqual([1600, 1200]);

    await anna.goBack();
    await openPanel(anna, 'Пользователи');
    await anna.getByLabel('Поиск по логину').fill('vera');
    await expect.poll(() => anna.getByRole('switch', { name: /^Выделенный клиент/ }).count()).toBe(1);
    await press(anna, 'Убрать права', 'Подтвердить');
    await vera.getByText('Доступ запрещён.').waitFor();
    expect(await vera.getByRole('radio').count()).toBe(0);
  },
  { expected: /status of 4(03|09)/ },
);

browserTest(
  'what two administrators have set holds from somebody’s next call and invitation on',
  async stage => {
    const [boris, anna] = await openPhones(stage, 'Boris', 'Anna');
    await Promise.all(['Anna', 'Vera'].map(stage.appoint));
    const vera = await stage.open('Vera', { account: true });
    const takeOver = (page: Page) => press(page, 'Загрузить актуальные настройки', 'Продолжить');

    await Promise.all([anna, vera].map(page => openPanel(page, 'Приглашения в нативное приложение')));
    const link = (page: Page) => page.getByLabel('Ссылка на Rivu · русский интерфейс');
    await link(anna).fill('https://rivu.example/first');
    await press(anna, 'Сохранить изменения');
    await saved(anna);
    await link(vera).fill('https://rivu.example/second');
    await press(vera, 'Сохранить изменения');
    await takeOver(vera);
    await expect.poll(() => link(vera).inputValue()).toBe('https://rivu.example/first');

    await Promise.all([anna, vera].map(page => press(page, 'Назад', 'Маршрут звонков')));
    for (const page of [vera, anna]) await choose(page, 'Только TURN');
    await press(vera, 'Сохранить изменения');
    await saved(vera);
    await press(anna, 'Сохранить изменения');
    await takeOver(anna);
    await anna.getByRole('radio', { name: 'Только TURN', checked: true }).waitFor();

    await press(boris, 'Добавить собеседника', 'Пригласить пользователя', 'Ссылка');
    await boris.getByText('https://rivu.example/first').waitFor();
    await press(boris, 'OK');
    await press(boris, 'RUVI — на главный экран');
    await openChat(boris, 'Anna');
    await press(boris, 'Позвонить');
    // It comes up over the panel.
    await press(anna, 'Принять');
    for (const page of [anna, boris]) await page.getByText('TURN · через сервер').waitFor();
    await press(anna, 'Завершить разговор');
  },
  { expected: /status of 409/ },
);

/** Loads a page anew, and from then on tells whether the module of the panel has run in it. */
async function watchPanel(page: Page): Promise<() => Promise<boolean>> {
  await page.addInitScript(() => {
    type Module = (...given: unknown[]) => void;
    let define: ((module: Module, ...rest: unknown[]) => void) | undefined;
    const note = (module: Module, ...rest: unknown[]) => {
      const run: Module = (...given) => {
        Object.assign(globalThis, { panelHasRun: true });
        module(...given);
      };
      define!(String(module).includes('native-admin-') ? run : module, ...rest);
    };
    const keep = (given: typeof define) => {
      define = given;
    };
    Object.defineProperty(globalThis, '__d', { set: keep, get: () => define && note });
  });
  await page.reload();
  return () => page.evaluate(() => 'panelHasRun' in globalThis);
}

browserTest('an administrator looks up a consent and saves it, and no copy stays on the device', async stage => {
  const login = await stage.appoint('Anna');
  const anna = await stage.open('Anna', { account: true });
  const hasPanelRun = await watchPanel(anna);
  await anna.getByRole('tab', { name: 'Настройки' }).click();
  await button(anna, 'Администрирование').waitFor();
  expect(await hasPanelRun()).toBe(false);
  await press(anna, 'Администрирование', 'Согласия пользователей');
  expect(await hasPanelRun()).toBe(true);
  await anna.getByLabel('Логин или открытый ключ').fill('nobody');
  await press(anna, 'Найти согласия');
  await anna.getByText('Сохранённые согласия не найдены.').waitFor();
  await anna.getByLabel('Логин или открытый ключ').fill(login);
  await press(anna, 'Найти согласия', 'Точный текст принятой редакции');
  await anna.getByText(/^SHA-256: \w{64}$/).waitFor();
  const download = anna.waitForEvent('download');
  await press(anna, 'Скачать подтверждения (JSON)');
  const { items } = JSON.parse(await readFile(await (await download).path(), 'utf8'));
  expect(items).toHaveLength(1);
  await expect.poll(() => exported(anna)).toEqual([]);
});

browserTest(
  'the server abroad shows its administrators nothing but what they did themselves',
  async ({ open, appoint }) => {
    await appoint('Anna');
    const anna = await open('Anna', { account: true, width: 360, language: 'de' });
    await anna.getByRole('tab', { name: 'Einstellungen' }).click();
    await press(anna, 'Administration', 'Sicherheitsprotokoll der Administration');
    await anna
      .getByText(/Rechte/)
      .first()
      .waitFor();
    expect(await anna.getByText('CPU').count()).toBe(0);
    const download = anna.waitForEvent('download');
    await press(anna, 'Kurzes Protokoll herunterladen (JSON)');
    expect((await download).suggestedFilename()).toBe('rivu-eea-journal.json');
    await expect.poll(() => exported(anna)).toEqual([]);
  },
  { region: 'eea' },
);
