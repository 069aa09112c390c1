// Lists the Russian texts of the code that lack a translation:  npx tsx scripts/texts/missing.ts src/core/crypto …
// With `--add <area>` they are written into the four files of that area with empty values, ready to be filled in.
import { describeMissingText, findMissingTexts } from './missing-texts';
import { LANGUAGES, readTextFile, TEXTS, writeTextFile } from './text-files';

const paths = process.argv.slice(2);
const add = paths.indexOf('--add');
const area = add < 0 ? undefined : (paths.splice(add, 2)[1] ?? '');
if (area !== undefined && !/^[a-z]+(-[a-z]+)*$/.test(area)) {
  console.error('--add needs the name of an area, such as messages or server-access');
  process.exit(2);
}

const missing = findMissingTexts(paths.length ? paths : ['src', 'server']);
for (const text of missing) console.log(describeMissingText(text));
console.log(missing.length ? `${missing.length} texts to see to` : 'Every text is translated.');

const translatable = missing.filter(({ languages }) => languages.length);
if (area && translatable.length) {
  for (const language of LANGUAGES) {
    const file = readTextFile(language, area);
    for (const { text, languages } of translatable) if (languages.includes(language)) file.translations[text] ??= '';
    writeTextFile(file);
  }
  console.log(`Fill in the empty values in ${TEXTS}/{${LANGUAGES.join(',')}}/${area}.json`);
}
