import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { button, press } from './buttons';
import { correspondents, openJointLetters } from './letter-steps';

const openLetter = (page: Page) => page.getByTestId(/^social-letter-/).click();
const opened = (page: Page) => page.getByTestId('together-opened');
const countdown = (page: Page) => page.getByTestId('together-countdown');
const WAITING = 'Ждём готовность близкого человека';

/** Resolves when the seconds are on the screen. The page itself looks: a busy machine would come too late. */
const seesCountdown = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<void>(resolve => {
        const watcher = new MutationObserver(() => {
          if (!document.querySelector('[data-testid=together-countdown]')) return;
          watcher.disconnect();
          resolve();
        });
        watcher.observe(document, { childList: true, subtree: true });
      }),
  );

/**
 * For when the page opens the letter, by the clock that all pages of a browser share. Each of its seconds tells that, and the
 * letter itself: a busy machine shows some of them late.
 */
const opensAt = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<number>(resolve => {
        let moment = Number.POSITIVE_INFINITY;
        const watcher = new MutationObserver(() => {
          const isOpen = document.querySelector('[data-testid=together-opened]') !== null;
          const seconds = document.querySelector('[data-testid=together-countdown]')?.textContent;
          const left = isOpen ? 0 : Number(seconds);
          if (left >= 0) moment = Math.min(moment, performance.timeOrigin + performance.now() + left * 1000);
          if (!isOpen) return;
          watcher.disconnect();
          resolve(moment);
        });
        watcher.observe(document, { childList: true, subtree: true, characterData: true });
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
    const agree = async () => {
      for (const page of pages) await press(page, 'Готов(а) открыть');
    };
    /** He `leaves` while the seconds are counted. */
    const agreeUntil = async (leaves: () => Promise<unknown>) => {
      await stage.stopTime(async () => {
        await agree();
        for (const page of pages) await countdown(page).waitFor();
        await leaves();
        await countdown(anna).waitFor({ state: 'detached' });
      });
      // Her own clock has gone on: only now does the server tell her anew that she is ready.
      await anna.getByText(WAITING).waitFor();
    };
    const staysClosed = async () => {
      // Longer than it counts.
      await anna.waitForTimeout(3500);
      for (const page of pages) expect(await opened(page).count()).toBe(0);
    };

    await agreeUntil(() => press(boris, 'Позже'));
    await staysClosed();
    await openLetter(boris);
    await press(anna, 'Отменить готовность');

    await agreeUntil(() => boris.reload());
    await openJointLetters(boris, 'peer');
    await openLetter(boris);
    await staysClosed();

    await press(anna, 'Аудиозвонок');
    await press(boris, 'Принять звонок');
    for (const page of pages) await button(page, 'Выключить микрофон').waitFor();
    const counts = pages.map(page => seesCountdown(page));
    const openings = pages.map(opensAt);
    await agree();
    await Promise.all(counts);
    const [first, second] = await Promise.all(openings);
    expect(Math.abs(first! - second!)).toBeLessThan(1000);
    for (const page of pages) {
      await page.getByText('Will you?').waitFor();
      await button(page, 'Завершить разговор').waitFor();
    }

    // For as long as the film takes. The page itself looks: a busy machine would come too late.
    const resting = boris.waitForFunction(
      () =>
        document.body.textContent.includes('Микрофон выключен на время') &&
        document.querySelector('[aria-label="Включить микрофон"]'),
    );
    await button(boris, 'Включить звук').first().click();
    await resting;
    // The film is over.
    await button(boris, 'Выключить микрофон').waitFor();

    expect(await readable(boris)).not.toEqual([]);
    await press(boris, 'К альбому');
    await expect.poll(() => readable(boris)).toEqual([]);
  },
);
