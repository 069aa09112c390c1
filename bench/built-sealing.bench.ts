import { bundleModules } from '../e2e/page-modules';
import { launchBrowser, openPhone } from '../e2e/phone';
import { BROWSER_APP, buildBrowserApp } from '../scripts/browser-app';
import { startServer } from '../server/start';
import { compare } from './compare';

// The bundler rewrites the app and the packages in it: how fast the sources are says little about the app.

/** Runs before the app and finds the module that seals: the bundler has given it a number. */
const FIND_SEALING = `
  let define;
  const note = (factory, id, ...rest) => {
    if (String(factory).includes('.encryptLocal=')) sealingModule = id;
    define(factory, id, ...rest);
  };
  Object.defineProperty(globalThis, '__d', { set: given => void (define = given), get: () => define && note });`;

await buildBrowserApp();
const server = await startServer({ site: BROWSER_APP, development: true, log: () => {} });
const browser = await launchBrowser();
const page = await openPhone(browser, server.url);
await page.addInitScript(FIND_SEALING);
await page.goto('/');
await page.waitForFunction(() => 'sealingModule' in globalThis);
await page.evaluate('sealing = __r(sealingModule)');
await page.evaluate(await bundleModules('seal', `export * from './bench/sealing-in-page'`));

const repeated = (way: string) => () => page.evaluate(`for (let turn = 0; turn < 5; turn++) seal.${way}()`);
await compare('sealing 1 MB in the built app, against the cipher library alone', {
  wanted: 1 / 1.3,
  baseline: repeated('withLibrary'),
  candidate: repeated('withApp'),
});
await browser.close();
await server.close();
