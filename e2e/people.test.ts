import type { Page } from 'playwright-core';
import { browserTest } from './browser-test';
import { press } from './buttons';
import { onPage } from './entry-steps';
import { openSettings } from './home-steps';
import { PASSWORD } from './people';

async function rename(page: Page, name: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Ваше имя' }).fill(name);
  await press(page, 'Сохранить имя');
  await page.getByText('Имя сохранено.').waitFor();
}

browserTest(
  'somebody with an account can sign in on another phone, and join what both have changed',
  async ({ open }) => {
    const [page, other] = await Promise.all([
      open('Anna', { account: true, contacts: ['Boris'] }),
      open('other phone'),
    ]);
    await openSettings(page);
    const account = await page.getByText('Ваш аккаунт: ').textContent();
    const { field } = onPage({ page: other, language: 'ru' });
    await press(other, 'Войти');
    await field('Логин').fill(account!.split(': ')[1]!);
    await field('Пароль').fill(PASSWORD);
    await press(other, 'Войти');
    await openSettings(other);
    await other.getByText(account!).waitFor();

    await rename(other, 'Anna of the tab');
    await other.getByText('Контакты сохранены в аккаунте').waitFor();
    await rename(page, 'Anna of the phone');
    await press(page, 'Войти ещё раз');
    await page.getByRole('textbox', { name: 'Пароль' }).fill(PASSWORD);
    await press(page, 'Войти');
    await page.getByRole('button', { name: 'Войти ещё раз' }).waitFor({ state: 'detached' });
  },
  { expected: /409/ },
);
