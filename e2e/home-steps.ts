import type { Page } from 'playwright-core';

/** From the home screen to the chat with a contact. */
export async function openChat(page: Page, name: string): Promise<void> {
  await page
    .getByRole('button', { name: `Открыть диалог: ${name}` })
    .last()
    .click();
}

/** From the home screen to the settings, where the account is. `title` is the tab's name in another language. */
export async function openSettings(page: Page, title = 'Настройки'): Promise<void> {
  await page.getByRole('tab', { name: title }).click();
}
