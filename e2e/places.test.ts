import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { noteSharedHere } from '@/model/messages/shared-here';
import { browserTest } from './browser-test';
import { message, messageField } from './chat-steps';
import { drawnRows, restOfRows, watchDrawnRows } from './drawn-rows';
import { fingerOf } from './finger';
import { openChat, openSettings } from './home-steps';
import { setHidden } from './notice-drawer';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true, disabled: false });

async function beginSharing(page: Page): Promise<void> {
  await button(page, 'Действия в разговоре').click();
  await button(page, 'Местоположение').click();
}

/** How the map that fills the screen is moved, and how much its pictures are enlarged. */
const mapOf = (page: Page) =>
  page
    .locator('[aria-modal] img')
    .first()
    .evaluate(picture => {
      let grid = picture as Element;
      while (getComputedStyle(grid).transform === 'none') grid = grid.parentElement!;
      const { a, e, f } = new DOMMatrix(getComputedStyle(grid).transform);
      return { size: a, x: Math.round(e), y: Math.round(f) };
    });

browserTest(
  'a place is sent once, and the own one followed for a while',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'], safari: 17 });
    const boris = await open('Boris', { account: true });
    const device = anna.context();
    const stand = (latitude: number) => device.setGeolocation({ latitude, longitude: 37.6173, accuracy: 12 });
    // What isn't granted beside another permission is refused.
    await device.grantPermissions(['notifications']);
    await openChat(anna, 'Boris');
    await openChat(boris, 'Anna');
    const words = anna.getByRole('textbox', { name: 'Сообщение к геопозиции' });
    await beginSharing(anna);
    await words.fill('У входа');
    await button(anna, 'Закрыть').last().click();
    await expect.poll(() => messageField(anna).inputValue()).toBe('У входа');
    await messageField(anna).fill('');
    await beginSharing(anna);
    await anna.getByText('Разрешите доступ к геопозиции в настройках устройства.').waitFor();
    expect(await button(anna, 'Отправить точку').count()).toBe(0);

    await device.grantPermissions(['notifications', 'geolocation']);
    await stand(55.7558);
    await device.setOffline(true);
    await anna.getByText(/^Нет связи с сервером/).waitFor();
    await button(anna, 'Обновить').click();
    const noMap = anna.getByText('Карта не загрузилась');
    await noMap.waitFor();
    await device.setOffline(false);
    await noMap.waitFor({ state: 'detached' });
    // From a table.
    await words.fill('У\tвхода');
    await button(anna, 'Отправить точку').click();
    await message(boris, 'У входа').getByText('Место на карте').waitFor();

    await beginSharing(anna);
    await button(anna, 'Делиться геоданными').click();
    await button(anna, 'Отправить геопозицию').click();
    const live = message(boris, 'Осталось 59:');
    await live.waitFor();
    // Safari says then that it must ask first.
    await anna.reload();
    await openChat(anna, 'Boris');
    const isPaused = anna.getByText('Обновление геопозиции приостановлено.');
    await isPaused.waitFor({ state: 'detached' });
    await setHidden(anna, true);
    await isPaused.waitFor();
    await setHidden(anna, false);
    await isPaused.waitFor({ state: 'detached' });

    await live.getByRole('button', { name: 'Открыть карту' }).click();
    const still = await mapOf(boris);
    const finger = await fingerOf(boris);
    await finger.swipe({ x: 200, y: 400 }, { x: 170, y: 380 });
    expect(await mapOf(boris)).toEqual({ size: 1, x: still.x - 30, y: still.y - 20 });
    const touch = await boris.context().newCDPSession(boris);
    for (const apart of [100, 100, 120, 140]) {
      const touchPoints = [200 - apart / 2, 200 + apart / 2].map((x, id) => ({ x, y: 400, id }));
      await touch.send('Input.dispatchTouchEvent', { type: apart > 100 ? 'touchMove' : 'touchStart', touchPoints });
    }
    await touch.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
    expect((await mapOf(boris)).size).toBeCloseTo(1.4, 1);
    await button(boris, 'Закрыть').click();

    await button(anna, 'Перестать делиться').click();
    await message(boris, 'Передача остановлена').waitFor();

    // Nor does anybody follow a phone on which she has signed out.
    await beginSharing(anna);
    await button(anna, 'Делиться геоданными').click();
    await button(anna, 'Отправить геопозицию').click();
    await live.waitFor();
    await anna.goBack();
    await openSettings(anna);
    await button(anna, 'Выйти из профиля').click();
    await button(anna, 'Выйти').click();
    await expect.poll(() => message(boris, 'Передача остановлена').count()).toBe(2);
  },
  { browser: 'whole', expected: /ERR_INTERNET_DISCONNECTED/ },
);

const HOUR = 3_600_000;

browserTest(
  'whose time is over is followed no longer',
  async ({ open, skip }) => {
    const now = Date.now();
    const location = {
      latitude: 55.75,
      longitude: 37.62,
      accuracy: 12,
      updatedAt: now - 60_000,
      startedAt: now - 60_000,
      expiresAt: now + HOUR,
      sequence: 0,
    };
    const shared = {
      id: 'a'.repeat(32),
      text: 'On my way',
      time: now - 60_000,
      status: 'delivered',
      location,
    } as const;
    const anna = await open('Anna', {
      account: true,
      contacts: ['Boris'],
      histories: { Boris: [{ ...shared, from: 'me' }] },
      fill: ({ at }, [boris]) => noteSharedHere(at.key, boris!.at.key, shared.id, location.expiresAt),
    });
    const device = anna.context();
    await device.setGeolocation({ latitude: 55.75, longitude: 37.62 });
    await device.grantPermissions(['geolocation']);
    const boris = await open('Boris', { account: true, histories: { Anna: [{ ...shared, from: 'peer' }] } });
    await watchDrawnRows(boris);
    await openChat(boris, 'Anna');
    await restOfRows(boris);
    const picture = () =>
      boris.getByRole('button', { name: 'Открыть карту' }).locator('img').first().getAttribute('src');
    const first = await picture();
    await device.setGeolocation({ latitude: 55.8, longitude: 37.62 });
    // Her chat isn't open.
    await expect.poll(picture).not.toBe(first);
    expect(await drawnRows(boris)).toHaveLength(1);
    const last = await picture();
    skip(HOUR);
    await boris.getByText('Время передачи истекло').waitFor();
    await device.setGeolocation({ latitude: 55.9, longitude: 37.62 });
    await openChat(anna, 'Boris');
    await anna.getByText('Время передачи истекло').waitFor();
    await anna.waitForTimeout(2000);
    expect([await picture(), await button(anna, 'Перестать делиться').count()]).toEqual([last, 0]);
  },
  // Nobody has told the server for an hour that they are there.
  { expected: /409/ },
);
