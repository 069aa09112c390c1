/*
 * Puts counts into words in five languages, such as “3 точки · 5 ответов”. The exported helpers
 * pick a noun's forms by language and leave the choice among them to counted, which uses the
 * Russian rule for nouns with three forms and a plain singular or plural for the others.
 */
import type { Language } from '@/core/i18n/language';

/** For one, for a few, for many. A language with two forms has no few. */
type Forms = readonly [one: string, few: string, many?: string];

/**
 * With two forms, the second is the plural. The mapped type demands an entry for each language, so
 * a new language doesn't compile until its words are here.
 */
const words: { [language in Language]: { point: Forms; reply: Forms; update: Forms; recipient: Forms } } = {
  ru: {
    point: ['точка', 'точки', 'точек'],
    reply: ['ответ', 'ответа', 'ответов'],
    update: ['новый', 'новых', 'новых'],
    recipient: ['получатель', 'получателя', 'получателей'],
  },
  en: {
    point: ['point', 'points'],
    reply: ['reply', 'replies'],
    update: ['new', 'new'],
    recipient: ['recipient', 'recipients'],
  },
  de: {
    point: ['Punkt', 'Punkte'],
    reply: ['Antwort', 'Antworten'],
    update: ['neu', 'neu'],
    recipient: ['Empfänger', 'Empfänger'],
  },
  fr: {
    point: ['point', 'points'],
    reply: ['réponse', 'réponses'],
    update: ['nouveau', 'nouveaux'],
    recipient: ['destinataire', 'destinataires'],
  },
  it: {
    point: ['punto', 'punti'],
    reply: ['risposta', 'risposte'],
    update: ['nuovo', 'nuovi'],
    recipient: ['destinatario', 'destinatari'],
  },
};

/** How many points, replies and new ones a photo has: “3 точки · 5 ответов”, “5 ответов”, “1 новый”. */
export function photoPointCounts(language: Language, points: number, replies: number, updates: number) {
  const { point, reply, update } = words[language];
  const say = (count: number, forms: Forms) => counted(language, count, forms);
  const answered = say(replies, reply);
  return { stats: `${say(points, point)} · ${answered}`, replies: answered, updates: say(updates, update) };
}

/** “3 получателя” */
export const countedRecipients = (language: Language, count: number) =>
  counted(language, count, words[language].recipient);

export function counted(language: Language, count: number, [one, few, many]: Forms): string {
  // French uses the singular for nothing as well: “0 réponse”, but “0 replies” in English.
  const isOne = count === 1 || (count === 0 && language === 'fr');
  // The presence of a third form selects the rule, not the language. Giving a noun a third form
  // elsewhere would put it under the Russian rule.
  return `${count} ${many === undefined ? (isOne ? one : few) : { one, few, many }[russianForm(count)]}`;
}

/**
 * The last digit decides, except from 11 to 14: 21 is “one”, 22 is “few”, 25 and 0 are “many”, and
 * 112 is “many” because its last two digits are 12.
 */
function russianForm(count: number): 'one' | 'few' | 'many' {
  const [tens, ones] = [count % 100, count % 10];
  if (tens >= 11 && tens <= 14) return 'many';
  return ones === 1 ? 'one' : ones >= 2 && ones <= 4 ? 'few' : 'many';
}
