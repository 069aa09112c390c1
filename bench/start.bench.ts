import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { launchBrowser, openPhone } from '../e2e/phone';
import { BROWSER_APP, buildBrowserApp } from '../scripts/browser-app';
import { PROJECT } from '../scripts/run-program';
import { startServer } from '../server/start';
import { judge } from './compare';

const ROUNDS = 21;
/** About a phone of the middle class. */
const SLOWDOWN = 4;
const EMPTY_PROJECT = join(PROJECT, 'build/empty-page');
const EMPTY_PAGE = join(EMPTY_PROJECT, 'dist');

/** A page with one text, built with the app's own settings. */
function buildEmptyPage(): void {
  const files = {
    'package.json': '{ "name": "empty-page", "type": "module", "main": "index.js" }',
    'app.json': '{ "expo": { "name": "Empty", "slug": "empty", "platforms": ["web"], "web": { "bundler": "metro" } } }',
    'metro.config.js': `
      import { getDefaultConfig } from 'expo/metro-config.js';
      import app from '../../metro.config.js';
      const config = getDefaultConfig(import.meta.dirname);
      config.watchFolders = [${JSON.stringify(join(PROJECT, 'node_modules'))}];
      config.transformer.getTransformOptions = app.transformer.getTransformOptions;
      export default config;`,
    'index.js': `
      import { registerRootComponent } from 'expo';
      import { createElement } from 'react';
      import { Text, View } from 'react-native';
      registerRootComponent(() => createElement(View, null, createElement(Text, null, 'Empty')));`,
  };
  mkdirSync(EMPTY_PROJECT, { recursive: true });
  for (const [name, content] of Object.entries(files)) writeFileSync(join(EMPTY_PROJECT, name), content);
  const expo = join(PROJECT, 'node_modules/expo/bin/cli');
  execFileSync(process.execPath, [expo, 'export', '--platform', 'web', '--output-dir', EMPTY_PAGE], {
    cwd: EMPTY_PROJECT,
    env: { ...process.env, CI: '1', EXPO_OFFLINE: '1', EXPO_NO_TELEMETRY: '1' },
    stdio: 'pipe',
  });
}

await buildBrowserApp();
buildEmptyPage();
const browser = await launchBrowser();
const servers = await Promise.all(
  [EMPTY_PAGE, BROWSER_APP].map(site => startServer({ site, development: true, log: () => {} })),
);

/** Milliseconds from the opening by somebody new until `text` has been drawn. */
async function timeUntil(text: string, address: string): Promise<number> {
  const page = await openPhone(browser, address);
  await page.addInitScript(`(function look() {
    const isThere = document.body?.textContent.includes(${JSON.stringify(text)});
    requestAnimationFrame(isThere ? () => setTimeout(() => console.log('drawn', performance.now())) : look);
  })()`);
  const device = await page.context().newCDPSession(page);
  await device.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
  // The page reports by itself: to ask it would take its time from the start, and not the same of both pages.
  const report = page.waitForEvent('console', message => message.text().startsWith('drawn'));
  await page.goto('/');
  const time = Number((await report).text().split(' ')[1]);
  await page.context().close();
  return time;
}

// They take turns, as in `compare`, which can't be used here: most of what it would measure is the browser's new window.
const times: [empty: number, app: number][] = [];
for (let round = 0; round <= ROUNDS; round++) {
  times.push([await timeUntil('Empty', servers[0]!.url), await timeUntil('Создать аккаунт', servers[1]!.url)]);
}
// The first round only warms the browser up.
times.shift();
judge('the first page of somebody new, against an empty one', 1 / 1.6, times);
await browser.close();
await Promise.all(servers.map(server => server.close()));
