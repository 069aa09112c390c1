/*
 * Holds parsers of records from elsewhere to one rule: a sound record comes back equal, and
 * anything else is refused with a message that fits the parser. A single table drives this, with a
 * parser, a pattern for its failures and one sound value in each row. The damaged inputs are
 * derived from that value, first by replacing it as a whole and then by spoiling one member at a
 * time, so a new row gets the same treatment without further code. The states of a media download
 * are plain texts and have a test of their own.
 */
import { expect, test } from 'vitest';
import { parseAttachment, parseFilePart } from './attachment';
import { parseVideoFilePolicy } from './attachment-limits';
import { parseImageAlbum } from './image-album';
import { parseMediaDownload, parseProgressiveAttachment } from './progressive-preview';
import { parseSecureMedia } from './secure-media';
import { parseProfileCover, parseStatusStory } from './special-content';

const id = 'ab'.repeat(16);
const key = 'cd'.repeat(32);
/**
 * The rows are minimal but consistent within themselves: 'AA==' decodes to the one byte that the
 * file part is told to expect, and the status expires 86,400,000 ms, or 24 hours, after its
 * creation at 1.
 */
const sound: [name: string, parse: (value: unknown) => unknown, failure: RegExp, value: object][] = [
  [
    'attachment',
    parseAttachment,
    /вложение|фотографи|видео|Подпись/,
    {
      name: 'a.mp4',
      mime: 'video/mp4',
      bytes: 5,
      parts: 1,
      digest: key,
      kind: 'video',
      roundVideo: true,
      caption: 'b',
    },
  ],
  ['file part', value => parseFilePart(value, { bytes: 1 }, 0), /фрагмент/, { index: 0, base64: 'AA==' }],
  ['policy', parseVideoFilePolicy, /настройки/, { version: 1, revision: 1, maxFileBytes: 1 }],
  ['album', parseImageAlbum, /альбом/, { id, index: 1, count: 2 }],
  ['delivery', parseProgressiveAttachment, /превью/, { v: 1 }],
  ['status', parseStatusStory, /статус/, { id, createdAt: 1, expiresAt: 86_400_001 }],
  ['cover', parseProfileCover, /обложка/, { revision: id, updatedAt: 1, removed: true }],
  [
    'secure media',
    parseSecureMedia,
    /медиафайл/,
    { v: 3, id, room: key, senderDevice: id, bytes: 5, parts: 1, digest: key, key },
  ],
];

test.each(sound)('%s: whatever a peer sends is read whole or refused in plain words', (_, parse, failure, value) => {
  // A parser that gives a text can't equal its record. For such a one this only shows that it
  // doesn't throw.
  expect(typeof parse(value) === 'string' ? value : parse(value)).toEqual(value);
  const refused = (hostile: unknown) => expect(() => parse(hostile), JSON.stringify(hostile)).toThrow(failure);
  for (const hostile of [undefined, null, 0, 'text', [], [value], {}, Object.keys(value)]) refused(hostile);
  // The members stand in a prototype that came over the wire: none of them is the record's own.
  refused(JSON.parse(`{"__proto__":${JSON.stringify(value)}}`));
  for (const member of Object.keys(value)) {
    // Each of these has to be wrong for members of every type in the table: 2 ** 60 is an integer,
    // but beyond the safe ones. A row with a member that may hold one of them needs an exception
    // like the one below.
    for (const wrong of [null, [], {}, '\ud800', 2 ** 60, -1, 0.5, Number.NaN, 'x'.repeat(5000)]) {
      // A bare surrogate is a poor caption or name, but one that people may have.
      if (wrong === '\ud800' && (member === 'caption' || member === 'name')) continue;
      refused({ ...value, [member]: wrong });
    }
  }
});

test('a media download is absent, pending or failed', () => {
  expect([undefined, 'pending', 'failed'].map(parseMediaDownload)).toEqual([undefined, 'pending', 'failed']);
  expect(() => parseMediaDownload('done')).toThrow('Неверное состояние загрузки вложения.');
  expect(() => parseMediaDownload(null)).toThrow('Неверное состояние загрузки вложения.');
});
