/*
 * Checks the translation files against the Russian texts found in the code. The first three tests
 * read the project's own sources and translation files, so a text added without its translations
 * fails here; the last one runs the finder on a small sample instead. Where failures are joined
 * into one string and compared with an empty one, a failing run prints the texts themselves.
 */
import { expect, test } from 'vitest';
import { describeMissingText, findMissingTexts } from './missing-texts';
import { findRussianTexts, russianTextsOf } from './russian-texts';
import { FIRST_TEXTS, readTextFiles } from './text-files';

test('every Russian text of the app and its server has its four translations (see src/core/i18n/texts/README.md)', () => {
  expect(findMissingTexts(['src', 'server']).map(describeMissingText).join('\n')).toBe('');
});

const FIRST_PAGE = [
  'src/app/start/entrance.tsx',
  'src/screens/account/entry/start-menu.tsx',
  'src/ui/kit/brand/home-logo.tsx',
];

test('the first page needs no language that a browser still has to fetch', () => {
  const first = readTextFiles().filter(({ area }) => area === FIRST_TEXTS);
  const missing = FIRST_PAGE.flatMap(russianTextsOf).filter(
    ({ text }) => !first.every(({ translations }) => translations[text]),
  );
  expect(missing).toEqual([]);
});

test('translations keep the placeholders of their source, and the blanks that join them to a name or number', () => {
  // Sorted and without repeats, so a translation may put placeholders in another order: '{0} из
  // {1}' and '{1} of {0}' both give '{0},{1}'.
  const joints = (text: string) => [...new Set(text.match(/\{\d+\}|^\s|\s$/g))].sort().join();
  const odd = readTextFiles().flatMap(({ path, translations }) =>
    Object.entries(translations)
      .filter(([source, text]) => text && joints(source) !== joints(text))
      .map(([source, text]) => `${path}: ${JSON.stringify(source)} → ${JSON.stringify(text)}`),
  );
  expect(odd.join('\n')).toBe('');
});

test('finds what people read, and leaves out what a comment marks, names of members and types', () => {
  const code = `
    // Комментарий
    // untranslated: words on the wire
    const wire = ['раз', 'два'];
    const tail = 'три'; // untranslated: a file name
    const next = { Ключ: 'Отмена', 'Другой ключ': \`Готово\` };
    type Kind = 'тип';
    throw new Error(\`Файл больше \${limit} МБ\`);
    const view = <Row title="Заголовок">
      Длинный
      текст {/* untranslated: sample */ 'образец'}
    </Row>;`;
  // The '!' marks a text found with a problem: the template with a value inside comes out as 'Файл
  // больше {0} МБ', while the one without values passes like a plain string.
  const found = findRussianTexts(code, 'sample.tsx');
  expect(found.map(({ text, problem }) => (problem ? `! ${text}` : text))).toEqual([
    'Отмена',
    'Готово',
    '! Файл больше {0} МБ',
    'Заголовок',
    'Длинный текст',
  ]);
});
