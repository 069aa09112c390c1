import { isHex, isIdentifier, isRecord } from '@/basics/record-checks';
import { within } from '@/basics/within';
import { MESSAGE_TEXT_LIMIT } from './message-limits';

/** A spot on a photo: both coordinates from 0 to 1, from the left and the top edge. */
export type PhotoPoint = {
  x: number;
  y: number;
  /** The spot lies on the second photo of a comparison. */
  photo?: 1;
};

/** In this order a received text is tried. The words are part of the text that travels: never change them. */
// untranslated: each language has its own words here
export const photoPointWords = {
  ru: { question: 'Покажи где', done: 'Готово' },
  en: { question: 'Show me where', done: 'Done' },
  de: { question: 'Zeig mir wo', done: 'Erledigt' },
  fr: { question: 'Montre-moi où', done: 'Terminé' },
  it: { question: 'Mostrami dove', done: 'Fatto' },
} as const;

export type PhotoPointLanguage = keyof typeof photoPointWords;
export type PhotoPointKind = 'question' | 'done';

/** The caption of a photo that asks about a spot on it. */
export type PhotoPointQuestion = { point: PhotoPoint; language: PhotoPointLanguage; topic?: string; text: string };
/** The caption of a photo that is compared with an earlier one: the message that holds the first photo. */
export type PhotoPointComparison = { author: string; id: string };

const TOPIC_LIMIT = 80;
const QUOTE_LIMIT = 500;
const SECOND_PHOTO = ' [photo 2]';
const INVALID_QUESTION = 'Invalid photo question.';
const COMPARISON = /^▧ 2 · \[rivu\.photo-point\.photo\.v1:([0-9a-f]{64}):([0-9a-f]{32})\]$/;

export function validPhotoPoint(value: unknown): value is PhotoPoint {
  return isRecord(value) && isShare(value.x) && isShare(value.y) && (value.photo === undefined || value.photo === 1);
}

function isShare(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= 1;
}

export function normalizePhotoPoint(point: PhotoPoint): PhotoPoint {
  if (!validPhotoPoint(point)) throw new Error('Invalid photo point.');
  const { x, y, photo } = point;
  return { x: rounded(x), y: rounded(y), ...(photo && { photo }) };
}

function rounded(share: number): number {
  return Math.round(share * 10_000) / 10_000;
}

/** A touch outside the photo counts as its nearest edge. */
export function photoPointFromPixels(x: number, y: number, width: number, height: number): PhotoPoint | undefined {
  if (![x, y, width, height].every(Number.isFinite) || width <= 0 || height <= 0) return undefined;
  return normalizePhotoPoint({ x: within(x / width, 0, 1), y: within(y / height, 0, 1) });
}

export function photoPointQuestionContent(text: string): { topic?: string; text: string } {
  const split = /^📌 ([^\r\n]{1,80})\n([\s\S]+)$/.exec(text);
  const topic = split?.[1] ?? '';
  const rest = split?.[2] ?? '';
  return topic && topic === topic.trim() && rest.trim() ? { topic, text: rest } : { text };
}

export function photoPointQuestionText(question: string, topic = ''): string {
  const asked = question.trim();
  const heading = topic.trim();
  const text = heading ? `📌 ${heading}\n${asked}` : asked;
  if (!asked || heading.length > TOPIC_LIMIT || /[\r\n]/.test(heading) || text.length > MESSAGE_TEXT_LIMIT) {
    throw new Error(INVALID_QUESTION);
  }
  return text;
}

/** The quoted text of a reply that refers to the spot. */
export function photoPointQuote(kind: PhotoPointKind, point: PhotoPoint, language: PhotoPointLanguage): string {
  const tick = kind === 'done' ? '✓ ' : '';
  const spot = `${(point.x * 100).toFixed(2)}%, ${(point.y * 100).toFixed(2)}%`;
  return `${tick}📍 ${spot} · ${photoPointWords[language][kind]}${point.photo === 1 ? SECOND_PHOTO : ''}`;
}

export function photoPointPhotoCaption(
  point: PhotoPoint,
  question: string,
  topic = '',
  language: PhotoPointLanguage = 'ru',
): string {
  if (!Object.hasOwn(photoPointWords, language)) throw new Error(INVALID_QUESTION);
  const quote = photoPointQuote('question', normalizePhotoPoint(point), language);
  const caption = `${quote}\n${photoPointQuestionText(question, topic)}`;
  if (caption.length > MESSAGE_TEXT_LIMIT) throw new Error(INVALID_QUESTION);
  return caption;
}

/** A text counts only when building it again from what was read gives the same text. */
export function parsePhotoPointQuote(
  value: unknown,
): { kind: PhotoPointKind; point: PhotoPoint; language: PhotoPointLanguage } | undefined {
  if (typeof value !== 'string' || value.length > QUOTE_LIMIT) return undefined;
  const read = /^(✓ )?📍 (\d{1,3}\.\d{2})%, (\d{1,3}\.\d{2})% · .+$/.exec(value);
  if (!read) return undefined;
  const spot: PhotoPoint = { x: Number(read[2]) / 100, y: Number(read[3]) / 100 };
  if (value.endsWith(SECOND_PHOTO)) spot.photo = 1;
  if (!validPhotoPoint(spot)) return undefined;
  const point = normalizePhotoPoint(spot);
  const kind = read[1] ? 'done' : 'question';
  const languages = Object.keys(photoPointWords) as PhotoPointLanguage[];
  const language = languages.find(each => photoPointQuote(kind, point, each) === value);
  return language && { kind, point, language };
}

/** Like `parsePhotoPointQuote`: only exactly what `photoPointPhotoCaption` builds. */
export function parsePhotoPointPhotoCaption(value: unknown): PhotoPointQuestion | undefined {
  if (typeof value !== 'string' || value.length > MESSAGE_TEXT_LIMIT) return undefined;
  const end = value.indexOf('\n');
  const quote = end < 0 ? undefined : parsePhotoPointQuote(value.slice(0, end));
  if (quote?.kind !== 'question') return undefined;
  const { point, language } = quote;
  const content = photoPointQuestionContent(value.slice(end + 1));
  try {
    if (photoPointPhotoCaption(point, content.text, content.topic, language) !== value) return undefined;
  } catch {
    return undefined;
  }
  return { point, language, ...content };
}

export function photoPointComparisonCaption({ id, author }: PhotoPointComparison): string {
  if (!isHex(id, 32) || !isIdentifier(author, 64)) throw new Error('Invalid comparison root.');
  return `▧ 2 · [rivu.photo-point.photo.v1:${author}:${id}]`;
}

export function parsePhotoPointComparisonCaption(value: unknown): PhotoPointComparison | undefined {
  const read = typeof value === 'string' ? COMPARISON.exec(value) : null;
  const [, author, id] = read ?? [];
  return isIdentifier(author, 64) && id ? { author, id } : undefined;
}
