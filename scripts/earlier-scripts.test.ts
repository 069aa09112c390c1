import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { keepEarlierScripts, SCRIPTS } from './earlier-scripts';

const DAY = 86_400_000;
const root = mkdtempSync(join(tmpdir(), 'rivu-builds-'));

afterEach(() => {
  vi.useRealTimers();
  rmSync(root, { recursive: true });
});

test('the scripts of a build stay for 30 days after another one has taken its place', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const scripts: string[][] = [];
  for (const [build, days] of [0, 100, 20, 9, 2].entries()) {
    vi.setSystemTime(Date.now() + days * DAY);
    const folder = join(root, String(build), SCRIPTS);
    mkdirSync(folder, { recursive: true });
    for (const name of ['same.js', `app-${build}.js`]) writeFileSync(join(folder, name), '');
    keepEarlierScripts(join(root, String(build - 1)), join(root, String(build)));
    scripts.push(readdirSync(folder).sort());
  }
  expect(scripts).toEqual([
    ['app-0.js', 'same.js'],
    ['app-0.js', 'app-1.js', 'same.js'],
    ['app-0.js', 'app-1.js', 'app-2.js', 'same.js'],
    ['app-0.js', 'app-1.js', 'app-2.js', 'app-3.js', 'same.js'],
    ['app-1.js', 'app-2.js', 'app-3.js', 'app-4.js', 'same.js'],
  ]);
});
