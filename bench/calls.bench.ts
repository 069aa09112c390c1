import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { waveFile } from '@/basics/wave-file';
import { BARE_PAGE, loadModules } from '../e2e/page-modules';
import { launchBrowser, openPhone } from '../e2e/phone';
import { startServer } from '../server/start';
import { judge } from './compare';

declare const calls: typeof import('./first-sound');

const ROUNDS = 21;
const RATE = 48_000;

// A microphone in which somebody whistles without a break: the first sound waits for nothing else.
const folder = mkdtempSync(join(tmpdir(), 'rivu-bench-'));
const whistle = join(folder, 'whistle.wav');
const samples = Int16Array.from({ length: RATE }, (_, index) => 16_000 * Math.sin((2 * Math.PI * 440 * index) / RATE));
writeFileSync(whistle, waveFile(samples, RATE));

const server = await startServer({ site: folder, development: true, log: () => {} });
const browser = await launchBrowser([`--use-file-for-fake-audio-capture=${whistle}`]);
const page = await openPhone(browser, server.url);
await page.context().grantPermissions(['microphone']);
await page.goto(BARE_PAGE.path);
await loadModules(page, 'calls', `export * from './bench/first-sound';`);

const timeOf = (way: 'browser' | 'app') => page.evaluate(way => calls.timeToFirstSound(calls.ways[way]), way);
const times: [browser: number, app: number][] = [];
for (let round = 0; round <= ROUNDS; round++) times.push([await timeOf('browser'), await timeOf('app')]);
// The first round only warms the browser up.
times.shift();
judge('from accepting a call to its first sound, against the bare browser', 1 / 1.5, times);
await browser.close();
await server.close();
rmSync(folder, { recursive: true });
