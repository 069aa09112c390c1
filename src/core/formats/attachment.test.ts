/*
 * Checks the rules for attachment records, the measuring of stored parts, the texts shown for
 * captions and sizes, and the server's limit for large videos. `record` builds a sound attachment,
 * and the cases change one or two members of it, so that a refusal can be traced to that change.
 * Tests that expect translated words set the language first, because it is shared state outside
 * the functions under test.
 */
import { expect, test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { attachmentCaption, attachmentLabel, cachedFilePart, fileSize, parseAttachment } from './attachment';
import { assertLargeVideoPolicy, ENVELOPE_BUNDLE_MIME } from './attachment-limits';
import { photoPointComparisonCaption, photoPointPhotoCaption } from './photo-point';

const MIB = 2 ** 20;
const PART = 262_144;

function record(kind: 'image' | 'video' | 'file', changes: object = {}) {
  const mime = { image: 'image/png', video: 'video/mp4', file: '' }[kind];
  const value = { name: 'a b.c', mime, bytes: 1, digest: 'ab'.repeat(32), kind, ...changes };
  // The part count follows the changed size, so a case can alter `bytes` alone and stay
  // consistent. As `value` is spread last, a case that gives its own `parts` overrides the count.
  return { parts: Math.max(1, Math.ceil(value.bytes / PART)), ...value };
}

// A row without a message must come back unchanged. The sizes lie on the limits: 20 MiB for files
// and round videos, 100 MiB for other videos and envelopes. One full part of 262,144 bytes needs a
// count of 1, so 2 is refused. The long caption has 4,001 characters and would shrink to one if it
// were trimmed before it is measured.
test.each([
  ['an empty file', record('file', { bytes: 0 }), undefined],
  ['a part count that is one off', record('file', { bytes: PART, parts: 2 }), 'Повреждённое вложение.'],
  ['the largest file', record('file', { bytes: 20 * MIB }), undefined],
  ['a file above it', record('file', { bytes: 20 * MIB + 1 }), 'Повреждённое вложение.'],
  ['the largest envelope', record('file', { bytes: 100 * MIB, mime: ENVELOPE_BUNDLE_MIME }), undefined],
  ['the largest video', record('video', { bytes: 100 * MIB }), undefined],
  ['a round video as large', record('video', { bytes: 100 * MIB, roundVideo: true }), 'Повреждённое вложение.'],
  ['a video marked as not round', record('video', { roundVideo: false }), 'Неверное видеосообщение.'],
  ['a round photo', record('image', { roundVideo: true }), 'Неверное видеосообщение.'],
  ['a photo of another type', record('image', { mime: 'image/jpg' }), 'Неподдерживаемый формат фотографии.'],
  ['a video of another type', record('video', { mime: 'image/png' }), 'Неподдерживаемый формат видео.'],
  ['a path as name', record('file', { name: '../a' }), 'Повреждённое вложение.'],
  ['a name of blanks', record('file', { name: '  ' }), 'Повреждённое вложение.'],
  ['the longest name', record('file', { name: 'n'.repeat(180) }), undefined],
  ['a longer one', record('file', { name: 'n'.repeat(181) }), 'Повреждённое вложение.'],
  [
    'a caption that is too long before it is trimmed',
    record('file', { caption: `a${' '.repeat(4000)}` }),
    'Подпись не должна превышать 4 000 символов.',
  ],
  ['an album of videos', record('video', { album: {} }), 'Неверный альбом фотографий.'],
])('%s', (_, value, failure) => {
  if (failure) expect(() => parseAttachment(value)).toThrow(failure);
  else expect(parseAttachment(value)).toEqual(value);
});

test('captions are trimmed, and members that nobody asked for are dropped', () => {
  const plain = record('file');
  expect(parseAttachment({ ...plain, caption: ' hi ', surplus: 1 })).toEqual({ ...plain, caption: 'hi' });
  // A caption of blanks leaves no member behind, not even one that is `undefined`.
  expect(parseAttachment({ ...plain, caption: '  ' })).not.toHaveProperty('caption');
});

// Invisible characters go, and a name of which nothing useful is left becomes `file`. The joiner
// inside an emoji stays, as it is part of what people see.
test.each([
  ['photo-\u202egpj.exe', 'photo-gpj.exe'],
  ['\u200b..', 'file'],
  ['\u3164', 'file'],
  ['👩\u200d🚀.png', '👩\u200d🚀.png'],
])('no file passes for another one by its name (%j)', (name, shown) => {
  expect(parseAttachment(record('file', { name })).name).toBe(shown);
});

test('a stored part counts only with the right index, alphabet and length', () => {
  // One byte more than a full part: index 1 holds a single byte, which is `AA==` in base64, and
  // index 2 lies past the end and holds nothing.
  const file = { bytes: PART + 1 };
  expect(cachedFilePart({ index: 1, base64: 'AA==' }, file, 1)).toBe('AA==');
  expect(cachedFilePart({ index: 2, base64: '' }, file, 2)).toBe('');
  // `AAA=` and `AAAA` are sound base64 but stand for two and three bytes. The others are
  // malformed; the last one begins with a Cyrillic letter that looks like the Latin one.
  const wrong = [{ index: 0, base64: 'AA==' }, ...['AAA=', 'AAAA', 'A===', 'AA=', '=AA=', 'А===']];
  for (const part of wrong) {
    expect(cachedFilePart(typeof part === 'string' ? { index: 1, base64: part } : part, file, 1)).toBeUndefined();
  }
});

test('people read what a photo asks, not how it is written', () => {
  applyLanguage('ru');
  const point = { x: 0.5, y: 0.5 };
  const titled = photoPointPhotoCaption(point, 'Where?', 'Keys', 'en');
  // Without a topic the heading comes from the language stored in the caption, here German,
  // although the app is set to Russian.
  const untitled = photoPointPhotoCaption(point, 'Wo?', '', 'de');
  expect(attachmentCaption({ caption: titled })).toBe('Keys — Where?');
  expect(attachmentCaption({ caption: untitled })).toBe('Zeig mir wo — Wo?');
  const comparison = photoPointComparisonCaption({ id: '1'.repeat(32), author: '2'.repeat(64) });
  expect(attachmentCaption({ caption: comparison })).toBe('Покажи где · 2');
  // The label fills the first line and the packet follows a blank line. What a person wrote lies
  // between them and may have several lines.
  const step = (words: string) => `◉ Challenge entry${words}\n\n[RIVU:CHALLENGE:1]{"v":1}`;
  expect(['', '\nMy\nsunset'].map(words => attachmentCaption({ caption: step(words) }))).toEqual(['', 'My\nsunset']);
  expect(attachmentLabel({ kind: 'image', name: 'a.png' })).toBe('Фото');
  expect(attachmentLabel({ kind: 'file', name: 'a.txt' })).toBe('a.txt');
});

// Kilobytes are rounded up, so 1,025 bytes read as 2, and one byte below a mebibyte still reads as
// 1024 instead of changing the unit.
test.each([
  [1023, '1023 Б'],
  [1024, '1 КБ'],
  [1025, '2 КБ'],
  [MIB - 1, '1024 КБ'],
  [MIB, '1.0 МБ'],
])('%d bytes read as %s', (bytes, text) => {
  applyLanguage('ru');
  expect(fileSize(bytes)).toBe(text);
});

test('a large video is sent only within what the server allows the account', async () => {
  const policy = { version: 1, revision: 3, maxFileBytes: 50 * MIB };
  await assertLargeVideoPolicy(async () => policy, 50 * MIB);
  await expect(assertLargeVideoPolicy(async () => policy, 50 * MIB + 1)).rejects.toThrow('лимит вашего аккаунта');
  // The status sits on the error itself, where `assertLargeVideoPolicy` looks for it. 404 turns
  // into the request to update the server, while 500 must pass through unchanged.
  const failing = (status: number) => async () => {
    throw Object.assign(new Error('HTTP'), { status });
  };
  await expect(assertLargeVideoPolicy(failing(404), 1)).rejects.toThrow('требуется обновление сервера Rivu');
  await expect(assertLargeVideoPolicy(failing(500), 1)).rejects.toThrow('HTTP');
});
