import type { Page } from 'playwright-core';

/** Makes a group of contacts, who join it, and opens its chat for all. */
export async function openNewGroup(
  title: string,
  maker: Page,
  others: { readonly [name: string]: Page },
): Promise<void> {
  // The maker is told of each invitation as long as it waits, and of its outcome.
  const seen = maker.getByRole('button', { name: 'Понятно' });
  await maker.addLocatorHandler(seen, () => seen.click(), { noWaitAfter: true });
  await maker.getByRole('tab', { name: 'Общие чаты' }).click();
  await maker.getByRole('button', { name: 'Создать общий чат' }).click();
  await maker.getByRole('textbox', { name: 'Название чата' }).fill(title);
  for (const name of Object.keys(others)) await maker.getByRole('checkbox', { name }).click();
  await maker.getByRole('button', { name: 'Создать чат' }).click();
  const pages = Object.values(others);
  for (const page of pages) {
    await page.getByRole('button', { name: 'Принять' }).click();
    await page.getByRole('tab', { name: 'Общие чаты' }).click();
  }
  const size = `Участников: ${pages.length + 1}`;
  for (const page of pages) {
    const row = page.getByRole('button', { name: `Открыть общий чат: ${title}` });
    await row.getByText(size).waitFor();
    await row.click();
  }
  // Whoever makes a group is in its chat at once.
  await maker.getByText(size).waitFor();
}
