import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { button } from './buttons';
import { fingerOf, middleOf } from './finger';
import { choose, drawPhotos, twoChats } from './picked-files';

const canvas = (page: Page) => page.getByTestId('photo-point-canvas').last();

/** Puts a finger on the photo, in parts of its sides. */
async function tap(page: Page, x: number, y: number): Promise<void> {
  const { x: left, y: top, width, height } = (await canvas(page).boundingBox())!;
  await page.touchscreen.tap(left + x * width, top + y * height);
}

async function comment(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Комментарий…' }).fill(text);
  await button(page, 'Отправить').click();
}

browserTest('somebody asks where, and others put a finger on it', async stage => {
  const [anna, boris] = await twoChats(stage);
  await button(anna, 'Действия в разговоре').click();
  await button(anna, 'Полезное вместе').click();
  await anna.getByRole('button', { name: 'Покажи где' }).click();
  await choose(anna, 'Галерея', await drawPhotos(anna, 1));
  // The photo is on screen, and waits for a finger.
  await anna.locator('[data-testid=photo-point-canvas][tabindex]').waitFor();
  await tap(anna, 0.3, 0.5);
  await anna.getByRole('textbox', { name: 'Комментарий…' }).fill('Which socket?');

  await button(anna, 'Ещё действия').click();
  await button(anna, 'Уточнить положение').click();
  await anna.getByTestId('photo-point-loupe').waitFor();
  const pin = anna.getByTestId('photo-point-marker').last();
  const finger = await fingerOf(anna);
  const { x, y } = await middleOf(canvas(anna));
  await finger.press({ x, y });
  // As when the keyboard leaves: the photo moves below the finger.
  const { width, height } = anna.viewportSize()!;
  await anna.setViewportSize({ width, height: height - 80 });
  await finger.move({ x: x + 60, y: y + 20 });
  // The point is where the finger is.
  const place = await middleOf(pin);
  expect(Math.hypot(place.x - x - 60, place.y - y - 20)).toBeLessThan(0.1);
  await finger.lift();
  await anna.setViewportSize({ width, height });
  await button(anna, 'Готово').click();
  await button(anna, 'Отправить').click();

  await boris.getByTestId('photo-point-card').click();
  await boris.getByTestId('photo-point-first-comment').getByText('Which socket?').waitFor();
  await button(boris, 'Написать комментарий…').click();
  await comment(boris, 'The blue one');
  await boris.getByTestId('photo-point-response').waitFor();
  await button(boris, 'Ещё действия').click();
  await button(boris, 'Добавить точку').last().click();
  // Right beside the first.
  const first = await middleOf(boris.getByTestId('photo-point-other-dot'));
  await boris.touchscreen.tap(first.x + 15, first.y);
  await comment(boris, 'Or this one');

  // She sees the questions first. What was answered stays new until that is shown.
  const card = anna.getByTestId('photo-point-card');
  await card.getByText('2 новых').waitFor();
  await card.click();
  await anna.getByTestId('photo-point-unread-count').waitFor();
  const glance = () => anna.waitForTimeout(1000);
  await glance();
  await button(anna, 'Назад').click();
  await card.getByText('1 новый').waitFor();
  await card.click();
  const unread = anna.getByTestId('photo-point-unread-count');
  await anna.setViewportSize({ width, height: 170 });
  await button(anna, 'Точка №1, поставили вы').click();
  await anna.getByText('The blue one').waitFor();
  await glance();
  expect(await unread.count()).toBe(1);
  await anna.setViewportSize({ width, height });
  await unread.waitFor({ state: 'detached' });

  const second = button(boris, 'Точка №2, поставили вы');
  await second.click();
  await button(boris, 'Удалить отметку').click();
  await button(boris, 'Удалить отметку').last().click();
  await second.waitFor({ state: 'detached' });
  await button(boris, 'Поддержать №1').click();
  await boris.getByRole('textbox', { name: 'Комментарий — необязательно' }).fill('Blue it is');
  await button(boris, '✓ Согласен').click();
  await button(boris, 'Снять согласие').waitFor();
  expect(await boris.getByTestId('photo-point-words').count()).toBe(0);
  await button(boris, 'Снять согласие').click();
  await button(boris, 'Написать комментарий…').click();
  await boris.getByRole('textbox', { name: 'Комментарий…' }).fill('Wait, let me look ag');

  // What she hasn't seen yet would be shown before the result.
  await anna.getByText('Blue it is').waitFor();
  await unread.waitFor({ state: 'detached' });
  await button(anna, '✓ Выбрать и завершить обсуждение').click();
  await button(anna, '✓ Завершить').click();
  await anna.getByText('Выбрана точка №1').waitFor();
  await boris.getByText('Автор выбрал точку №1').waitFor();
  expect(await boris.getByRole('textbox', { name: 'Комментарий…' }).count()).toBe(0);
});
