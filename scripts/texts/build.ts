// Packs the translations for the app:  npx tsx scripts/texts/build.ts
// Runs before every start, test and build, and writes only when a text has changed.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { compactCatalogue } from './compact-catalogue';
import { readAliases, readTextFiles } from './text-files';

const FOLDER = 'src/core/i18n/generated';
const TARGET = `${FOLDER}/catalogue.json`;

const files = readTextFiles();
const aliases = readAliases();
const digest = (value: unknown) => createHash('sha256').update(JSON.stringify(value)).digest('hex');
const cataloguePins = {
  ...Object.fromEntries(files.map(file => [`${file.language}/${file.area}`, digest(file.translations)])),
  aliases: digest(aliases),
  build: digest(readFileSync(fileURLToPath(new URL('./compact-catalogue.ts', import.meta.url)), 'utf8')),
};

const known = existsSync(TARGET) ? JSON.parse(readFileSync(TARGET, 'utf8')).cataloguePins : undefined;
if (JSON.stringify(known) !== JSON.stringify(cataloguePins)) {
  const packed = JSON.stringify({ cataloguePins, ...compactCatalogue(files, aliases) });
  mkdirSync(FOLDER, { recursive: true });
  // Renamed into place, so that a test or bundler running meanwhile never reads half of it.
  writeFileSync(`${TARGET}.${process.pid}`, packed);
  renameSync(`${TARGET}.${process.pid}`, TARGET);
}
