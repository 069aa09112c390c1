import { isTextWithin } from '@/basics/record-checks';

/** Marks that take no room. Some turn the direction of writing: with one, "photo-gpj.exe" reads "photo-exe.jpg". */
const HIDDEN_MARKS = /[\u061c\u200b\u200e\u200f\u2028-\u202e\u2060-\u2069\ufeff]/g;
/** A letter, digit or sign that is seen: some letters are only there to fill a place. */
const VISIBLE = /(?![\u115f\u1160\u2800\u3164\uffa0])[\p{L}\p{N}\p{P}\p{S}]/u;

/** A name without hidden marks and blanks around it; the empty text when nobody could see it. */
export function plainName(name: string): string {
  const plain = name.replace(HIDDEN_MARKS, '').trim();
  return VISIBLE.test(plain) ? plain : '';
}

/** A name or title that others have chosen: in one line, and without hidden marks. The empty text when nobody could see it. */
export function shownName(name: string): string {
  return plainName(name.replace(/[\0-\x1f\x7f]+/g, ' '));
}

/** Whether the name under which somebody is invited, or joins, is one that can be shown. */
export function isPersonName(value: unknown): value is string {
  return isTextWithin(value, 1, 40) && plainName(value) !== '' && !/[\0-\x1f\x7f]/.test(value);
}

/** The name of a file as people see it and other apps get it: never one that stands for a folder. */
export function plainFileName(name: string): string {
  const plain = plainName(name);
  return /[^.]/.test(plain) ? plain : 'file';
}
