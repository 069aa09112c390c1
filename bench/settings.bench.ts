/*
 * Measures in a browser how long a change of theme takes to be drawn, against drawing the page of
 * themes anew. The phone is filled and the settings are opened at full speed; the processor is
 * slowed down just before the rounds. Each round opens the themes, chooses one and goes back,
 * which gives one pair of times.
 */
import { fillPhone, People } from '../e2e/people';
import { launchLightBrowser, openPhone } from '../e2e/phone';
import { BROWSER_APP, buildBrowserApp } from '../scripts/browser-app';
import { startServer } from '../server/start';
import { judge } from './compare';

const ROUNDS = 21;
/** About a phone of the middle class. */
const SLOWDOWN = 4;

await buildBrowserApp();
const server = await startServer({ site: BROWSER_APP, development: true, asksConsent: true, log: () => {} });
const browser = await launchLightBrowser();
try {
  const page = await openPhone(browser, server.url);
  await fillPhone(page, new URL(server.url), await new People(server).phoneOf('Anna', ['Boris']));
  await page.goto('/');
  await page.getByRole('tab', { name: 'Настройки' }).click();

  /** Milliseconds from the press until what it changes is drawn: until `shown` matches something. */
  const timeOf = (role: string, name: string, shown: string) =>
    page.getByRole(role as 'button', { name, exact: true }).evaluate(async (element, selector) => {
      // The clock and the click are both inside the page, so the way between the test and the
      // browser isn't counted.
      const start = performance.now();
      (element as HTMLElement).click();
      while (!document.querySelector(selector)) await new Promise(resolve => setTimeout(resolve));
      // A timeout set within an animation frame runs after that frame, so the drawing is counted
      // too.
      await new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)));
      return performance.now() - start;
    }, shown);

  const device = await page.context().newCDPSession(page);
  await device.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
  const times: [drawn: number, changed: number][] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    const drawn = await timeOf('button', 'Темы', '[role=radio]');
    // The themes alternate, so every press changes something: round 0 takes the dark one, round 1
    // the other.
    const theme = round % 2 ? 'Серо-голубой' : 'Тёмная тема';
    times.push([drawn, await timeOf('radio', theme, `[role=radio][aria-label="${theme}"][aria-checked=true]`)]);
    await page.getByRole('button', { name: 'Назад к настройкам' }).click();
  }
  // The first round makes the styles of both.
  judge('another theme, against drawing the open page anew', 1 / 1.5, times.slice(2));
} finally {
  await browser.close();
  await server.close();
}
