import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type BuildOptions, build, type Plugin } from 'esbuild';
import type { Page } from 'playwright-core';
import { PROJECT } from '../scripts/run-program';

/** A page of the app's address without the app, which would keep things of its own. */
export const BARE_PAGE = { path: '/health' };

const WORKERS = '/test-worker/';

/** The built app has a file for each worker; a page under test gets them from `loadModules`. */
const workers: Plugin = {
  name: 'workers',
  setup({ onLoad }) {
    onLoad({ filter: /\/src\/.*\.ts$/ }, async ({ path }) => ({
      loader: 'ts',
      contents: (await readFile(path, 'utf8')).replace(
        /new URL\('(\.[^']+)', location\.href\)/g,
        (_, file: string) => `'${WORKERS}${encodeURIComponent(join(dirname(path), file))}'`,
      ),
    }));
  },
};

/** A test loads the same modules again after each reload, and into the page of each person. */
const bundles = new Map<string, Promise<string>>();

function bundle(options: BuildOptions): Promise<string> {
  const key = JSON.stringify(options);
  const known = bundles.get(key) ?? bundleAnew(options);
  bundles.set(key, known);
  return known;
}

async function bundleAnew(options: BuildOptions): Promise<string> {
  const { outputFiles } = await build({
    ...options,
    tsconfig: join(PROJECT, 'tsconfig.json'),
    resolveExtensions: ['.web.tsx', '.web.ts', '.web.js', '.tsx', '.ts', '.js'],
    alias: { 'react-native': 'react-native-web' },
    define: { 'process.env.NODE_ENV': '"production"', __DEV__: 'false', global: 'globalThis' },
    plugins: [workers],
    jsx: 'automatic',
    bundle: true,
    write: false,
    format: 'iife',
    logLevel: 'error',
  });
  return outputFiles![0]!.text;
}

/** Puts what `exports` names into the page as the global `name`, with the modules and workers that a browser has. */
export async function loadModules(page: Page, name: string, exports: string): Promise<void> {
  await page.route(`**${WORKERS}*`, async route => {
    const file = decodeURIComponent(route.request().url().split(WORKERS)[1]!);
    await route.fulfill({ contentType: 'text/javascript', body: await bundle({ entryPoints: [`${file}.ts`] }) });
  });
  await page.evaluate(await bundleModules(name, exports));
}

/** The script that does so, without workers. A page that runs it by itself, as an init script, counts as not touched yet. */
export async function bundleModules(name: string, exports: string): Promise<string> {
  const code = await bundle({ stdin: { contents: exports, resolveDir: PROJECT, loader: 'ts' }, globalName: name });
  return `${code}; globalThis.${name} = ${name};`;
}
