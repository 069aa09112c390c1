import { readFile } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { button } from './buttons';
import { openChat, openSettings } from './home-steps';
import { openPhones } from './received-media';

/** What leaves the device when the user sends what it has noted of calls. */
async function sentReport(page: Page): Promise<string> {
  const [download] = await Promise.all([page.waitForEvent('download'), button(page, 'Отправить диагностику').click()]);
  return readFile(await download.path(), 'utf8');
}

browserTest('a topic is read; notes on calls are sent without a word about people, and cleared', async stage => {
  const [anna, boris] = await openPhones(stage, 'Anna', 'Boris');
  await openChat(anna, 'Boris');
  await button(anna, 'Позвонить').click();
  await button(boris, 'Принять').click();
  await anna.getByText(/^0:0[2-9]$/).waitFor();
  await button(anna, 'Завершить разговор').click();
  await button(anna, 'Завершить разговор').waitFor({ state: 'detached' });
  await button(anna, 'Позвонить').click();
  await button(boris, 'Отклонить').click();
  await button(anna, 'Закрыть').click();
  await anna.goBack();

  await openSettings(anna, 'Помощь и поддержка');
  await button(anna, 'Аудио- и видеозвонки').click();
  const article = anna.getByText(/^Во время видеозвонка/);
  await article.waitFor();
  expect(await anna.getByTestId(/^help-action-step/).count()).toBe(3);
  await anna.goBack();
  await article.waitFor({ state: 'detached' });

  await button(anna, 'Управление в Rivu').click();
  await anna.getByTestId('guide-control-profile').click();
  const explained = anna.getByTestId('guide-explanation');
  const end = async () => explained.boundingBox().then(box => box!.y + box!.height);
  await expect.poll(end).toBeLessThan(anna.viewportSize()!.height);
  await anna.goBack();

  const report = await sentReport(anna);
  const { calls } = JSON.parse(report);
  const states = calls.map(({ events }: { events: { state: string }[] }) => events.map(({ state }) => state));
  expect(states).toEqual([expect.arrayContaining(['connected', 'closed']), expect.not.arrayContaining(['connected'])]);
  expect(report).not.toMatch(/Anna|Boris|[\da-f]{16}|\d\.\d+\.\d|localhost|http/i);
  await button(anna, 'Очистить диагностику').click();
  await expect.poll(async () => JSON.parse(await sentReport(anna)).calls).toEqual([]);
});

browserTest(
  'the link to the app for browsers tells how to get its icon, which has its name in that language',
  async ({ open }) => {
    for (const [name, language] of [
      ['Rivu', 'ru'],
      ['Vodudi', 'de'],
    ] as const) {
      const page = await open(name, { path: '/open.html?install=1', language });
      await button(page, 'iPhone / iPad').waitFor();
      const manifest = await page.evaluate(async () => {
        const { href } = document.querySelector<HTMLLinkElement>('link[rel=manifest]')!;
        return (await fetch(href)).json();
      });
      expect(manifest.name).toBe(name);
    }
  },
);
