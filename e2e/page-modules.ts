import { join } from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { PROJECT } from '../scripts/run-program';

/** A page of the app's address without the app, which would keep things of its own. */
export const BARE_PAGE = { path: '/health' };

/**
 * Puts what `exports` names into the page as the global `name`, with the modules that a browser has. The app's own
 * workers are part of the built app: without `hasWorkers` the page does their work itself.
 */
export async function loadModules(page: Page, name: string, exports: string, hasWorkers = false): Promise<void> {
  await page.evaluate(await bundleModules(name, exports, hasWorkers));
}

/** The script that does so. A page that runs it by itself, as an init script, counts as not touched yet. */
export async function bundleModules(name: string, exports: string, hasWorkers = false): Promise<string> {
  const define: { [name: string]: string } = hasWorkers ? {} : { Worker: 'undefined' };
  const bundle = await build({
    stdin: { contents: exports, resolveDir: PROJECT },
    tsconfig: join(PROJECT, 'tsconfig.json'),
    resolveExtensions: ['.web.tsx', '.web.ts', '.tsx', '.ts', '.js'],
    alias: { 'react-native': 'react-native-web' },
    define,
    bundle: true,
    write: false,
    format: 'iife',
    globalName: name,
  });
  return `${bundle.outputFiles[0]!.text}; globalThis.${name} = ${name};`;
}
