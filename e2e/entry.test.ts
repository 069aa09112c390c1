import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { emailOf, fillForm, type Newcomer, onPage, register, seesAccount } from './entry-steps';
import { loadModules } from './page-modules';
import { PASSWORD } from './people';

declare const device: Pick<typeof import('@/platform/files'), 'files'> &
  Pick<typeof import('@/platform/key-value-store'), 'keyValueStore'>;

const NO_ANSWER = 'Нет ответа сервера. Проверьте интернет и повторите.';

/** Does it while the server is gone, sees that this is said, and does it again. */
async function twice(person: Newcomer, act: () => Promise<void>, notice = NO_ANSWER): Promise<void> {
  const { page } = person;
  await page.route('**/api/**', route => route.abort());
  await act();
  await onPage(person).sees(notice);
  await page.unroute('**/api/**');
  await act();
}

/** Nobody has to wait for the server to close a profile. */
async function signOut(person: Newcomer): Promise<void> {
  const { press, sees } = onPage(person);
  await person.page.route('**/api/**', route => route.abort());
  await press('Выйти из профиля');
  await press('Выйти');
  await sees('Начнём общаться');
  await person.page.unroute('**/api/**');
}

// The browser itself reports requests that don't arrive and answers that refuse.
const options = { expected: /Failed to load resource/ };

browserTest(
  'somebody registers by a call, comes back after a new start and a sign-out, and deletes the account',
  async ({ open, server }) => {
    const first = await open('Vera');
    await register({ page: first, server, language: 'ru', login: 'vera' });
    const page = await first.context().newPage();
    await first.close();
    await page.goto('/');
    const person: Newcomer = { page, server, language: 'ru', login: 'vera' };
    const { press, field, sees } = onPage(person);
    await seesAccount(person);

    // "Back" takes a question back, and stays in the app.
    for (const question of ['Удалить аккаунт', 'Выйти из профиля']) {
      await press(question);
      await page.goBack();
    }
    await signOut(person);
    await press('Войти');
    expect(await field('Логин').inputValue()).toBe('vera');
    await field('Пароль').fill('three loud words');
    await press('Войти');
    await sees('Не подошёл логин или пароль.');
    await field('Пароль').fill(PASSWORD);
    await twice(person, () => press('Войти'));
    await seesAccount(person);
    await page.getByText('VERA', { exact: true }).waitFor();
    await loadModules(
      page,
      'device',
      "export * from '@/platform/files'; export { keyValueStore } from '@/platform/key-value-store';",
    );
    const drafts = await page.evaluate(async () => {
      const { keyValueStore, files } = device;
      const [account] = await keyValueStore.getKeys('roda.account.v1:');
      const folder = `${files.documents}rivu-support-drafts/${account!.split(':')[1]}/`;
      await files.write(`${folder}photo`, 'It was never sent.');
      return folder;
    });

    await press('Удалить аккаунт');
    await press('Продолжить удаление');
    await field('Пароль для удаления').fill('three loud words');
    await press('Удалить безвозвратно');
    await sees('Не подошёл логин или пароль.');
    await field('Пароль для удаления').fill(PASSWORD);
    await twice(person, () => press('Удалить безвозвратно'));
    await press('На страницу входа');
    expect(await page.evaluate(drafts => device.files.list(drafts), drafts)).toEqual([]);
    await press('Создать аккаунт');
    await field('Логин').fill('vera');
    await field('Логин').blur();
    await page.getByRole('button', { name: 'Логин свободен' }).waitFor();
  },
  options,
);

browserTest(
  'a call that the server misses for a while is confirmed all the same',
  async ({ open, server }) => {
    const page = await open('Vera');
    const person: Newcomer = { page, server, language: 'ru', login: 'vera' };
    const { press, field, sees } = onPage(person);
    await press('Создать аккаунт');
    await fillForm(person);
    await twice(person, () => press('Получить проверочный номер'));
    await sees('Ждём вашего звонка');
    expect(await field('Логин').isEditable()).toBe(false);
    // Nobody loses the form by a slip, and nobody is asked anything who calls.
    const questions: string[] = [];
    page.on('dialog', dialog => {
      questions.push(dialog.type());
      void dialog.dismiss();
    });
    await press('Позвонить для подтверждения');
    expect(questions).toEqual([]);
    await page.evaluate(() => location.reload());
    await expect.poll(() => questions).toEqual(['beforeunload']);
    await page.route('**/api/**', route => route.abort());
    await sees(NO_ANSWER);
    await page.unroute('**/api/**');
    await sees('Номер телефона подтвержден');
  },
  options,
);

for (const language of ['en', 'de'] as const) {
  browserTest(
    `${language}: the server may go at every step of a registration and of a forgotten password`,
    async ({ open, server }) => {
      const page = await open('Lena', { language });
      const person: Newcomer = { page, server, language, login: 'lena' };
      const { press, field, sees } = onPage(person);
      const typeCode = () => field('Код из письма').fill(server.codeFor(emailOf(person))!);

      await page.route('**/api/**', route => route.abort());
      await press('Создать аккаунт');
      await sees('Не удалось проверить условия регистрации. Вернитесь назад и повторите.');
      await field('Логин').fill('lena');
      await press('Назад');
      await page.unroute('**/api/**');
      await press('Создать аккаунт');
      expect(await field('Логин').inputValue()).toBe('lena');

      await fillForm(person);
      await twice(person, () => press('Получить код на e-mail'));
      await sees('Код отправлен на e-mail. Он действует 10 минут. Проверьте также папку «Спам».');
      await typeCode();
      await twice(person, () => press('Принять код'));
      await sees('E-mail подтверждён.');
      await press('Создать аккаунт');
      const key = (await page.getByText(/^RIVU-/).textContent())!;
      await page.getByRole('checkbox').click();
      // The account is made, and only the answer gets lost.
      await page.route('**/api/accounts/create', async route => {
        if (!route.request().postDataJSON().deviceClaim) return route.continue();
        await route.fetch();
        await route.abort();
      });
      await press('Завершить регистрацию');
      await sees(NO_ANSWER);
      await page.unroute('**/api/accounts/create');
      await twice(person, () => press('Завершить регистрацию'));
      await seesAccount(person);

      await signOut(person);
      await press('Войти');
      await press('Забыли пароль');
      await field('E-mail для восстановления').fill(emailOf(person));
      await twice(person, () => press('Получить код на e-mail'));
      await field('Код из письма').waitFor();
      await typeCode();
      await twice(person, () => press('Принять код'));
      await field('Ключ восстановления').fill(key);
      await field('Новый пароль').fill('three new words');
      await twice(person, () => press('Сохранить новый пароль'));
      await seesAccount(person);
    },
    options,
  );
}
