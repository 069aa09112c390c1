// Packs the translations for the app:  npx tsx scripts/texts/build.ts
// Each language has a file, and `start.json` has what the first page shows, in all of them.
// Runs before every start, test and build, and writes only when a text has changed.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { compactCatalogue } from './compact-catalogue';
import {
  FIRST_TEXTS,
  LANGUAGES,
  readAliases,
  readTextFiles,
  type TextFile,
  translationsByLanguage,
} from './text-files';

const FOLDER = 'src/core/i18n/generated';
const packer = readFileSync(fileURLToPath(new URL('./compact-catalogue.ts', import.meta.url)), 'utf8');

const files = readTextFiles();
const all = translationsByLanguage(files);
for (const language of LANGUAGES) {
  // What a language lacks is shown in English.
  const translations = Object.fromEntries([...all.en, ...all[language]]);
  pack(language, [{ language, area: 'all', path: language, translations }], readAliases());
}
pack(
  'start',
  files.filter(({ area }) => area === FIRST_TEXTS),
);

function pack(name: string, files: readonly TextFile[], aliases: Record<string, string> = {}): void {
  const target = `${FOLDER}/${name}.json`;
  const digest = createHash('sha256')
    .update(JSON.stringify([files, aliases, packer]))
    .digest('hex');
  const known = existsSync(target) ? JSON.parse(readFileSync(target, 'utf8')).cataloguePin : undefined;
  if (known === digest) return;
  mkdirSync(FOLDER, { recursive: true });
  // Renamed into place, so that a test or bundler running meanwhile never reads half of it.
  const fresh = `${target}.${process.pid}`;
  writeFileSync(fresh, JSON.stringify({ cataloguePin: digest, ...compactCatalogue(files, aliases) }));
  renameSync(fresh, target);
}
