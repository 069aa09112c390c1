import { safeWebUrl } from './safe-web-url';

/** `start` and `end` are places in the text that was searched, `text` is what stands between them. */
export type WebLinkMatch = { start: number; end: number; text: string; url: string };

const LONGEST_TEXT = 16_000;
const MOST_LINKS = 100;

const RUN = String.raw`[^\s"<>${'`'}\p{Cs}]`;
const SIGN = String.raw`[\p{L}\p{N}]`;
const HOST = String.raw`[\p{L}\p{N}.-]`;
// Looks at each label once: with a loop inside, the phone's engine would take minutes for two long words with a full stop
// between them.
const LABEL = String.raw`${SIGN}(?![\p{L}\p{N}-]*-\.)[\p{L}\p{N}-]{0,62}`;
const SCHEME = '[Hh][Tt][Tt][Pp][Ss]?://';
const WWW = String.raw`[Ww]{3}\.`;
/**
 * Any letters, but for what people write without a blank: a capital begins the next sentence ("See rivu.ru.There is more"),
 * and so does nearly every Russian word, of which few are endings. A whole address may follow, too ("See.https://rivu.ru").
 */
// untranslated: the same in every language
const RUSSIAN_ENDINGS = 'рф|РФ|рус|москва|дети|онлайн|сайт|орг|ком|бел|укр|срб|мкд|бг';
const ENDING = String.raw`(?!\p{Lu}\p{Ll}|${SCHEME})(?:(?![\u0400-\u04ff])\p{L}{2,24}|(?:${RUSSIAN_ENDINGS})(?!\p{L}))`;
/** "1.milk 2.bread", "bis 24.dezember!", "am 24.12.abends" */
const LIST_ITEM = String.raw`(?:[0-9]{1,2}\.)+\p{L}+(?![.:]?[\p{L}\p{N}]|[#/])`;
const WHOLE = new RegExp(`^${SCHEME}`);
const FORMS = [
  `${SCHEME}${RUN}+`,
  `${WWW}${SIGN}${RUN}*`,
  String.raw`(?!${LIST_ITEM})(?:${LABEL}\.)+${ENDING}(?::[0-9]{1,5})?(?:[#/?]${RUN}*)?`,
];
// Any other word is passed over whole, with the address that is glued to it: a search from each of its letters would take
// long.
const LINK = new RegExp(`(${FORMS.join('|')})|${HOST}*?${SCHEME}${RUN}+|${HOST}+`, 'gu');
/** An address glued to one of these is part of something else: a mail address, a file, another scheme. */
const GLUED_BEFORE = /[\p{L}\p{N}\-./:@_]$/u;
/** A whole address may follow a colon: "Here:https://rivu.ru". */
const WHOLE_GLUED_BEFORE = /[\p{L}\p{N}\-./@_]$/u;
const GLUED_AFTER = /^[\p{L}\p{N}\-@_]/u;

/** Endings that no word has. */
// untranslated: the same in every language
const SURE_ENDINGS =
  'com|net|org|biz|edu|gov|dev|ru|рф|ua|kz|uz|ge|lt|lv|ee|ch|fr|pt|uk|ie|nl|pl|cz|sk|hu|ro|bg|gr|tr|jp|cn';
/** Endings that are words as well, unless something of an address follows. */
const WORDS = 'app|at|au|be|by|ca|de|es|eu|il|info|io|it|lu|me|su|tv';
const ADDRESS = new RegExp(
  String.raw`^(?:${SCHEME}|${WWW}|[^/:?#]+\.(?:(?:${SURE_ENDINGS})(?![^/:?#])|(?:${WORDS})[/:?#]))`,
);

const SENTENCE_END = "!',.:;?»،؛؟’”…›";
const BRACKETS: { [closing: string]: string } = { ')': '(', ']': '[', '}': '{' };

/** The web addresses in a text, in their order. One that may not be opened isn't among them. */
export function webLinks(text: unknown): WebLinkMatch[] {
  // Most texts hold none, and to find that out with the pattern takes long.
  if (typeof text !== 'string' || text.length > LONGEST_TEXT || !/[.:]/.test(text)) return [];
  const links: WebLinkMatch[] = [];
  for (const { 1: found, index: start } of text.matchAll(LINK)) {
    if (!found) continue;
    const gluedBefore = WHOLE.test(found) ? WHOLE_GLUED_BEFORE : GLUED_BEFORE;
    if (gluedBefore.test(text.slice(Math.max(0, start - 2), start))) continue;
    const link = trimSentenceEnd(found);
    const end = start + link.length;
    if (GLUED_AFTER.test(text.slice(end, end + 2))) continue;
    const url = safeWebUrl(WHOLE.test(link) ? link : `https://${link}`);
    if (!url) continue;
    links.push({ start, end, text: link, url });
    if (links.length === MOST_LINKS) break;
  }
  return links;
}

/** Whether an address may be two sentences without a blank: "I am ill.it hurts". */
export const maybeWords = ({ text }: WebLinkMatch): boolean => !ADDRESS.test(text);

/** Takes off the punctuation of the sentence around an address, and closing brackets that it doesn't open itself. */
export function trimSentenceEnd(candidate: string): string {
  const count = (sign: string) => candidate.split(sign).length - 1;
  const surplus = Object.fromEntries(
    Object.entries(BRACKETS).map(([closing, opening]) => [closing, count(closing) - count(opening)]),
  );
  let end = candidate.length;
  for (; end > 0; end--) {
    const last = candidate[end - 1]!;
    if (SENTENCE_END.includes(last)) continue;
    if (!(surplus[last]! > 0)) break;
    surplus[last]! -= 1;
  }
  return candidate.slice(0, end);
}

/** A long address with its middle left out. */
export function compactWebLink(text: string, limit = 74): string {
  return text.length <= limit ? text : `${text.slice(0, Math.max(20, limit - 15))}…${text.slice(-12)}`;
}
