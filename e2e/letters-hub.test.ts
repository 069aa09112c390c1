import type { Page } from 'playwright-core';
import { keyValueStore } from '@/platform/key-value-store';
import { browserTest } from './browser-test';
import { button } from './buttons';
import { openChat } from './home-steps';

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
  await button(anna, 'Изменить · Boris').click();
  await button(anna, 'Отмена').waitFor();
  await anna.keyboard.press('Escape');
  await button(anna, 'Изменить · Boris').waitFor();
});

const letterOf = (page: Page) => page.getByTestId(/^social-letter-/);
const actionsOf = (page: Page) => page.getByRole('button', { name: 'Действия с конвертом' });

/** From the home screen to the letters that two people open together. */
async function openMailbox(page: Page): Promise<void> {
  await page.getByTestId('home-together-shortcut').click();
  await button(page, 'Откроем вместе').click();
}

browserTest(
  'a letter for two is taken back until it is opened, and then everybody has their own copy',
  async ({ open }) => {
    const home = () => keyValueStore.setItem('roda.social-home.v1', 'true');
    const anna = await open('Anna', { account: true, contacts: ['Boris'], fill: home });
    await openMailbox(anna);
    await anna.getByTestId('together-create').click();
    await anna.getByTestId('together-title').fill('Our first evening');
    await anna.getByTestId('together-words').fill('Do you remember the pier?');
    const send = async () => {
      await anna.getByTestId('together-preview-button').click();
      await anna.getByTestId('together-send').click();
      await letterOf(anna).waitFor();
    };
    /** It lies among the drafts then. */
    const takeBack = async () => {
      await actionsOf(anna).click();
      await anna.getByRole('menuitem', { name: 'Отозвать конверт' }).click();
      await button(anna, 'Отозвать конверт').click();
      await letterOf(anna).waitFor({ state: 'detached' });
      await anna.getByTestId(/^together-draft-/).click();
    };

    // Before it has arrived: Boris never hears of it.
    await send();
    await takeBack();
    const boris = await open('Boris', { account: true, fill: home });
    await openMailbox(boris);
    await boris.getByText('Здесь пока нет конвертов').waitFor();

    // And after, while he waits at it.
    await send();
    await letterOf(boris).click();
    await boris.getByTestId('together-ready').waitFor();
    await takeBack();
    await boris.getByText('Этот конверт удалён.').waitFor();
    await button(boris, 'Назад').click();

    await send();
    for (const page of [anna, boris]) await letterOf(page).click();
    for (const page of [anna, boris]) await page.getByTestId('together-ready').click();
    for (const page of [anna, boris]) await page.getByTestId('together-opened').waitFor();
    await actionsOf(anna).click();
    await anna.getByText('Отозвать невозможно, конверт просмотрен').waitFor();
    await anna.keyboard.press('Escape');
    await button(boris, 'Удалить').click();
    await button(boris, 'Подтвердить удаление').click();
    await boris.getByText('Здесь будут ваши общие моменты').waitFor();
    await anna.keyboard.press('Escape');
    await letterOf(anna).waitFor();
  },
);
