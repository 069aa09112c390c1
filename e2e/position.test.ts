import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { BARE_PAGE, loadModules } from './page-modules';

declare const device: typeof import('@/platform/position') & { points: number[]; end: () => void };

browserTest('the position is told afresh, watched and refused', async ({ open }) => {
  const anna = await open('Anna', BARE_PAGE);
  const context = anna.context();
  const load = () => loadModules(anna, 'device', `export { devicePosition } from '@/platform/position';`);
  const read = () =>
    anna.evaluate(() =>
      device.devicePosition.read().then(
        ({ latitude, accuracy, updatedAt }) => [latitude, accuracy, Number.isInteger(updatedAt)],
        error => error.reason,
      ),
    );
  await load();
  const answer = anna.evaluate(() => {
    // A first fix that never comes.
    navigator.geolocation.getCurrentPosition = () => {};
    return device.devicePosition.ask();
  });
  await anna.waitForTimeout(100);
  await context.grantPermissions(['geolocation']);
  expect(await answer).toBe(true);
  await anna.evaluate(() => Reflect.deleteProperty(navigator.geolocation, 'getCurrentPosition'));
  await context.setGeolocation({ latitude: 55.75, longitude: 37.62, accuracy: 12 });
  expect(await read()).toEqual([55.75, 12, true]);
  await context.setGeolocation({ latitude: 59.94, longitude: 30.31, accuracy: 30 });
  expect(await read()).toEqual([59.94, 30, true]);

  await anna.evaluate(() => {
    const points: number[] = [];
    const pace = { periodMs: 15_000, distance: 10 };
    const end = device.devicePosition.watch(
      pace,
      ({ latitude }) => points.push(latitude),
      // Between two places that a test sets, the browser knows none: nobody is to hear of such a moment.
      () => points.push(0),
    );
    Object.assign(device, { points, end });
  });
  await anna.waitForFunction(() => device.points.length === 1);
  await context.setGeolocation({ latitude: 60, longitude: 30 });
  await anna.waitForFunction(() => device.points.includes(60));
  expect(await read()).toEqual([60, 0, true]);
  await anna.evaluate(() => device.end());
  await context.setGeolocation({ latitude: 61, longitude: 30 });
  expect(await read()).toEqual([61, 0, true]);
  expect(await anna.evaluate(() => device.points)).toEqual([59.94, 60]);

  await context.clearPermissions();
  // What isn't granted beside another permission is refused.
  await context.grantPermissions(['notifications']);
  expect(await anna.evaluate(() => device.devicePosition.permission())).toBe('denied');
  expect(await anna.evaluate(() => device.devicePosition.ask())).toBe(false);
  expect(await read()).toBe('refused');
});
