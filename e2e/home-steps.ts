import type { Page } from 'playwright-core';

/** From the home screen to the chat with a contact. */
export async function openChat(page: Page, name: string): Promise<void> {
  await page
    .getByRole('button', { name: `Открыть диалог: ${name}` })
    .last()
    .click();
}

/** From the home screen to a page of the settings: that of the account, unless `title` names another. */
export async function openSettings(page: Page, title = 'Профиль и аккаунт', tab = 'Настройки'): Promise<void> {
  await page.getByRole('tab', { name: tab }).click();
  await page.getByRole('button', { name: title }).click();
}
