import { createListeners } from '@/basics/listeners';
import { canonicalTranslationSource, loadCatalogue, translationForSource, watchCatalogues } from './catalogue';
import { keep } from './catalogue-lookup';
import { readableFailure } from './readable-errors';

export type Language = 'ru' | 'en' | 'de' | 'fr' | 'it';

/** The chosen language of this device, as its bare code in the key-value store. */
export const LANGUAGE_KEY = 'roda.language.v1';

// untranslated: every language names itself
export const languageLabels: Readonly<Record<Language, string>> = {
  ru: 'Русский',
  en: 'English',
  de: 'Deutsch',
  fr: 'Français',
  it: 'Italiano',
};
const locales: Readonly<Record<Language, string>> = {
  ru: 'ru-RU',
  en: 'en-GB',
  de: 'de-DE',
  fr: 'fr-FR',
  it: 'it-IT',
};

const listeners = createListeners();
let current = preferredLanguage(undefined);

export function language(): Language {
  return current;
}

/** The tag by which dates, numbers and amounts are formatted, and texts lower-cased for searching. */
export function locale(): string {
  return locales[current];
}

/** Calls `listener` after every change of language, and when its texts come later; gives back the function that ends it. */
export function watchLanguage(listener: () => void): () => void {
  return listeners.add(listener);
}

/** Makes `value` the language of the interface, or the system's when it is none of ours. Stores nothing. */
export function applyLanguage(value: unknown): void {
  const next = preferredLanguage(value);
  if (next === current) return;
  current = next;
  listeners.notify();
}

export function validLanguage(value: unknown): Language {
  const text = String(value);
  return isLanguage(text) ? text : 'ru';
}

export function preferredLanguage(value: unknown, tags: readonly unknown[] = environmentLocales()): Language {
  return isLanguage(value) ? value : systemLanguage(tags);
}

/** The first tag that names a language decides, even when it is none of ours. */
export function systemLanguage(tags: readonly unknown[]): Language {
  const first = tags.map(localeLanguage).find(Boolean);
  return isLanguage(first) ? first : 'en';
}

/** The locale tag that the runtime reports, if any. */
export function environmentLocales(): string[] {
  try {
    const environment = globalThis.navigator as Partial<Navigator> | undefined;
    const tag =
      environment?.language || environment?.languages?.[0] || new Intl.DateTimeFormat().resolvedOptions().locale;
    return tag ? [tag] : [];
  } catch {
    return [];
  }
}

function isLanguage(value: unknown): value is Language {
  return typeof value === 'string' && Object.hasOwn(languageLabels, value);
}

function localeLanguage(tag: unknown): string | undefined {
  if (typeof tag !== 'string') return undefined;
  const plain = tag.trim().split('@')[0]!.replaceAll('_', '-');
  return /^([a-z]{2,8})(?:-[a-z\d]{1,8})*$/i.exec(plain)?.[1]?.toLowerCase();
}

// Screens translate the same few hundred texts on every drawing.
const KEPT_TEXTS = 1024;
const shown: Record<Language, Map<string, string>> = {
  ru: new Map(),
  en: new Map(),
  de: new Map(),
  fr: new Map(),
  it: new Map(),
};

/**
 * The text to show for a Russian source text. Raw failures become readable, texts that already arrive translated change
 * into `to`, and what the catalogue lacks (names, server texts) stays as it is.
 * `{0}`, `{1}` … stand for `values`.
 */
export function t(text: string, values?: readonly (string | number)[], to?: Language): string;
export function t<Text extends string | null | undefined>(
  text: Text,
  values?: readonly (string | number)[],
  to?: Language,
): Text | string;
export function t(text: string | null | undefined, values: readonly (string | number)[] = [], to = current) {
  if (text === null || text === undefined) return text;
  const translated = shown[to].get(text) ?? keep(shown[to], text, translate(text, to), KEPT_TEXTS);
  if (!values.length) return translated;
  return translated.replace(/\{(\d+)\}/g, (placeholder, digits) => {
    const index = Number(digits);
    return index < values.length ? String(values[index]) : placeholder;
  });
}

const wanted = new Set<Language>();
watchCatalogues(language => {
  shown[language] = new Map();
  if (language === current) listeners.notify();
});

/** Another one whenever the same screen would read otherwise: in another language, or once its texts have come. */
export function shownTexts(): object {
  return shown[current];
}

/** Resolves when all texts of a language are there. Fails when a browser can't fetch them. */
export async function loadTexts(language: Language): Promise<void> {
  wanted.add(language);
  if (language !== 'ru') await loadCatalogue(language);
}

function translate(text: string, to: Language): string {
  // What is shown meanwhile is drawn again when they come.
  if (!wanted.has(to)) loadTexts(to).catch(() => {});
  const readable = readableFailure(text);
  const source = canonicalTranslationSource(readable);
  return to === 'ru' ? source : (translationForSource(source, to) ?? readable);
}

const noticePrefixes = ['Новое сообщение: ', 'Пропущенный звонок: '];

/** Translates a line of the system's notices; the name behind "new message" or "missed call" stays as it is. */
export function systemNotice(line: string): string {
  const prefix = noticePrefixes.find(prefix => line.startsWith(prefix));
  return prefix ? t(prefix) + line.slice(prefix.length) : t(line);
}
