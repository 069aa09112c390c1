import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { button, press } from './buttons';
import { messageField } from './chat-steps';
import { openChat } from './home-steps';
import { drawPhotos, pick } from './picked-files';

const SHEETS = '/?gallery=sheets-and-menus&plain&language=en';

const focused = (page: Page) => page.evaluate(() => document.activeElement?.textContent);
const titles = (page: Page) => page.locator('[aria-modal=true] [role=heading]').allTextContents();

async function pressEnterOn(page: Page, name: string) {
  await button(page, name).focus();
  await page.keyboard.press('Enter');
}

browserTest('the focus goes into each window and back, and Escape closes the last one opened', async ({ open }) => {
  const page = await open('Anna', { path: SHEETS });
  const isInside = (title: string) =>
    page.waitForFunction(name => {
      const window = document.activeElement?.closest('[aria-modal=true]');
      return window?.querySelector('[role=heading]')?.textContent === name;
    }, title);
  await pressEnterOn(page, 'Tool 1');
  await isInside('Tool 1');
  await pressEnterOn(page, 'Tool 2');
  await isInside('Tool 2');
  await pressEnterOn(page, 'Tool 3');
  // It hasn't even faded in.
  await page.keyboard.press('Escape');
  await isInside('Tool 2');
  expect(await focused(page)).toBe('Tool 3');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await page.waitForFunction(() => document.activeElement?.textContent === 'Tool 1');
  expect(await titles(page)).toEqual([]);

  await pressEnterOn(page, 'Menu');
  const items = page.getByRole('menuitem');
  await items.first().waitFor();
  await page.keyboard.press('ArrowDown');
  expect(await focused(page)).toBe(await items.nth(1).textContent());
  await page.keyboard.press('Escape');
  await page.waitForFunction(() => document.activeElement?.textContent === 'Menu');

  // Whoever draws in a window with the mouse would lose the line to a page that takes the focus.
  await button(page, 'Tool 1').evaluate((opener: HTMLElement) => {
    (document.activeElement as HTMLElement).blur();
    opener.click();
  });
  await isInside('Tool 1');
  await page.keyboard.press('Escape');
  await expect.poll(() => titles(page)).toEqual([]);
  expect(await page.evaluate(() => document.body.hasAttribute('tabindex'))).toBe(false);
});

browserTest('who presses with the keyboard can press again as soon as the work is done', async ({ open }) => {
  const page = await open('Anna', { account: true, contacts: ['Boris'] });
  await openChat(page, 'Boris');
  await press(page, 'Профиль контакта');
  // The window takes it first.
  await page.locator('[aria-modal=true] :focus').waitFor();
  await button(page, 'Выключить звук контакта').focus();
  for (const next of ['Включить звук контакта', 'Выключить звук контакта']) {
    await page.keyboard.press('Enter');
    await page.waitForFunction(name => document.querySelector(':focus:enabled')?.ariaLabel === name, next);
  }
});

browserTest(
  'a double press opens or closes a sheet, and presses nothing that appears in its place',
  async ({ open }) => {
    const page = await open('Anna', { path: SHEETS });
    const opener = button(page, 'Sheet');
    await opener.dblclick();
    // Longer than a sheet takes to come or go.
    await page.waitForTimeout(400);
    await expect.poll(() => titles(page)).toHaveLength(1);
    const place = (await opener.boundingBox())!;
    await page.mouse.dblclick(place.x + 20, place.y + 10);
    await page.waitForTimeout(400);
    await expect.poll(() => titles(page)).toEqual([]);
    await opener.click();
    await page.waitForTimeout(400);
    await expect.poll(() => titles(page)).toHaveLength(1);
  },
);

browserTest('on a phone held sideways the last button of everything is on the screen', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true, width: 915, height: 412 });
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  // Nothing is larger for whoever opens the app so.
  const letters = (page: Page) => messageField(page).evaluate(field => getComputedStyle(field).fontSize);
  expect(await letters(boris)).toBe(await letters(anna));
  await pick(anna, await drawPhotos(anna, 1));
  await press(anna, 'Скрыть личное');
  await anna.setViewportSize({ width: 640, height: 280 });
  const isSeen = async (name: string) => {
    const place = async () => {
      const { y = -1, height = 0 } = (await button(anna, name).boundingBox()) ?? {};
      return [y, y + height];
    };
    await expect.poll(place, { message: name }).toSatisfy(([top, bottom]) => top >= 0 && bottom <= 280);
  };
  await isSeen('Использовать чистую копию');
  await press(anna, 'Отмена');
  await press(anna, 'Убрать файл');
  await anna.keyboard.press('Escape');
  await press(anna, 'Действия в разговоре');
  await isSeen('Галерея');
  await anna.keyboard.press('Escape');
  await press(anna, 'Записать круглое видео');
  await isSeen('Закрыть');
  await press(anna, 'Закрыть');
  await messageField(anna).fill('A long story\n'.repeat(9));
  await isSeen('Отправить');
});
