import type { Page } from 'playwright-core';
import { type Language, t } from '@/core/i18n/language';
import { emailWord } from '@/screens/account/look/email-word';
import type { RunningServer } from '../server/start';
import { openSettings } from './home-steps';
import { PASSWORD } from './people';

export type Newcomer = { page: Page; server: RunningServer; language: Language; login: string };

/** Finds things on a page by their Russian texts, whatever language it is in. */
export function onPage({ page, language }: Pick<Newcomer, 'page' | 'language'>) {
  const say = (text: string, values?: (string | number)[]) => t(text, values, language);
  return {
    say,
    press: (text: string) => page.getByRole('button', { name: say(text), exact: true }).click(),
    field: (text: string) => page.getByRole('textbox', { name: say(text), exact: true }),
    sees: (text: string, values?: (string | number)[]) => page.getByText(say(text, values)).first().waitFor(),
  };
}

/** Goes from the home screen to the account's card. */
export async function seesAccount({ page, language, login }: Newcomer): Promise<void> {
  const { say } = onPage({ page, language });
  await openSettings(page, say('Профиль и аккаунт'), say('Настройки'));
  await page.getByRole('heading', { name: `${say('Ваш аккаунт:')} ${login}` }).waitFor();
}

export const emailOf = ({ login }: Pick<Newcomer, 'login'>) => `${login}@example.org`;

/** Fills in the registration form, up to the proof of the phone or address. */
export async function fillForm(person: Newcomer): Promise<void> {
  const { page, language, login } = person;
  const { field, say } = onPage(person);
  await field('Ваше имя').fill(login.toUpperCase());
  await field('Логин').fill(login);
  await page.getByRole('textbox', { name: emailWord[language], exact: true }).fill(emailOf(person));
  await field('Пароль').fill(PASSWORD);
  await field('Повторите пароль').fill(PASSWORD);
  await page.getByRole('checkbox').first().waitFor();
  for (const consent of await page.getByRole('checkbox').all()) await consent.click();
  if (language === 'ru') await field('Номер телефона').pressSequentially('79990000000');
  // Asked for when a field is left.
  for (const free of ['Логин свободен', 'E-mail свободен'])
    await page.getByRole('button', { name: say(free) }).waitFor();
}

/** From the first page to the signed-in account, without any trouble on the way. Gives the recovery key. */
export async function register(person: Newcomer): Promise<string> {
  const { page, server, language } = person;
  const { press, field, sees } = onPage(person);
  await press('Создать аккаунт');
  await fillForm(person);
  if (language === 'ru') {
    await press('Получить проверочный номер');
    await sees('Номер телефона подтвержден');
  } else {
    await press('Получить код на e-mail');
    await field('Код из письма').waitFor();
    await field('Код из письма').fill(server.codeFor(emailOf(person))!);
    await field('Код из письма').press('Enter');
    await sees('E-mail подтверждён.');
  }
  await press('Создать аккаунт');
  const key = (await page.getByText(/^RIVU-/).textContent())!;
  await page.getByRole('checkbox').click();
  await press('Завершить регистрацию');
  await seesAccount(person);
  return key;
}
