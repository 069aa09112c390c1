import { browserTest } from './browser-test';
import { onPage } from './entry-steps';
import { openSettings } from './home-steps';
import { PASSWORD } from './people';

browserTest('somebody with an account is signed in, and can sign in on another phone', async ({ open }) => {
  const [page, other] = await Promise.all([open('Anna', { account: true, contacts: ['Boris'] }), open('other phone')]);
  await openSettings(page);
  const account = await page.getByText('Ваш аккаунт: ').textContent();
  const { press, field } = onPage({ page: other, language: 'ru' });
  await press('Войти');
  await field('Логин').fill(account!.split(': ')[1]!);
  await field('Пароль').fill(PASSWORD);
  await press('Войти');
  await openSettings(other);
  await other.getByText(account!).waitFor();
});
