import { isExactRecord, isRecord } from '@/basics/record-checks';
import type { AnyMessage } from '@/model/messages/message-records';

/** `accuracy` in metres. */
export type Place = { readonly latitude: number; readonly longitude: number; readonly accuracy: number };

/** A place that was sent once, as a text of its own. */
export type StaticPlace = { readonly point: Place; readonly caption: string };

export const STATIC_PLACE_CAPTION_LIMIT = 2000;
const LONGEST_TEXT = 2100;

const CONTROLS = /[\u0000-\u0009\u000b-\u001f\u007f-\u009f]/;
const COORDINATE = '-?(?:0|[1-9]\\d{0,2})(?:\\.\\d{1,12})?';
const FIRST_LINE = new RegExp(`^geo:(${COORDINATE}),(${COORDINATE});u=((?:0|[1-9]\\d{0,7})(?:\\.\\d{1,12})?)$`);

/** What a live location has besides, and a place that is sent once never. */
const LIVE_FIELDS = ['updatedAt', 'startedAt', 'expiresAt', 'sequence', 'stoppedAt'];
const OTHER_CONTENT = [
  ...LIVE_FIELDS,
  'location',
  'locationInitial',
  'locationPending',
  'attachment',
  'voice',
  'sharedContact',
  'frame',
  'statusStory',
  'profileCover',
  'secureMedia',
  'mediaDownload',
];

/** The text that travels. Its first line is what map programs call a geo address. */
export function formatStaticPlace(place: Place, caption = ''): string {
  const point = isPlaceRecord(place) ? normalPlace(place) : undefined;
  if (!point || !isPlaceCaption(caption)) throw new Error('Неверные геоданные.');
  const words = caption.trim();
  return `geo:${point.latitude},${point.longitude};u=${point.accuracy}${words && `\n${words}`}`;
}

/** Nothing for a text that is just a text. */
export function parseStaticPlace(text: unknown): StaticPlace | null {
  if (typeof text !== 'string' || !text.startsWith('geo:') || text.length > LONGEST_TEXT) return null;
  const [first = '', ...rest] = text.split('\n');
  const caption = rest.join('\n');
  const [, latitude, longitude, accuracy] = FIRST_LINE.exec(first) ?? [];
  if (accuracy === undefined || !isPlaceCaption(caption)) return null;
  const point = normalPlace({
    latitude: Number(latitude),
    longitude: Number(longitude),
    accuracy: Number(accuracy),
  });
  return point ? { point, caption: caption.trim() } : null;
}

export function staticPlaceMessage(message: AnyMessage): StaticPlace | null {
  const place = message.deleted ? null : parseStaticPlace(message.text);
  return place && OTHER_CONTENT.some(field => Reflect.get(message, field) !== undefined) ? null : place;
}

/** Exactly a place: one that belongs to a live location has more. */
function isPlaceRecord(value: unknown): value is Place {
  return (
    isRecord(value) &&
    isExactRecord(value, ['latitude', 'longitude', 'accuracy']) &&
    !LIVE_FIELDS.some(field => field in value)
  );
}

function isPlaceWithin({ latitude, longitude, accuracy }: Place): boolean {
  return isWithin(latitude, -90, 90) && isWithin(longitude, -180, 180) && isWithin(accuracy, 0, 20_000_000);
}

/** As exactly as a place travels; nothing for one that can't be on earth. */
function normalPlace(place: Place): Place | undefined {
  if (!isPlaceWithin(place)) return undefined;
  return {
    latitude: rounded(place.latitude, 6),
    longitude: rounded(place.longitude, 6),
    accuracy: rounded(place.accuracy, 1),
  };
}

// What rounds to -0 is written as 0.
const rounded = (value: number, digits: number) => Number(value.toFixed(digits)) || 0;

/** What people type or paste, as words that can go along with a place. From a table come tabs. */
export const placeCaption = (typed: string): string => typed.split(CONTROLS).join(' ').trim();

/** Whether these words can go along with a place. */
export function isPlaceCaption(text: unknown): text is string {
  return typeof text === 'string' && text.length <= STATIC_PLACE_CAPTION_LIMIT && !CONTROLS.test(text);
}

function isWithin(value: unknown, least: number, most: number): boolean {
  return typeof value === 'number' && value >= least && value <= most;
}
