import type { Locator, Page } from 'playwright-core';

/** Where the next message is written, in the chat that is open. */
export const messageField = (page: Page): Locator => page.getByRole('textbox', { name: 'Сообщение' });

export const message = (page: Page, text: string): Locator =>
  page.getByRole('group', { name: 'Действия с сообщением' }).filter({ hasText: text });

export async function write(page: Page, text: string): Promise<void> {
  await messageField(page).fill(text);
  await page.getByRole('button', { name: 'Отправить' }).click();
}
