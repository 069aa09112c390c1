import type { PictureArea } from '@/native/clean-copy';
import { type CleanCopyRect, normalizeCleanCopyRect } from './rectangles';

type PrivateKind = 'identity' | 'address' | 'amount' | 'payment' | 'email' | 'phone';

/** A place on the photo that can be covered. */
export type CleanCopyRegion = {
  id: string;
  kind: PrivateKind | 'manual';
  rect: CleanCopyRect;
  /** It is covered in the copy. */
  selected: boolean;
};

export const MOST_REGIONS = 200;
export const MOST_BLOCKS = 512;
export const LONGEST_BLOCK = 2048;

// untranslated: words as they are printed on documents. The Latin ones stand alone, the Russian ones have endings.
const WORDS: readonly [kind: PrivateKind, words: RegExp][] = [
  [
    'identity',
    /паспорт|снилс|\b(?:passport|ssn|tax\s*id|account\s*(?:no|number)|iban)\b|(?:^|\s)(?:инн|фио|ф\.и\.о\.)/iu,
  ],
  [
    'address',
    /адрес|улиц[аы]|проспект|переулок|\b(?:address|street|avenue|postcode|postal|zip\s*code)\b|(?:^|\s)(?:ул|кв|пр-т|д)\s*[.:]\s*\S/iu,
  ],
  ['amount', /баланс|остаток|доступн[ао]|сумма|к\s*оплате|итого|\b(?:balance|available|total|amount)\b/iu],
  ['payment', /номер\s*карт|сч[её]т\s*№|\bcard\s*(?:no|number)\b/iu],
];
const EMAIL = /[a-z\d.!#$%&'*+/=?^_`{|}~-]@[a-z\d][a-z\d.-]{0,125}\.[a-z]{2}/i;
const CARD = /\d(?:[ -]?\d){12,18}/g;
const PHONE = /\+?\d[\d\s().-]{5,40}\d/g;

/** What of these kinds is named on one line often stands on the next. */
const LABELS: ReadonlySet<PrivateKind> = new Set<PrivateKind>(['identity', 'address', 'amount', 'payment']);

/** The places on a photo whose texts look private, each with a narrow rim. `width` and `height` are the photo's, in points. */
export function cleanCopyRegions(
  blocks: readonly { text: string; rect: PictureArea }[],
  width: number,
  height: number,
): CleanCopyRegion[] {
  if (!(Number.isFinite(width) && Number.isFinite(height) && width >= 1 && height >= 1)) return [];
  const lines = blocks.slice(0, MOST_BLOCKS).flatMap(({ text, rect: place }, index) => {
    const rect = normalizeCleanCopyRect(place);
    return rect && typeof text === 'string' ? [{ index, rect, kind: kindOf(text.slice(0, LONGEST_BLOCK)) }] : [];
  });
  const found = new Map<number, PrivateKind>();
  for (const { index, rect, kind } of lines) {
    if (!kind) continue;
    found.set(index, kind);
    if (!LABELS.has(kind)) continue;
    for (const other of lines) if (other.index !== index && isBelow(rect, other.rect)) found.set(other.index, kind);
  }
  const [across, along] = [Math.max(0.002, 5 / width), Math.max(0.002, 4 / height)];
  const regions = lines.flatMap(({ index, rect }): CleanCopyRegion[] => {
    const kind = found.get(index);
    if (!kind) return [];
    const { x, y, width, height } = rect;
    const rimmed = { x: x - across, y: y - along, width: width + 2 * across, height: height + 2 * along };
    return [{ id: `auto-${index}`, kind, rect: normalizeCleanCopyRect(rimmed)!, selected: true }];
  });
  return regions.slice(0, MOST_REGIONS);
}

function kindOf(text: string): PrivateKind | undefined {
  const named = WORDS.find(([, words]) => words.test(text));
  if (named) return named[0];
  if (EMAIL.test(text)) return 'email';
  if (text.match(CARD)?.some(isCardNumber)) return 'payment';
  const isPhone = (number: string) => {
    const { length } = digitsOf(number);
    return length >= 10 && length <= 15;
  };
  return text.match(PHONE)?.some(isPhone) ? 'phone' : undefined;
}

/** The next line of the same column. */
function isBelow(label: CleanCopyRect, { x, y, width }: CleanCopyRect): boolean {
  const gap = y - (label.y + label.height);
  const shared = Math.min(label.x + label.width, x + width) - Math.max(label.x, x);
  return gap >= -0.003 && gap <= Math.min(0.05, 1.6 * label.height) && shared > 0 && Math.abs(x - label.x) < 0.15;
}

/** The last digit of a card's number is made so that this sum is a multiple of ten. */
function isCardNumber(number: string): boolean {
  const digits = digitsOf(number);
  if (/^(\d)\1*$/.test(digits)) return false;
  const sum = [...digits].reverse().reduce((sum, digit, place) => {
    const value = Number(digit) * (place % 2 ? 2 : 1);
    return sum + (value > 9 ? value - 9 : value);
  }, 0);
  return sum % 10 === 0;
}

const digitsOf = (text: string) => text.replace(/\D/g, '');
