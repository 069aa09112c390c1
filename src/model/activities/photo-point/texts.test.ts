/*
 * Checks the quoted line that carries a decision: `photoPointActionQuote` writes it,
 * `parsePhotoPointAction` reads it back. Decisions must survive that round trip, and bad input
 * must throw instead of being written. Damaged lines must parse to nothing, yet still be
 * recognised by their tag.
 */
import { expect, test } from 'vitest';
import { readableText } from '../packet-text';
import { looksLikePhotoPointAction, parsePhotoPointAction, photoPointActionQuote } from './texts';

const point = { x: 0.1235, y: 1, photo: 1 } as const;
const root = { author: 'ab'.repeat(32), id: '0'.repeat(32) };
const previous = 'c'.repeat(32);

test('decisions are read back in every language', () => {
  const quote = photoPointActionQuote('agree', { x: 0.1, y: 0.2 }, root, 'en', previous);
  // Naming an earlier agreement is what makes this version 2; the same action without one is
  // written as version 1.
  expect(quote).toBe(`✓ 📍 10.00%, 20.00% · Done\n[rivu.photo-point.v2:agree:${root.author}:${root.id}:${previous}]`);
  // So it is shown where the photo isn't here any more.
  expect(readableText(quote)).toBe('✓ 📍 10.00%, 20.00% · Done');
  for (const language of ['ru', 'en', 'de', 'fr', 'it'] as const) {
    for (const kind of ['agree', 'finish', 'remove'] as const) {
      expect(parsePhotoPointAction(photoPointActionQuote(kind, point, root, language))).toEqual({
        kind,
        root,
        point,
        language,
      });
    }
    // `withdraw` exists in version 2 alone and needs the earlier id, so it can't join the loop
    // above.
    const withdrawal = photoPointActionQuote('withdraw', point, root, language, previous);
    expect(parsePhotoPointAction(withdrawal)).toMatchObject({ kind: 'withdraw', previousAgreementId: previous });
  }
});

test('a decision that nobody could read is not written', () => {
  // The cast lets values through that the types forbid, such as the unknown action `like`.
  const write = photoPointActionQuote as (...values: unknown[]) => string;
  for (const values of [
    ['withdraw', point, root, 'ru'],
    ['finish', point, root, 'ru', previous],
    ['agree', point, root, 'ru', 'C'.repeat(32)],
    ['agree', point, root, 'es'],
    ['like', point, root, 'ru'],
    ['agree', point, { ...root, author: '0'.repeat(64) }, 'ru'],
  ]) {
    expect(() => write(...values)).toThrow('Invalid photo decision.');
  }
});

const agreement = photoPointActionQuote('agree', point, root, 'ru');
// The last sample fails by length: 400 ticks and a tag line of 125 characters exceed the limit of
// 500.
test.each([
  `${agreement}\n`,
  `\n${agreement}`,
  agreement.toUpperCase(),
  agreement.replace('v1', 'v2'),
  agreement.replace('agree', 'withdraw'),
  agreement.replace('✓ ', ''),
  agreement.replace('Готово', 'Готов'),
  agreement.replace(root.author, '0'.repeat(64)),
  agreement.replace(']', `:${previous}]`),
  `${'✓'.repeat(400)}${agreement}`,
])('a damaged decision is none, and shows that it was meant as one (%#)', text => {
  expect(parsePhotoPointAction(text)).toBeNull();
  // The tag search is case-sensitive, so the upper-case sample is found only after lowering.
  expect(looksLikePhotoPointAction(text.toLowerCase())).toBe(true);
});
