import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { protectEntry, recognisePerson, unlockButton } from './entry-lock';
import { openChat, openSettings } from './home-steps';
import { showLettersAtHome } from './letter-steps';
import { setHidden } from './notice-drawer';
import { BARE_PAGE } from './page-modules';

const start = (page: Page) => page.getByRole('button', { name: 'Создать аккаунт' });

for (const [moment, hasBegun] of [
  ['from the first menu', false],
  ['from a form', true],
] as const) {
  browserTest(`the app runs in one tab, and another one can take it over ${moment}`, async ({ open }) => {
    const first = await open('Anna');
    await start(first).waitFor();
    expect(await first.title()).toBe('Rivu');
    const second = await first.context().newPage();
    await second.goto('/');
    await second.getByText('Rivu открыт в другой вкладке').waitFor();
    expect(await start(second).count()).toBe(0);
    if (hasBegun) await start(first).click();
    await first.evaluate('memory = 1');
    await second.getByRole('button', { name: 'Продолжить здесь' }).click();
    await start(second).waitFor();
    await first.getByText('Rivu открыт в другой вкладке').waitFor();
    // What the old page knew is out of date: it must not go on with that.
    await expect.poll(() => first.evaluate('typeof memory').catch(() => 'loading')).toBe('undefined');
    await second.close();
    await start(first).waitFor();
  });
}

browserTest(
  'somebody new whose connection breaks after the start menu is told, and goes on where they wanted to',
  async ({ open }) => {
    const page = await open('Anna');
    const rest = '**/whole-app-*.js';
    await page.route(rest, route => route.abort());
    await page.reload();
    await start(page).click();
    await page.getByRole('alert').getByText('Не удалось загрузить эту страницу.').waitFor();
    await page.goBack();
    await start(page).click();
    await page.getByRole('alert').getByText('Не удалось загрузить эту страницу.').waitFor();
    await page.unroute(rest);
    await page.getByRole('button', { name: 'Попробовать снова' }).click();
    await page.getByRole('textbox', { name: 'Повторите пароль' }).waitFor();
  },
  { expected: /Failed to load resource/ },
);

browserTest('on a first visit the start menu is there before the storage has answered', async ({ open }) => {
  const page = await open('Anna', BARE_PAGE);
  await page.addInitScript(() => {
    IDBFactory.prototype.open = () => new EventTarget() as IDBOpenDBRequest;
  });
  await page.goto('/');
  await start(page).waitFor();
});

browserTest('a browser that keeps no profiles says so', async ({ open }) => {
  const page = await open('Anna');
  await page.addInitScript(() => {
    StorageManager.prototype.getDirectory = () => Promise.reject(new DOMException('Denied', 'SecurityError'));
  });
  await page.reload();
  await page.getByRole('alert').getByText('Браузер не даёт хранить здесь профиль.').waitFor();
});

browserTest(
  'the browser’s “back” goes back inside the app, and leaves it from its first page only',
  async ({ open }) => {
    const page = await open('Anna');
    const login = page.getByRole('textbox', { name: 'Логин' });
    await start(page).click();
    await login.fill('anna');
    await page.getByRole('link').first().click();
    const document = page.locator('[aria-modal=true]');
    await document.waitFor();
    await page.goBack();
    await document.waitFor({ state: 'detached' });
    expect(await login.inputValue()).toBe('anna');
    await page.goBack();
    await page.getByText('Начнём общаться').waitFor();
    await start(page).click();
    expect(await login.inputValue()).toBe('anna');
    await page.getByRole('button', { name: 'Назад' }).click();
    await page.getByText('Начнём общаться').waitFor();
    await page.goBack();
    await page.waitForURL('about:blank');
    await page.goForward();
    await start(page).click();
    await login.waitFor();
    await page.reload();
    await start(page).waitFor();
    await page.goBack();
    await page.waitForURL('about:blank');
  },
);

browserTest(
  'in a window that began with the app, one “back” is enough before the one that closes it',
  async ({ open }) => {
    const first = await open('Anna', BARE_PAGE);
    const [page] = await Promise.all([first.waitForEvent('popup'), first.evaluate("void open('/')")]);
    await start(page).click();
    await page.getByRole('button', { name: 'Назад' }).click();
    await start(page).waitFor();
    await page.goBack();
    await expect.poll(() => page.evaluate('navigation.canGoBack')).toBe(false);
  },
);

browserTest('what opens as soon as “back” has closed something stays open', async ({ open }) => {
  const page = await open('Anna');
  const login = page.getByRole('textbox', { name: 'Логин' });
  await start(page).click();
  await login.waitFor();
  await page.evaluate(() => {
    const begin = () =>
      [...document.querySelectorAll('button')].find(button => /Создать аккаунт/.test(button.textContent));
    addEventListener('popstate', () => setTimeout(() => begin()!.click()), { once: true });
  });
  await page.goBack();
  await expect.poll(() => page.evaluate(() => history.state.rivuEntry)).toBe(2);
  await login.waitFor();
});

browserTest('“back” leads through the pages of a window, however quickly it is pressed', async ({ open }) => {
  const page = await open('Anna', { account: true, contacts: ['Boris'], fill: showLettersAtHome });
  const openMailbox = async () => {
    await page.getByTestId('home-together-shortcut').click();
    await page.getByRole('button', { name: 'Откроем вместе' }).click();
    await page.getByTestId('together-mailbox').waitFor();
  };
  const entry = () => page.evaluate('navigation.currentEntry.key');
  await openMailbox();
  const first = await entry();
  await page.goBack();
  await page.getByRole('button', { name: 'Откроем вместе' }).waitFor();
  // After another one, which nobody's touch has brought, Chromium's own button would leave the app.
  await expect.poll(entry).toBe(first);
  await page.goBack();
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  await openMailbox();
  const browser = await page.context().newCDPSession(page);
  const { currentIndex, entries } = await browser.send('Page.getNavigationHistory');
  const goTo = (index: number) => browser.send('Page.navigateToHistoryEntry', { entryId: entries[index]!.id });
  await Promise.all([goTo(currentIndex - 1), goTo(currentIndex - 2)]);
  await page.getByTestId('together-mailbox').waitFor({ state: 'detached' });
  const home = page.getByRole('tab', { name: 'Настройки' });
  await home
    .or(page.getByRole('button', { name: 'Откроем вместе' }))
    .first()
    .waitFor();
});

browserTest('an invitation whose link is put into the address of the open page is there', async ({ open }) => {
  const page = await open('Anna', { account: true, contacts: ['Boris'] });
  await openChat(page, 'Boris');
  await page.getByRole('button', { name: 'К списку собеседников' }).click();
  // A slow device takes longer to say that the address has changed.
  await page.evaluate(() =>
    addEventListener('popstate', () => {
      for (const start = performance.now(); performance.now() < start + 100; );
    }),
  );
  const link = `/#invite=${'1'.repeat(32)}.${'2'.repeat(64)}`;
  await page.goto(link);
  await page.getByRole('button', { name: 'Не сейчас' }).click();
  // An open chat gives way to it.
  await openChat(page, 'Boris');
  await page.goto(link);
  await page.getByRole('tab', { name: 'Настройки' }).waitFor();
  await page.getByRole('button', { name: 'Не сейчас' }).click();
});

browserTest('a page that has led into the whole app fetches it ahead the next time', async ({ open }) => {
  const page = await open('Anna', { account: true });
  const home = page.getByRole('tab', { name: 'Настройки' });
  await home.waitFor();
  await page.evaluate(() => localStorage.clear());
  // It looks like a first visit then, which is known before the app's scripts have come.
  const scripts = '**/index*.js';
  await page.route(scripts, async route => {
    await page.waitForFunction(() => 'firstVisit' in document.documentElement.dataset);
    await route.continue();
  });
  for (const _ of ['tells the next start', 'was told']) {
    await page.reload();
    await home.waitFor();
    await page.unroute(scripts);
  }
  const ahead = await page.locator('link[rel=preload]').evaluate(link => (link as HTMLLinkElement).href);
  const fetched = await page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name));
  expect(fetched.filter(name => name.includes('/whole-app-'))).toEqual([ahead]);
});

browserTest('a locked app shows nothing until the device has recognised its person', async ({ open, server }) => {
  const page = await open('Anna', { account: true, path: server.url.replace('127.0.0.1', 'localhost') });
  const account = page.getByRole('heading', { name: 'Ваш аккаунт: anna' });
  const recognise = await recognisePerson(page);
  await protectEntry(page);
  await openSettings(page);
  await account.waitFor();

  await setHidden(page, true);
  const unlock = unlockButton(page);
  await unlock.waitFor();
  expect(await account.count()).toBe(0);

  await page.reload();
  await unlock.waitFor();
  await recognise(false);
  await unlock.click();
  await expect.poll(() => unlock.isEnabled()).toBe(true);
  expect(await account.count()).toBe(0);
  await recognise(true);
  await unlock.click();
  await openSettings(page);
  await account.waitFor();
});

browserTest('the gallery shows its entries in a frame of the chosen width', async ({ open }) => {
  const builder = await open('builder', { path: '/?gallery=app-icon', width: 900 });
  await builder.frameLocator('iframe').getByText('App icon').waitFor();
  await builder.getByLabel('width').selectOption('320 px');
  expect(await builder.locator('iframe').evaluate(frame => frame.clientWidth)).toBe(320);
});
