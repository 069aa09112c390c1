/*
 * Checks what the parsers of recordings take and refuse, with and without the sound, and how the
 * recorder's container types become one of the three kept types.
 */
import { expect, test } from 'vitest';
import { parseVoice, parseVoiceMetadata, recordingMime, VOICE_MAX_BYTES } from './voice-message';

/**
 * Four base64 characters without padding hold exactly the 3 bytes, and the duration needn't be
 * whole.
 */
const voice = { mime: 'audio/ogg', duration: 1500.25, bytes: 3, base64: 'AAAA' };

test('a recording is taken without surplus members', () => {
  expect(parseVoice({ ...voice, extra: 1 })).toEqual(voice);
  expect(parseVoice({ ...voice, bytes: 1, base64: 'AA==' }).bytes).toBe(1);
  // 302,000 ms is the limit of 300,000 with the 2,000 that a late stop may add.
  expect(parseVoiceMetadata({ ...voice, duration: 302_000, bytes: VOICE_MAX_BYTES })).toEqual({
    mime: 'audio/ogg',
    duration: 302_000,
    bytes: VOICE_MAX_BYTES,
  });
});

test.each([
  null,
  { ...voice, mime: 'audio/mpeg' },
  { ...voice, duration: 0 },
  { ...voice, duration: 302_000.5 },
  { ...voice, duration: Number.NaN },
  { ...voice, bytes: 0, base64: '' },
  { ...voice, bytes: VOICE_MAX_BYTES + 1 },
  { ...voice, bytes: 1, base64: 'AAA=' },
  { ...voice, base64: 'AAA=' },
  { ...voice, base64: 'A=AA' },
  { ...voice, base64: 'AAA\n' },
  { ...voice, base64: ['AAAA'] },
])('a damaged recording %# is refused', value => {
  expect(() => parseVoice(value)).toThrow('Повреждённое голосовое сообщение.');
});

test('the recorder names its container in many ways', () => {
  expect(recordingMime([' Video/MP4 ;codecs="mp4a"'])).toBe('audio/mp4');
  // `video/webm` isn't in the table, so the search goes on to the next type.
  expect(recordingMime(['video/webm', 'audio/ogg'])).toBe('audio/ogg');
  // A plain object would find an inherited member under this name; the `Map` finds nothing.
  expect(() => recordingMime(['constructor'])).toThrow('Браузер вернул неподдерживаемый формат аудиозаписи.');
});
