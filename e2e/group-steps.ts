import type { Page } from 'playwright-core';

/** Makes a group of contacts, who join it: all are in its chat then. */
export async function openNewGroup(
  title: string,
  maker: Page,
  others: { readonly [name: string]: Page },
): Promise<void> {
  closeNotices(maker).catch(() => {});
  await maker.getByRole('tab', { name: 'Общие чаты' }).click();
  await maker.getByRole('button', { name: 'Создать общий чат' }).click();
  await maker.getByRole('textbox', { name: 'Название чата' }).fill(title);
  for (const name of Object.keys(others)) await maker.getByRole('checkbox', { name }).click();
  await maker.getByRole('button', { name: 'Создать чат' }).click();
  const pages = Object.values(others);
  for (const page of pages) await page.getByRole('button', { name: 'Принять' }).click();
  // Whoever makes or joins a group is in its chat at once.
  for (const page of [maker, ...pages]) await page.getByText(`Участников: ${pages.length + 1}`).waitFor();
}

/**
 * Whoever makes a group is told of each invitation as long as it waits, and of its outcome, which may come late. Behind such
 * a notice nothing counts as read. Ends with the page.
 */
async function closeNotices(page: Page): Promise<never> {
  for (;;) await page.getByRole('button', { name: 'Понятно' }).click({ timeout: 0 });
}

/** From the home screen into the chat of a group. */
export async function openGroup(page: Page, title: string): Promise<void> {
  await page.getByRole('tab', { name: 'Общие чаты' }).click();
  await page.getByRole('button', { name: `Открыть общий чат: ${title}` }).click();
}
