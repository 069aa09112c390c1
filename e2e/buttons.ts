import type { Locator, Page } from 'playwright-core';

/** The button that is called just this. */
export const button = (page: Page, name: string): Locator => page.getByRole('button', { name, exact: true });

export const press = (page: Page, name: string): Promise<void> => button(page, name).click();
