import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { message } from './chat-steps';
import { openChat } from './home-steps';

/** A page of the maker: it shows what it is told, and does what `script` says. */
const mapPage = (script: string) => `<!doctype html><p>Their map</p><output></output><script>
  const say = message => parent.postMessage(JSON.stringify({ v: 1, provider: '2gis', ...message }), '*');
  addEventListener('message', ({ data }) => document.querySelector('output').append(data + ';'));
  ${script}
</script>`;

/** What the server says of both makers' maps, and the page of one. */
async function offerMaps(page: Page, answer: object, script: string): Promise<void> {
  const yandex = { v: 1, provider: 'yandex', available: false };
  await page.route('**/api/maps/2gis', route => route.fulfill({ json: answer }));
  await page.route('**/api/maps/yandex', route => route.fulfill({ json: yandex }));
  await page.route('**/api/maps/2gis/frame', route =>
    route.fulfill({ contentType: 'text/html', body: mapPage(script) }),
  );
}

const offer = () => ({
  v: 1,
  provider: '2gis',
  available: true,
  framePath: '/api/maps/2gis/frame',
  traffic: true,
  satellite: false,
  expiresAt: Date.now() + 600_000,
});

browserTest(
  "a moving place is shown on a maker's map, and on the app's own when that fails",
  async ({ open, server }) => {
    const now = Date.now();
    const location = {
      latitude: 55.75,
      longitude: 37.62,
      accuracy: 10,
      updatedAt: now,
      startedAt: now,
      expiresAt: now + 3_600_000,
      sequence: 0,
    };
    const shared = {
      id: 'a'.repeat(32),
      from: 'peer',
      text: 'On my way',
      time: now,
      status: 'delivered',
      location,
    } as const;
    const place = { ...shared, id: 'b'.repeat(32), text: 'geo:55.7,37.6;u=5\nThere', location: undefined } as const;
    const anna = await open('Anna', { account: true, contacts: ['Boris'], histories: { Boris: [shared, place] } });
    await openChat(anna, 'Boris');
    const frame = anna.frameLocator('iframe');
    const look = async (answer: object, script: string) => {
      await anna.unrouteAll();
      await offerMaps(anna, answer, script);
      await message(anna, 'On my way').getByRole('button', { name: 'Открыть карту' }).click();
      await anna.getByRole('heading', { name: 'Местоположение' }).waitFor();
    };
    const close = () => anna.getByRole('button', { name: 'Закрыть' }).click();
    const zoomIn = anna.getByRole('button', { name: 'Приблизить карту' });

    await look(offer(), `say({ type: 'ready' }); say({ type: 'map-ready' });`);
    await zoomIn.waitFor({ state: 'detached' });
    const point = '"point":{"latitude":55.75,"longitude":37.62,"accuracy":10}';
    await frame.getByText(`${point},"traffic":false,"recenter":true}`).waitFor();
    await anna.getByRole('button', { name: 'Пробки' }).click();
    await frame.getByText(`${point},"traffic":true}`).waitFor();
    await close();

    const failures: [object, string][] = [
      [{ ...offer(), available: false }, ''],
      [{ ...offer(), expiresAt: now }, ''],
      [{ ...offer(), framePath: '/elsewhere' }, ''],
      [offer(), `say({ type: 'map-ready' }); say({ type: 'error' });`],
      [offer(), `say({ type: 'map-ready' }); onload = () => setTimeout(() => (location = '/health'), 200);`],
    ];
    for (const [answer, script] of failures) {
      await look(answer, script);
      await anna.locator('iframe').waitFor({ state: 'detached' });
      expect(await zoomIn.count()).toBe(1);
      await close();
    }

    const { port } = server;
    const frameOrigin = `http://localhost:${port}`;
    await anna.route('**/api/maps/yandex', route =>
      route.fulfill({
        json: {
          v: 1,
          provider: 'yandex',
          available: true,
          scope: 'static-place',
          appOrigin: `http://127.0.0.1:${port}`,
          frameOrigin,
          frameUrl: `${frameOrigin}/api/maps/yandex/frame`,
          pageUrl: `${frameOrigin}/api/maps/yandex/place`,
          modes: ['scheme', 'satellite', 'hybrid'],
          traffic: true,
        },
      }),
    );
    await message(anna, 'There').getByRole('button', { name: 'Открыть карту' }).click();
    for (const name of ['Спутник', 'Пробки']) await anna.getByRole('button', { name }).click();
    const opened = anna.context().waitForEvent('page');
    await anna.getByRole('button', { name: 'Открыть в Яндекс Картах' }).click();
    const { pathname, hash } = new URL((await opened).url());
    expect([pathname, JSON.parse(decodeURIComponent(hash.slice(1)))]).toEqual([
      '/api/maps/yandex/place',
      {
        v: 1,
        type: 'static-place',
        point: { latitude: 55.7, longitude: 37.6, accuracy: 5 },
        mode: 'satellite',
        traffic: true,
      },
    ]);
  },
  { expected: /ERR_|refused|Content Security/i },
);
