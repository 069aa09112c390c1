/*
 * Holds the Russian texts found in the code against the filled-in translations, and words a line
 * for each that is lacking.
 */
import { filesWithTexts, type RussianText, russianTextsOf } from './russian-texts';
import { LANGUAGES, readTextFiles, type TranslatedLanguage, translationsByLanguage } from './text-files';

export type MissingText = RussianText & { languages: TranslatedLanguage[] };

/** The Russian texts below `paths` that a language lacks, each once, and those that can't be translated as they stand. */
export function findMissingTexts(paths: readonly string[]): MissingText[] {
  const translated = translationsByLanguage(readTextFiles());
  const missing = new Map<string, MissingText>();
  for (const found of filesWithTexts(paths).flatMap(russianTextsOf)) {
    // A text with a problem names no language, so it is listed for its problem alone and `--add`
    // passes it by.
    const languages = found.problem ? [] : LANGUAGES.filter(language => !translated[language].has(found.text));
    // The first place where a text is found is the one reported.
    if ((found.problem || languages.length) && !missing.has(found.text))
      missing.set(found.text, { ...found, languages });
  }
  return [...missing.values()];
}

export function describeMissingText({ file, line, text, problem, languages }: MissingText): string {
  return `${file}:${line}  ${JSON.stringify(text)}  ${problem ?? `lacks ${languages.join(', ')}`}`;
}
