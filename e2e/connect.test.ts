import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { RIVU_LOGICAL_ORIGINS } from '@/net/deployment';
import { registeredPerson } from '../server/testing/test-person';
import { browserTest } from './browser-test';
import { onPage, register } from './entry-steps';

const say = (page: Page) => onPage({ page, language: 'ru' });

/** Makes a code on the page where people invite others, and reads it there. */
async function makeCode(page: Page): Promise<string> {
  const { press, field } = say(page);
  await press('Добавить собеседника');
  await press('Пригласить пользователя');
  await field('Код приглашения').waitFor();
  return field('Код приглашения').inputValue();
}

async function typeCode(page: Page, code: string): Promise<void> {
  const { field } = say(page);
  await field('Код приглашения').fill(code);
  await field('Код приглашения').press('Enter');
}

/** Goes back to the list of contacts, on which somebody stands by now. */
async function hasContact(page: Page, name: string): Promise<void> {
  await say(page).press('RUVI — на главный экран');
  await page.getByRole('button', { name }).first().waitFor();
}

browserTest(
  'whoever types a code sees whose it is, and both are in touch',
  async ({ open }) => {
    const [anna, boris] = await Promise.all([
      open('Anna', { account: true }),
      open('Boris', { account: true, width: 1280 }),
    ]);
    const code = await makeCode(anna);
    await say(anna).press('Отменить код');
    await say(boris).press('Добавить собеседника');
    await say(boris).press('У меня есть код приглашения');
    await typeCode(boris, code);
    await say(boris).sees('Код не найден или устарел. Попросите новый.');

    const offline = boris.getByText('Проверь интернет, что-то не так');
    await boris.route('**/preview', route => route.abort());
    await say(boris).press('Проверить код');
    await offline.waitFor();
    await boris.unroute('**/preview');
    await offline.waitFor({ state: 'hidden' });

    await say(anna).press('Создать код приглашения');
    await say(anna).field('Код приглашения').waitFor();
    const next = await say(anna).field('Код приглашения').inputValue();
    await typeCode(boris, next.toLowerCase().replaceAll('-', ' '));
    await boris.getByRole('heading', { name: 'Anna' }).waitFor();
    await say(boris).press('Добавить');
    await say(boris).sees('Пользователь {0} успешно добавлен.', ['Anna']);
    // Below the page, not all across the window.
    expect((await boris.getByText(/успешно добавлен/).boundingBox())!.width).toBeLessThan(600);
    await say(anna).sees('Пользователь {0} успешно добавлен.', ['Boris']);

    await say(boris).press('У меня есть код приглашения');
    await typeCode(boris, next);
    await say(boris).sees('Код уже использован. Попросите новый.');
    await Promise.all([hasContact(anna, 'Boris'), hasContact(boris, 'Anna')]);

    const needless = await makeCode(anna);
    await say(boris).press('Добавить собеседника');
    await say(boris).press('У меня есть код приглашения');
    await typeCode(boris, needless);
    await say(boris).press('Открыть разговор');
    await boris.getByPlaceholder('Сообщение').waitFor();
  },
  { expected: /Failed to load resource/ },
);

browserTest('somebody whose app asks first is let in by whoever made the code', async ({ open, server }) => {
  const [anna, gleb] = await Promise.all([open('Anna', { account: true }), registeredPerson('Gleb', server)]);
  const code = await makeCode(anna);
  await gleb.post('/api/contact-codes/claim', { code, name: gleb.name });
  await say(anna).sees('Этот человек ввёл ваш код. Вы его ждали?');
  await say(anna).press('Да, добавить близкого');
  await anna.getByRole('textbox').waitFor();
  await anna.getByText('Gleb').first().waitFor();
});

browserTest('the installation link leads somebody new to the person who sent it', async ({ open, server }) => {
  const anna = await open('Anna', { account: true });
  const code = await makeCode(anna);
  await say(anna).press('Отправить ссылку и инструкцию');
  const message = (await anna.getByRole('alertdialog').textContent())!;
  await anna.getByRole('button', { name: 'OK' }).click();
  const link = new URL(/http\S+?#invite=[0-9a-f.]+/.exec(message)![0]);

  const vera = await open('Vera', { path: link.pathname + link.hash });
  await say(vera).sees('Значок на главном экране');
  await say(vera).press('Вход в web-приложение');
  await register({ page: vera, server, language: 'ru', login: 'vera' });
  expect(vera.url()).not.toContain('invite');
  await say(vera).press('Принять приглашение и запросить код');
  await say(vera).sees('Запрос отправлен. Дождитесь кода от {0}.', ['Anna']);
  await say(anna).sees('{0} принял(а) приглашение и ожидает код.', ['VERA']);

  await vera.reload();
  await say(vera).press('Добавить собеседника');
  await say(vera).sees('Ожидаем код от {0}.', ['Anna']);
  await say(vera).press('У меня есть код приглашения');
  await typeCode(vera, code);
  await say(vera).press('Добавить');
  await say(vera).sees('Пользователь {0} успешно добавлен.', ['Anna']);
  expect(await vera.getByText(say(vera).say('Вас пригласили в «RUVI»')).count()).toBe(0);
  await Promise.all([hasContact(anna, 'VERA'), hasContact(vera, 'Anna')]);
});

browserTest('a personal link leads to whoever sent it, once', async ({ open }) => {
  const [anna, boris] = await Promise.all([
    open('Anna', { account: true }),
    open('Boris', { account: true, contacts: ['Vera'], hints: true, width: 360, height: 740 }),
  ]);
  const address = await anna.evaluate(() => location.origin);
  // As phones call the server.
  const access = encodeURIComponent(JSON.stringify({ url: RIVU_LOGICAL_ORIGINS.at(-1) }));
  await anna.goto(`/open.html#access=${access}`);
  await say(anna).sees('Подключить этот телефон');
  await anna.reload();
  await say(anna).press('Подключить этот телефон');
  await say(anna).press('Показать ссылку');
  const link = await say(anna).field('Ссылка для близкого').inputValue();
  await say(anna).press('RUVI — на главный экран');

  await boris.goto(link.slice(address.length));
  await say(boris).sees('Вас приглашает {0}', ['Anna']);
  expect(boris.url()).not.toContain('#');
  // A hint for beginners would lie over that.
  await boris.waitForTimeout(1000);
  expect(await boris.getByTestId('tutorial-hint').count()).toBe(0);
  await boris.reload();
  await say(boris).press('Открыть приглашение');
  await say(boris).press('Присоединиться');
  await boris.getByPlaceholder('Сообщение').waitFor();
  await say(anna).sees('{0} принял(а) ваше приглашение. Нажмите «+», чтобы добавить в контакты.', ['Boris']);
  await say(anna).press('Добавить собеседника');
  await anna.getByRole('button', { name: say(anna).say('{0} присоединился', ['Boris']) }).click();
  await say(anna).press('Добавить и открыть разговор');
  await anna.getByPlaceholder('Сообщение').waitFor();
  await boris.reload();
  await hasContact(boris, 'Anna');
  expect(await boris.getByText(say(boris).say('Вас приглашает {0}', ['Anna'])).count()).toBe(0);
});

browserTest('a link to another server names it before the profile moves there', async ({ open }) => {
  const anna = await open('Anna', { account: true });
  const access = encodeURIComponent(JSON.stringify({ url: 'https://other.example' }));
  await anna.goto(`/open.html#access=${access}`);
  await anna.getByRole('alert').filter({ hasText: 'other.example' }).waitFor();
});
