/*
 * Measures how much page work it takes to draw 100 framed surfaces with the component, against the
 * same nine pictures laid out by hand. The page comes from the source text in PAGE, which puts
 * `draw` and `clear` on the global object. A browser driven from here calls them in turn and reads
 * the page's task time around each drawing. The pairs of times go to `judge`, without the first.
 */
import { launchLightBrowser, openPhone } from '../e2e/phone';
import { startServer } from '../server/start';
import { judge } from './compare';
import { buildPage } from './own-page';

const ROUNDS = 21;

/** Many framed surfaces, and the pictures that they are made of laid out by hand. `sum` counts the work of the page. */
const PAGE = `
  import { createElement as element } from 'react';
  import { createRoot } from 'react-dom/client';
  import { flushSync } from 'react-dom';
  import { View } from 'react-native';
  import { ActivityNineSlice, nineSlices } from '@/features/together/frame/nine-slice';
  import picture from '../../assets/activity-reference/garden-grain.png';

  const art = { source: picture, width: 100, height: 60, left: 20, top: 20, right: 20, bottom: 20 };
  const box = { width: 300, height: 90 };
  const slices = nineSlices({ art, ...box, scale: 1 });
  const bare = slices.map(({ key, window, picture: { left, top, width, height } }) => {
    const background = \`url("\${picture}") \${left}px \${top}px / \${width}px \${height}px no-repeat\`;
    return element('div', { key, style: { ...window, position: 'absolute', background } });
  });
  const ways = { bare: () => bare, surface: () => element(ActivityNineSlice, { art, scale: 1 }) };

  const frame = () => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)));
  globalThis.draw = async way => {
    const root = createRoot(document.body.appendChild(document.createElement('div')));
    flushSync(() => root.render(Array.from({ length: 100 }, (_, key) => element(View, { key, style: box }, ways[way]()))));
    while (document.querySelectorAll('[style*=url]').length < 900) await frame();
    await frame();
    await frame();
    return () => root.unmount();
  };
  globalThis.clear = async end => { end(); document.body.replaceChildren(); await frame(); };`;

const server = await startServer({ site: buildPage('surfaces-page', PAGE), development: true, log: () => {} });
const browser = await launchLightBrowser();
try {
  const page = await openPhone(browser, server.url);
  await page.goto('/');
  const device = await page.context().newCDPSession(page);
  await device.send('Performance.enable');
  // The count is in seconds and grows as long as the page lives, so it is turned into milliseconds
  // and only the difference of two readings means something.
  const busy = async () => {
    const { metrics } = await device.send('Performance.getMetrics');
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value;
  };
  const timeOf = async (way: string) => {
    const start = await busy();
    // What `draw` resolves to is a function that unmounts the tree. It cannot leave the page as a
    // value, so a handle to it is kept and given back to `clear`.
    const end = await page.evaluateHandle(
      name => (globalThis as unknown as { draw(way: string): unknown }).draw(name),
      way,
    );
    // Read before `clear`, or the unmounting would count as drawing.
    const time = (await busy()) - start;
    await page.evaluate(stop => (globalThis as unknown as { clear(stop: unknown): unknown }).clear(stop), end);
    return time;
  };
  const rounds: [number, number][] = [];
  // Round 0 warms up both ways: 22 rounds are run, and `slice(1)` leaves 21.
  for (let round = 0; round <= ROUNDS; round++) rounds.push([await timeOf('bare'), await timeOf('surface')]);
  judge('a framed surface, against its nine pictures laid out bare', 1 / 1.2, rounds.slice(1));
} finally {
  await browser.close();
  await server.close();
}
