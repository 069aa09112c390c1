/*
 * Covers the path of a text through `t`, the filling of placeholders, and how a language is picked
 * from a choice or from device tags. The language in force is shared by all tests, so each starts
 * again from Russian. Listeners are checked last, with one real change among calls that must stay
 * silent.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import {
  applyLanguage,
  language,
  locale,
  preferredLanguage,
  systemLanguage,
  systemNotice,
  t,
  watchLanguage,
} from './language';

beforeEach(() => applyLanguage('ru'));

test('shows a text in the language of the interface, whatever language it arrives in', () => {
  const english = t('Сервер недоступен.', [], 'en');
  const german = t('Сервер недоступен.', [], 'de');
  // Three different texts prove that both translations exist; a missing one would fall back to
  // another of them.
  expect(new Set([english, german, 'Сервер недоступен.']).size).toBe(3);
  expect(t(english)).toBe('Сервер недоступен.');
  applyLanguage('de');
  expect([t('Сервер недоступен.'), t(english)]).toEqual([german, german]);
  expect(t('TypeError: Network request failed')).toBe(t('Проверь интернет, что-то не так'));
  expect([t('Анна'), t(''), t(null), t(undefined)]).toEqual(['Анна', '', null, undefined]);
});

// Filling is a single pass: `{01}` is index 1 and gives `$&` literally, while the `{1}` that comes
// in for `{0}` isn't filled again.
test.each([
  ['{0} из {1}', [], '{0} из {1}'],
  ['{0} из {1}', [2.5], '2.5 из {1}'],
  ['{01}{0}{x}', ['{1}', '$&'], '$&{1}{x}'],
])('fills %j with %j', (text, values, filled) => {
  expect(t(text, values)).toBe(filled);
});

// `Фото` has a translation of its own, yet stays as it is when it stands behind a prefix as a
// name.
test('translates the beginning of a notice and leaves the name behind it', () => {
  applyLanguage('en');
  expect(systemNotice('Пропущенный звонок: Фото')).toBe('Missed call: Фото');
  expect(systemNotice('Фото')).toBe('Photo');
  expect(systemNotice('О! Новое сообщение: Фото')).toBe('О! Новое сообщение: Фото');
});

// `C` is too short and `constructor` too long for a language code, and the dot spoils
// `en_US.UTF-8`, so the search moves on. `zh` is well formed and ends it, though the result is
// English.
test.each([
  [['de_AT@euro'], 'de'],
  [['zh-Hans-CN', 'ru-RU'], 'en'],
  [['', 'C', null, ' fr-CA '], 'fr'],
  [['en_US.UTF-8', 'it'], 'it'],
  [['constructor'], 'en'],
  [[], 'en'],
])('a device set to %j gets %s', (tags, expected) => {
  expect(systemLanguage(tags)).toBe(expected);
});

test('a choice counts only as one of the five codes', () => {
  expect(['it', 'IT', 'es', undefined].map(choice => preferredLanguage(choice, ['fr']))).toEqual([
    'it',
    'fr',
    'fr',
    'fr',
  ]);
});

test('tells its listeners after a change, and only then', () => {
  const seen = vi.fn(() => `${language()} ${locale()}`);
  const stop = watchLanguage(seen);
  applyLanguage('ru');
  applyLanguage('it');
  stop();
  applyLanguage('fr');
  expect(seen.mock.results.map(result => result.value)).toEqual(['it it-IT']);
});
