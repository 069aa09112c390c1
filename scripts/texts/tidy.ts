// Sorts the translation files, and lists texts that stand in two areas or that no code holds:  npx tsx scripts/texts/tidy.ts
// Texts that only the server sends count as used when they stand in `server/`; look before you delete one.
import { filesWithTexts, russianTextsOf } from './russian-texts';
import { readTextFiles, writeTextFile } from './text-files';

const inCode = new Set(
  filesWithTexts(['src', 'server'])
    .flatMap(russianTextsOf)
    .map(({ text }) => text),
);
const areas = new Map<string, Set<string>>();
for (const file of readTextFiles()) {
  writeTextFile(file);
  for (const source of Object.keys(file.translations))
    areas.set(source, (areas.get(source) ?? new Set()).add(file.area));
}

for (const [source, names] of areas) {
  if (names.size > 1) console.log(`in ${[...names].join(' and ')}: ${JSON.stringify(source)}`);
  if (!inCode.has(source)) console.log(`unused in ${[...names].join(' and ')}: ${JSON.stringify(source)}`);
}
