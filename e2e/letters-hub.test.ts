import type { Page } from 'playwright-core';
import { browserTest } from './browser-test';
import { openChat } from './home-steps';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

browserTest('people find what they can do together, and come back page by page', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  await anna.getByRole('tab', { name: 'Настройки' }).click();
  await anna.getByRole('switch', { name: 'Вместе на главной странице' }).click();
  await anna.getByRole('tab', { name: 'Чаты', exact: true }).click();
  await anna.getByTestId('home-together-shortcut').click();
  for (const tool of ['Сговорились', 'Челендж', 'Покажи где']) {
    await button(anna, tool).click();
    await button(anna, tool).waitFor({ state: 'detached' });
    await anna.keyboard.press('Escape');
    await button(anna, tool).waitFor();
  }
  await anna.keyboard.press('Escape');
  await button(anna, 'Покажи где').waitFor({ state: 'detached' });

  // Who comes from a chat has chosen with whom.
  await openChat(anna, 'Boris');
  await button(anna, 'Действия в разговоре').click();
  await button(anna, 'Вместе').click();
  await button(anna, 'Покажи где').click();
  await button(anna, 'Изменить · Boris').waitFor();
});
