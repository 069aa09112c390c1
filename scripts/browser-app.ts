import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { exportApp } from './expo-export';
import { PROJECT, requirePackageProgram } from './run-program';

const SOURCES = ['src', 'assets', 'index.ts', 'app.json', 'metro.config.js', 'tsconfig.json', 'package-lock.json'];
const NOT_IN_THE_APP = /\.(test|memory)\.tsx?$|\.md$/;

export const BROWSER_APP = join(PROJECT, 'build/web');
const DIGEST_FILE = 'sources.sha256';

/** Packs the translations. Everything that reads the sources wants them first. */
export async function packTexts(): Promise<void> {
  await requirePackageProgram('The translations could not be packed.', 'tsx/dist/cli.mjs', ['scripts/texts/build.ts']);
}

/** Builds the browser app into `BROWSER_APP`, unless the one there was made from the same sources. */
export async function buildBrowserApp(): Promise<void> {
  await packTexts();
  const digest = sourcesDigest();
  const known = join(BROWSER_APP, DIGEST_FILE);
  if (existsSync(known) && readFileSync(known, 'utf8') === digest) return;
  console.log('Building the browser app.');
  await exportApp('web', folder => writeFileSync(join(folder, DIGEST_FILE), digest));
}

function sourcesDigest(): string {
  const hash = createHash('sha256');
  const add = (path: string) => {
    const full = join(PROJECT, path);
    if (!existsSync(full) || NOT_IN_THE_APP.test(path)) return;
    if (statSync(full).isDirectory()) {
      for (const name of readdirSync(full).sort()) add(`${path}/${name}`);
    } else {
      const content = readFileSync(full);
      hash.update(`${path}\n${content.length}\n`).update(content);
    }
  };
  for (const path of SOURCES) add(path);
  const settings = Object.entries(process.env).filter(([name]) => name.startsWith('EXPO_PUBLIC_'));
  return hash.update(JSON.stringify(settings.sort())).digest('hex');
}
