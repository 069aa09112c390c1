/*
 * Checks that the texts in which a spot on a photo travels can be read back. What a builder makes
 * goes to its matching parser, and slightly altered texts must then be refused, because a quote or
 * photo caption counts only if building it again gives the same text. Bad input makes the builders
 * throw, while the parsers answer undefined.
 */
import { expect, test } from 'vitest';
import {
  normalizePhotoPoint,
  parsePhotoPointComparisonCaption,
  parsePhotoPointPhotoCaption,
  parsePhotoPointQuote,
  photoPointComparisonCaption,
  photoPointFromPixels,
  photoPointPhotoCaption,
  photoPointQuestionContent,
  photoPointQuote,
} from './photo-point';

test('a spot is rounded and kept on the photo', () => {
  // Shares keep four decimals: 0.12345 rounds up to 0.1235, and 0.99995 reaches the edge, 1.
  expect(normalizePhotoPoint({ x: 0.12345, y: 0.99995 })).toEqual({ x: 0.1235, y: 1 });
  // 900 / 600 is 1.5 and -1 / 400 is below zero, so both are drawn back to the nearest edge.
  expect(photoPointFromPixels(900, -1, 600, 400)).toEqual({ x: 1, y: 0 });
  expect(photoPointFromPixels(1, 1, 0, 400)).toBeUndefined();
  for (const wrong of [
    { x: 1.0001, y: 0 },
    { x: Number.NaN, y: 0 },
    { x: 0, y: 0, photo: 0 },
    { x: '0', y: 0 },
  ]) {
    expect(() => normalizePhotoPoint(wrong as never)).toThrow('Invalid photo point.');
  }
});

test('quotes come back as they were built, in every language', () => {
  const point = { x: 0.1235, y: 1, photo: 1 } as const;
  expect(photoPointQuote('done', point, 'en')).toBe('✓ 📍 12.35%, 100.00% · Done [photo 2]');
  for (const language of ['ru', 'en', 'de', 'fr', 'it'] as const) {
    for (const kind of ['question', 'done'] as const) {
      expect(parsePhotoPointQuote(photoPointQuote(kind, point, language))).toEqual({ kind, point, language });
    }
  }
});

// "05.00" fits the pattern but is built again as "5.00"; "101.00" fits too, but 1.01 lies outside
// the photo.
test.each(['05.00%, 1.00% · Done', '5.0%, 1.00% · Done', '101.00%, 1.00% · Done', '5.00%, 1.00% · Finished'])(
  'a quote of another form is plain text: %s',
  text => expect(parsePhotoPointQuote(`✓ 📍 ${text}`)).toBeUndefined(),
);

test('a question is read only from the very caption that it makes', () => {
  const point = { x: 0.25, y: 0.5 };
  const caption = photoPointPhotoCaption(point, 'Where is\nit?', ' Keys ', 'fr');
  expect(parsePhotoPointPhotoCaption(caption)).toEqual({ point, language: 'fr', topic: 'Keys', text: 'Where is\nit?' });
  // The question is trimmed when the caption is rebuilt, so a trailing blank makes the two differ.
  expect(parsePhotoPointPhotoCaption(`${caption} `)).toBeUndefined();
  expect(parsePhotoPointPhotoCaption(caption.replace('\n', ' '))).toBeUndefined();
  // A heading with a blank at its end is no topic, and the whole text stays the question.
  expect(photoPointQuestionContent('📌 Keys \nWhere?')).toEqual({ text: '📌 Keys \nWhere?' });
  for (const [question, topic, language] of [
    ['', '', 'ru'],
    ['a', 'b'.repeat(81), 'ru'],
    ['a', 'b\nc', 'ru'],
    ['a'.repeat(3990), '', 'ru'],
    ['a', '', 'es'],
  ]) {
    expect(() => photoPointPhotoCaption(point, question!, topic, language as never)).toThrow('Invalid photo question.');
  }
});

test('a comparison names the message of the first photo', () => {
  const root = { author: 'ab'.repeat(32), id: '0'.repeat(32) };
  const caption = photoPointComparisonCaption(root);
  expect(parsePhotoPointComparisonCaption(caption)).toEqual(root);
  const nobody = '0'.repeat(64);
  for (const wrong of [caption.toUpperCase(), `${caption}\n`, caption.replace(root.author, nobody), null]) {
    expect(parsePhotoPointComparisonCaption(wrong)).toBeUndefined();
  }
  expect(() => photoPointComparisonCaption({ ...root, author: nobody })).toThrow('Invalid comparison root.');
});
