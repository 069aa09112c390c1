/*
 * Joins the steps of all topics into one catalogue and turns a topic into texts of a single
 * language. `helpActionSteps` settles the language first, then looks up the topic, and last lets a
 * platform replace the detail of a step. The catalogue itself keeps all five languages and is not
 * changed by a lookup.
 */
import { keepMarksInLine } from '@/core/i18n/french-marks';
import type { FiveTexts, HelpActionStep, HelpSteps } from './action-step';
import { accountSteps } from './steps/account.words';
import { chatSteps } from './steps/chats.words';
import { peopleSteps } from './steps/people.words';
import { platformStepDetails } from './steps/platforms.words';
import { settingsSteps } from './steps/settings.words';
import { togetherSteps } from './steps/together.words';

/**
 * A topic must have its key in just one of these objects: with the same key in two, the later
 * spread would silently replace the steps of the earlier one.
 */
export const helpActionCatalogue: HelpSteps = {
  ...accountSteps,
  ...chatSteps,
  ...peopleSteps,
  ...settingsSteps,
  ...togetherSteps,
};

/**
 * Positions in a `FiveTexts`. They have to keep the order of that tuple, or people would read
 * another language than their own.
 */
const places: { readonly [language: string]: number } = { ru: 0, en: 1, de: 2, fr: 3, it: 4 };

/** The three steps of a topic in a language of the interface, else in English; none for what is no topic. */
export function helpActionSteps(topic: string, platform: string, language: string): HelpActionStep[] {
  // Only the part before the first hyphen or underscore counts, in lower case: `ru-RU` and `RU`
  // both give `ru`, and `it_IT` gives `it`.
  const tag = language.toLowerCase().split(/[-_]/)[0]!;
  // `Object.hasOwn` keeps out inherited names. With `in`, a tag such as `constructor` would pass
  // as a language and lead to no text at all.
  const code = Object.hasOwn(places, tag) ? tag : 'en';
  const inLanguage = (texts: FiveTexts) => {
    const text = texts[places[code]!]!;
    return code === 'fr' ? keepMarksInLine(text) : text;
  };
  // The same guard for topics: `constructor` gives an empty list and not a function without `map`.
  // Upper and lower case matter here, unlike in the language.
  const steps = Object.hasOwn(helpActionCatalogue, topic) ? helpActionCatalogue[topic]! : [];
  return steps.map(({ scene, phase, gesture, title, detail }) => {
    // Topic, phase and platform must all match, and the first match wins. Only the detail can be
    // replaced; the title stays the same on every platform.
    const replacement = platformStepDetails.find(
      other => other.topic === topic && other.phase === phase && other.platform === platform,
    );
    return { scene, phase, gesture, title: inLanguage(title), detail: inLanguage(replacement?.detail ?? detail) };
  });
}
