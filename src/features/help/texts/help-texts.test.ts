import { expect, test } from 'vitest';
import { canonicalTranslationSource } from '@/core/i18n/catalogue';
import { type Language, languageLabels, t } from '@/core/i18n/language';
import { helpTopics } from '../topic-list';
import type { FiveTexts } from './action-step';
import { helpActionCatalogue, helpActionSteps } from './action-steps';
import { helpCopy, passwordHelp } from './help-copy';
import { platformStepDetails } from './steps/platforms.words';

const languages = Object.keys(languageLabels) as Language[];
const steps = Object.values(helpActionCatalogue).flat();
const details = [...steps, ...platformStepDetails].map(({ detail }) => detail);

test('each topic has three steps, short enough for their cards in every language', () => {
  expect(Object.keys(helpActionCatalogue).sort()).toEqual(
    helpTopics()
      .map(({ id }) => id)
      .sort(),
  );
  for (const topic of Object.values(helpActionCatalogue)) expect(topic.map(({ phase }) => phase)).toEqual([1, 2, 3]);
  const outside = (texts: readonly FiveTexts[], shortest: number, longest: number) =>
    texts.flat().filter(({ length }) => length < shortest || length > longest);
  expect(
    outside(
      steps.map(({ title }) => title),
      10,
      39,
    ),
  ).toEqual([]);
  expect(outside(details, 30, 132)).toEqual([]);
});

const quotes: Readonly<Record<Language, RegExp>> = {
  ru: /«(.+?)»/g,
  en: /“(.+?)”/g,
  de: /„(.+?)“/g,
  fr: /«\u00a0(.+?)\u00a0»/g,
  it: /«(.+?)»/g,
};

/** Buttons and titles are called what they are called on the screen, in the same language. */
const isOnScreen = (label: string, language: Language) => {
  const source = canonicalTranslationSource(label);
  return t(source, [], 'en') !== source && t(source, [], language) === label;
};

test.each(languages)('whatever the help quotes is written just so on the screen: %s', language => {
  const texts = [
    ...helpTopics().flatMap(({ id }) => ['android', ''].flatMap(platform => helpActionSteps(id, platform, language))),
    ...[...Object.values(helpCopy), ...passwordHelp].map(text => ({ detail: t(text, [], language) })),
  ].map(({ detail }) => detail);
  const quoted = texts.flatMap(text =>
    [...text.matchAll(quotes[language])].flatMap(([, words]) => words!.split(' → ')),
  );
  expect(quoted.length).toBeGreaterThan(100);
  expect(quoted.filter(label => !isOnScreen(label, language))).toEqual([]);
});

test.each([
  ['ru-RU', 'Перезаписать'],
  ['RU', 'Перезаписать'],
  ['it_IT', 'Registra di nuovo'],
  ['es', 'Record again'],
  ['constructor', 'Record again'],
  ['', 'Record again'],
])('the steps come in the language %o', (language, label) => {
  expect(helpActionSteps('reels', 'android', language)[1]!.detail).toContain(label);
});

test('a step may say something else on a platform, and what is no topic has no steps', () => {
  const last = (topic: string, platform: string) => helpActionSteps(topic, platform, 'en')[2];
  expect(last('notifications', 'android')!.detail).not.toBe(last('notifications', 'web')!.detail);
  expect(last('messages', 'android')).toEqual(last('messages', 'web'));
  expect([helpActionSteps('constructor', 'android', 'en'), helpActionSteps('Voice', 'android', 'en')]).toEqual([
    [],
    [],
  ]);
});
