import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { loadModules } from '../e2e/page-modules';
import { findChromium } from '../scripts/chromium';
import { judge, median } from './compare';

// In a real browser, on its disk. The rival of a text that joins a chat is the same text written as a row of its own: no
// storage can do less. A very long chat has another one, for its manifest names every page: at 100,000 messages it is a row
// of 105,000 characters by itself.

declare const app: typeof import('./history-in-page');

const milliseconds = (value: number) => `${value.toFixed(value < 10 ? 1 : 0)} ms`;

const LENGTHS = [100, 10_000, 100_000];

const profile = mkdtempSync(join(tmpdir(), 'history-bench-'));
const browser = await chromium.launchPersistentContext(profile, { executablePath: findChromium() });
try {
  await browser.route('**/*', route => route.fulfill({ contentType: 'text/html', body: '<!doctype html>' }));
  const page = await browser.newPage();
  const start = async () => {
    await page.goto('http://localhost/');
    await loadModules(page, 'app', `export * from './bench/history-in-page';`);
  };
  await start();
  const table: Record<string, Record<string, string | number>> = {};
  const written: number[] = [];
  for (const length of LENGTHS) {
    const chat = await page.evaluate(count => app.storeChat(count), length);
    const warmUp = await page.evaluate(() => app.storeChat(100));
    await start();
    await page.evaluate(small => app.addMessages(small), warmUp);
    const times = await page.evaluate(stored => app.addMessages(stored), chat);
    written.push(times.written);
    table[`after ${length}`] = {
      'bare row': milliseconds(median(times.row)),
      'and one like the manifest': milliseconds(median(times.rows)),
      'one text': milliseconds(median(times.text)),
      'one file': milliseconds(median(times.file)),
      'to open it after a start': milliseconds(times.open),
      'first text then': milliseconds(times.first),
      'characters written beside the manifest': times.written,
    };
    const [rival, against] = length < 100_000 ? [times.row, 'a bare row'] : [times.rows, 'a row and its manifest'];
    judge(
      `one text after ${length}, against ${against}`,
      length < 100_000 ? 1 / 4 : 1 / 3,
      rival.map((row, round) => [row, times.text[round]!]),
    );
    judge(
      `one file after ${length}, against one text`,
      1 / 3,
      times.text.map((text, round) => [text, times.file[round]!]),
    );
  }
  console.table(table);
  const [short, , long] = written;
  if (long! > 1.2 * short!)
    throw new Error(`One text writes ${long} characters to a long chat, ${short} to a short one.`);
} finally {
  await browser.close();
  rmSync(profile, { recursive: true, force: true });
}
