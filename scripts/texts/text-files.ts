import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export const LANGUAGES = ['en', 'de', 'fr', 'it'] as const;
export type TranslatedLanguage = (typeof LANGUAGES)[number];
/** Translations by Russian text. */
export type Translations = Record<string, string>;

export const TEXTS = 'src/core/i18n/texts';
/** The area of what the first page shows: a browser has it before it has fetched the language. */
export const FIRST_TEXTS = 'start';

export type TextFile = { language: TranslatedLanguage; area: string; path: string; translations: Translations };

export function readTextFiles(): TextFile[] {
  return LANGUAGES.flatMap(language => {
    const names = readdirSync(join(TEXTS, language)).sort();
    return names
      .filter(name => name.endsWith('.json'))
      .map(name => readTextFile(language, name.slice(0, -'.json'.length)));
  });
}

export function readTextFile(language: TranslatedLanguage, area: string): TextFile {
  const path = join(TEXTS, language, `${area}.json`);
  return { language, area, path, translations: readTexts(path) };
}

/** Wordings that are no longer used, with the source text that took their place. */
export function readAliases(): Record<string, string> {
  return readTexts(join(TEXTS, 'aliases.json'));
}

function readTexts(path: string): Record<string, string> {
  if (!existsSync(path)) return {};
  try {
    const texts: Record<string, string> = JSON.parse(readFileSync(path, 'utf8'));
    const odd = Object.entries(texts).find(([, text]) => typeof text !== 'string');
    if (odd) throw new Error(`"${odd[0]}" has no text`);
    return texts;
  } catch (error) {
    throw new Error(`${path}: ${(error as Error).message}`);
  }
}

/** Writes the texts in the order of their code units, so that two people's additions rarely meet in one line. */
export function writeTextFile({ path, translations }: TextFile): void {
  const sorted = Object.fromEntries(Object.entries(translations).sort(([a], [b]) => (a < b ? -1 : 1)));
  mkdirSync(join(path, '..'), { recursive: true });
  writeFileSync(path, `${JSON.stringify(sorted, null, 2)}\n`);
}

/** The filled-in translations of each language, all areas together. A text may stand in two areas, yet only with one translation. */
export function translationsByLanguage(files: readonly TextFile[]): Record<TranslatedLanguage, Map<string, string>> {
  const all = { en: new Map(), de: new Map(), fr: new Map(), it: new Map() };
  for (const { language, path, translations } of files)
    for (const [source, text] of Object.entries(translations)) {
      const known = all[language].get(source) ?? text;
      if (text && known !== text) throw new Error(`${path}: "${source}" is "${known}" in another area, here "${text}"`);
      if (text) all[language].set(source, text);
    }
  return all;
}
