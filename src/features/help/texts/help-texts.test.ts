/*
 * Holds the help texts to the interface that they describe: there are three steps for each topic,
 * texts keep to their lengths, and quoted labels are the ones that `t` gives in that language. The
 * label test takes the Russian texts as the reference and compares the other languages with them
 * by position. The last tests cover the choice of language, platform and topic in
 * `helpActionSteps`.
 */
import { expect, test } from 'vitest';
import { type Language, languageLabels, t } from '@/core/i18n/language';
import { guideCopy, guideScenes } from '../guide/guide-copy';
import { shareControls } from '../guide/scenes/composer.words';
import { helpTopics } from '../topic-list';
import type { FiveTexts } from './action-step';
import { helpActionCatalogue, helpActionSteps } from './action-steps';
import { helpCopy, passwordHelp } from './help-copy';
import { platformStepDetails } from './steps/platforms.words';

const languages = Object.keys(languageLabels) as Language[];
const steps = Object.values(helpActionCatalogue).flat();
/**
 * The replacements for single platforms are included, since they appear in the same place as the
 * details that they replace.
 */
const details = [...steps, ...platformStepDetails].map(({ detail }) => detail);

test('each topic has three steps, short enough for their cards in every language', () => {
  // Compares the ids in both directions, so a topic without steps fails just as steps without a
  // topic do. Sorting leaves the order of the two lists free.
  expect(Object.keys(helpActionCatalogue).sort()).toEqual(
    helpTopics()
      .map(({ id }) => id)
      .sort(),
  );
  for (const topic of Object.values(helpActionCatalogue)) expect(topic.map(({ phase }) => phase)).toEqual([1, 2, 3]);
  // Returns the offending texts and not a yes or no, so a failure shows which ones to shorten.
  // Both limits are allowed: for titles 10 and 39 characters pass, 9 and 40 do not.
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

/**
 * Each language has its own quotation marks, and the French ones need a no-break space on the
 * inside. The short match `.+?` ends at the first closing mark, so two labels in one text stay
 * two.
 */
const quotes: Readonly<Record<Language, RegExp>> = {
  ru: /«(.+?)»/g,
  en: /“(.+?)”/g,
  de: /„(.+?)“/g,
  fr: /«\u00a0(.+?)\u00a0»/g,
  it: /«(.+?)»/g,
};

/** All that the help says, in the same order in every language. The guide speaks Russian and English. */
const allTexts = (language: Language): string[] => [
  ...helpTopics().flatMap(({ id }) =>
    ['android', ''].flatMap(platform => helpActionSteps(id, platform, language).map(({ detail }) => detail)),
  ),
  ...[...Object.values(helpCopy), ...passwordHelp].map(text => t(text, [], language)),
  ...[...guideScenes.flatMap(({ controls }) => controls), ...Object.values(shareControls)].flatMap(({ detail }) =>
    language === 'ru' || language === 'en' ? guideCopy(detail, language) : [],
  ),
];

/** The buttons and titles that a text names. */
const labelsIn = (text: string, language: Language) =>
  [...text.matchAll(quotes[language])].flatMap(([, words]) => words!.split(' → '));

/** In Russian people prove their phone number when they register, and otherwise their address. */
const shownIn = (language: Language) => (label: string) =>
  label === 'Получить проверочный номер' && language !== 'ru' ? ['Получить код на e-mail', 'Принять код'] : [label];

test.each(languages)('buttons are called what they are called on the screen: %s', language => {
  const inRussian = allTexts('ru').map(text => labelsIn(text, 'ru'));
  // A label that comes back from `t` unchanged in English has no translation, which means that the
  // text names something the interface does not know, or that quotation marks were used for
  // something other than a label.
  const unknown = inRussian.flat().filter(label => t(label, [], 'en') === label);
  expect(unknown).toEqual([]);
  // Sorted, because the order of words differs between languages. The text is kept beside its
  // labels so that a failure shows the sentence.
  const named = allTexts(language).map(text => ({ text, labels: labelsIn(text, language).sort() }));
  // Without this, texts that had lost all their quotes would compare empty lists with empty lists
  // and pass.
  expect(named.flatMap(({ labels }) => labels).length).toBeGreaterThan(100);
  // The same place has to mean the same text in both lists. German, French and Italian have no
  // guide texts, but these come last in `allTexts`, so the places before them still agree and the
  // Russian list is merely longer.
  expect(named).toEqual(
    named.map(({ text }, place) => {
      // One Russian label may stand for two elsewhere: «Получить проверочный номер» becomes
      // «Получить код на e-mail» and «Принять код» in the other languages, and only then is each
      // translated.
      const labels = inRussian[place]!.flatMap(shownIn(language));
      return { text, labels: labels.map(label => t(label, [], language)).sort() };
    }),
  );
});

test.each([
  ['ru-RU', 'Перезаписать'],
  ['RU', 'Перезаписать'],
  ['it_IT', 'Registra di nuovo'],
  ['es', 'Record again'],
  ['constructor', 'Record again'],
  ['', 'Record again'],
])('the steps come in the language %o', (language, label) => {
  // Index 1 is the second step. Its detail quotes a button whose name differs between these
  // languages, so the label alone tells which language was chosen; unknown tags have to end in
  // English.
  expect(helpActionSteps('reels', 'android', language)[1]!.detail).toContain(label);
});

test('a step may say something else on a platform, and what is no topic has no steps', () => {
  // Index 2 is the third step, the one in which `notifications` differs between the two platforms
  // while `messages` does not.
  const last = (topic: string, platform: string) => helpActionSteps(topic, platform, 'en')[2];
  expect(last('notifications', 'android')!.detail).not.toBe(last('notifications', 'web')!.detail);
  expect(last('messages', 'android')).toEqual(last('messages', 'web'));
  // `constructor` checks that inherited names are no topics, and `Voice` that a topic is matched
  // by its exact case.
  expect([helpActionSteps('constructor', 'android', 'en'), helpActionSteps('Voice', 'android', 'en')]).toEqual([
    [],
    [],
  ]);
});
