// Takes a picture of a page of the app:  npx tsx e2e/look.ts <path> <file.png> [--width 412] [--height 915] [--language ru]
// The path is served from the current sources by a server of its own; a whole address is looked at where it runs.
import { parseArgs } from 'node:util';
import { BROWSER_APP, buildBrowserApp } from '../scripts/browser-app';
import { PlainFailure, runCommand } from '../scripts/plain-failure';
import { startServer } from '../server/start';
import { launchBrowser, openPhone } from './phone';

await runCommand(async () => {
  const { positionals, values } = parseArgs({
    allowPositionals: true,
    options: { width: { type: 'string' }, height: { type: 'string' }, language: { type: 'string' } },
  });
  const [path, file] = positionals;
  if (!path || !file) {
    throw new PlainFailure('npx tsx e2e/look.ts <path> <file.png> [--width 412] [--height 915] [--language ru]');
  }
  const runsAlready = /^https?:/.test(path);
  if (!runsAlready) await buildBrowserApp();
  const server = runsAlready
    ? undefined
    : await startServer({ site: BROWSER_APP, development: true, asksConsent: true });
  const browser = await launchBrowser();
  try {
    const page = await openPhone(browser, server?.url ?? path, {
      width: values.width ? Number(values.width) : undefined,
      height: values.height ? Number(values.height) : undefined,
      language: values.language,
    });
    page.on('pageerror', error => console.error(error));
    page.on('console', message => message.type() === 'error' && console.error(message.text()));
    await page.goto(path, { waitUntil: 'networkidle' });
    await page.screenshot({ path: file });
  } finally {
    await browser.close();
    await server?.close();
  }
});
