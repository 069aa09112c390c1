import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { button, press } from './buttons';
import { correspondents, openJointLetters } from './letter-steps';

const openLetter = (page: Page) => page.getByTestId(/^social-letter-/).click();
const opened = (page: Page) => page.getByTestId('together-opened');
const countdown = (page: Page) => page.getByTestId('together-countdown');

/** When a letter was open on the screen, by the clock that all pages of a browser share. */
const openingSeen = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<number>(resolve => {
        const look = () => {
          if (!document.querySelector('[data-testid=together-opened]')) return requestAnimationFrame(look);
          resolve(performance.timeOrigin + performance.now());
        };
        look();
      }),
  );

/** What lies readable in the folder for a while. */
const readable = (page: Page) =>
  page.evaluate(async () => {
    const found: string[] = [];
    const look = async (folder: FileSystemDirectoryHandle) => {
      for await (const [name, entry] of folder as unknown as AsyncIterable<[string, FileSystemDirectoryHandle]>) {
        if (name.startsWith('rivu-envelope-') || /\.(jpg|mp4|bin)$/.test(name)) found.push(name);
        if (entry.kind === 'directory') await look(entry);
      }
    };
    await look(await navigator.storage.getDirectory());
    return found;
  });

browserTest(
  'a letter for two opens in the same second on both screens, beside their call, unless one of them leaves',
  async stage => {
    const pages = await correspondents(stage, [{ title: 'A ring', text: 'Will you?', photos: 2, films: true }]);
    const [anna, boris] = pages;
    // His clock is a minute ahead.
    await boris.addInitScript(() => {
      const real = Date.now;
      Date.now = () => real() + 60_000;
    });
    await boris.reload();
    await openJointLetters(boris, 'peer');
    for (const page of pages) await openLetter(page);
    const meet = async () => {
      for (const page of pages) await press(page, 'Готов(а) открыть');
      for (const page of pages) await countdown(page).waitFor();
    };

    await meet();
    await countdown(boris).getByText('1', { exact: true }).waitFor();
    await press(boris, 'Позже');
    await anna.getByText('Ждём готовность близкого человека').waitFor();
    await openLetter(boris);
    await press(anna, 'Отменить готовность');

    await meet();
    await boris.reload();
    await openJointLetters(boris, 'peer');
    await openLetter(boris);
    await anna.getByText('Ждём готовность близкого человека').waitFor();
    await anna.waitForTimeout(1500);
    for (const page of pages) expect(await opened(page).count()).toBe(0);

    await press(anna, 'Аудиозвонок');
    await press(boris, 'Принять звонок');
    for (const page of pages) await button(page, 'Выключить микрофон').waitFor();
    const seen = pages.map(openingSeen);
    await meet();
    const [first, second] = await Promise.all(seen);
    expect(Math.abs(first! - second!)).toBeLessThan(1000);
    for (const page of pages) {
      await page.getByText('Will you?').waitFor();
      await button(page, 'Завершить разговор').waitFor();
    }

    await button(boris, 'Включить звук').first().click();
    await boris.getByText(/^Микрофон выключен на время/).waitFor();
    await button(boris, 'Включить микрофон').waitFor();
    // The film is over.
    await button(boris, 'Выключить микрофон').waitFor();

    expect(await readable(boris)).not.toEqual([]);
    await press(boris, 'К альбому');
    await expect.poll(() => readable(boris)).toEqual([]);
  },
);
