// npm test: the checks side by side, then those in a browser; the output of one is shown only when it fails.
// In a browser it goes the main ways alone, for a developer who waits. `npm test all` goes every way, for what is to land.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { buildBrowserApp, buildPhoneApp, packTexts } from './browser-app';
import { findChromium, provideChromium } from './chromium';
import { PlainFailure, runCommand } from './plain-failure';
import { PROJECT, runPackageProgram } from './run-program';

/** Something of each area, and each device: what breaks here breaks for most people. */
const MAIN_WAYS = [
  ...['entry', 'people', 'tutorial', 'shell', 'windows', 'settings', 'backup', 'device', 'workers', 'position'],
  ...['chat', 'chat-media', 'voice', 'long-chat', 'timeline-list', 'group-chat', 'two-clocks', 'notices', 'arrivals'],
  ...['together', 'letters-hub', 'phone/phone', 'phone/photos', 'phone/places'],
].map(name => `e2e/${name}.test.ts`);

type Count = { passed: number; failed: number };
type Result = Count & {
  output: string;
  /** Tests that passed only when they were tried again, and why. */
  retried?: string[];
  /** Tests that can't run in the Chromium that is here. */
  skipped?: number;
};

await runCommand(async () => {
  const [extent, ...rest] = process.argv.slice(2);
  if (rest.length || (extent && extent !== 'all')) throw new PlainFailure('It is `npm test` or `npm test all`.');
  const gone = MAIN_WAYS.find(way => !existsSync(join(PROJECT, way)));
  if (gone) throw new PlainFailure(`MAIN_WAYS names ${gone}, which is gone.`);
  await packTexts();
  // Told at once: whoever lacks it can install it while all else is checked.
  const chromiumIsSought = provideChromium().catch(({ message }: Error) => console.log(message));
  const appsAreBuilt = buildBrowserApp().then(buildPhoneApp);
  // The browser tests tell of it.
  appsAreBuilt.catch(() => {});
  const counts = await Promise.all([
    report('types', () => check('typescript/bin/tsc', ['--noEmit'])),
    report('lint, format, import cycles', () => check('@biomejs/biome/bin/biome', ['ci', '--colors=off'])),
    report('tests', () => vitest(['logic', 'interface'])),
  ]);
  // They have the machine to themselves: what people wait for is slow beside eight busy threads.
  counts.push(
    await report(extent ? 'all browser tests' : 'browser tests of the main ways', async () => {
      await chromiumIsSought;
      findChromium();
      await appsAreBuilt;
      return vitest(['browser'], extent ? [] : MAIN_WAYS);
    }),
  );
  const sum = (kind: keyof Count) => counts.reduce((total, count) => total + count[kind], 0);
  console.log(`${sum('passed')} passed, ${sum('failed')} failed`);
  process.exitCode = sum('failed') ? 1 : 0;
});

async function report(name: string, run: () => Promise<Result>): Promise<Count> {
  const start = performance.now();
  console.log(`… ${name}`);
  const result = await run().catch((error): Result => {
    if (error instanceof PlainFailure) return { passed: 0, failed: 1, output: error.message };
    throw error;
  });
  const seconds = ((performance.now() - start) / 1000).toFixed(1);
  if (result.failed) console.log(`\n${result.output.trim()}\n`);
  console.log(`${result.failed ? '✗' : '✓'} ${name}, ${seconds} s`);
  for (const test of result.retried ?? []) console.log(`  needed another try: ${test}`);
  if (result.skipped) console.log(`  left out, because they need a whole Chromium: ${result.skipped}`);
  return result;
}

async function check(program: string, args: string[]) {
  const { ok, output } = await runPackageProgram(program, args);
  return { passed: ok ? 1 : 0, failed: ok ? 0 : 1, output };
}

async function vitest(projects: string[], files: string[] = []) {
  const folder = mkdtempSync(join(tmpdir(), 'rivu-tests-'));
  try {
    const file = join(folder, 'results.json');
    const { ok, output } = await runPackageProgram(
      'vitest/vitest.mjs',
      [
        'run',
        '--reporter=dot',
        '--reporter=json',
        '--reporter=./scripts/long-silence.ts',
        `--outputFile.json=${file}`,
        // What hasn't changed since the last run isn't compiled again. Runs at the same time want a cache each.
        '--experimental.fsModuleCache',
        `--experimental.fsModuleCachePath=${join(moduleCache(), projects.join('-'))}`,
        ...projects.map(name => `--project=${name}`),
        ...files,
      ],
      { NO_COLOR: '1', FORCE_COLOR: undefined },
    );
    const { passed, failed, ...rest } = readResults(file);
    // A file that can't be loaded, or an error outside any test, fails the run without a failed test.
    return { passed, failed: ok ? failed : Math.max(failed, 1), ...rest, output };
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** A compiled module names the very files that it imports: others stand for the device once a `.memory` file comes or goes. */
function moduleCache(): string {
  const sources = readdirSync(join(PROJECT, 'src'), { recursive: true, encoding: 'utf8' });
  const variants = sources.filter(name => /\.(memory|web)\.tsx?$/.test(name)).sort();
  const digest = createHash('sha256').update(variants.join()).digest('hex');
  const caches = join(PROJECT, 'build/test-cache');
  mkdirSync(caches, { recursive: true });
  for (const name of readdirSync(caches)) {
    if (name !== digest) rmSync(join(caches, name), { recursive: true, force: true });
  }
  return join(caches, digest);
}

type TestFile = {
  name: string;
  assertionResults: { title: string; status: string; failureMessages: string[] }[];
};

function readResults(file: string): Omit<Result, 'output'> {
  try {
    const { numPassedTests, numFailedTests, testResults } = JSON.parse(readFileSync(file, 'utf8'));
    const retried = (testResults as TestFile[]).flatMap(({ name, assertionResults }) =>
      assertionResults
        .filter(({ status, failureMessages }) => status === 'passed' && failureMessages.length)
        .map(({ title, failureMessages }) => `${relative(PROJECT, name)}, ${title}: ${reasonOf(failureMessages[0]!)}`),
    );
    const skipped = (testResults as TestFile[])
      .flatMap(({ assertionResults }) => assertionResults)
      .filter(({ status }) => status === 'skipped').length;
    return { passed: numPassedTests, failed: numFailedTests, retried, skipped };
  } catch {
    return { passed: 0, failed: 1 };
  }
}

/** The first line; what took too long has none. */
function reasonOf(failure: string): string {
  return failure.split('\n')[0]!.replace('Error: STACK_TRACE_ERROR', 'It took too long.');
}
