import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { button, press } from './buttons';
import { onPage } from './entry-steps';
import { openChat, openSettings } from './home-steps';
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

    await rename(other, 'Anna Maria');
    await other.getByText('Контакты сохранены в аккаунте').waitFor();
    await page.goto('/');
    await openChat(page, 'Boris');
    await press(page, 'Профиль контакта');
    await press(page, 'Добавить контакт в избранное');
    await button(page, 'Убрать контакт из избранного').waitFor();
    await page.goto('/');
    await openSettings(page);
    const ownName = page.getByRole('textbox', { name: 'Ваше имя' });
    await expect.poll(() => ownName.inputValue()).toBe('Anna Maria');
  },
  { expected: /409/ },
);
