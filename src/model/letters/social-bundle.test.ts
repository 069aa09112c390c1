/*
 * Builds bundles from small media and then spoils their descriptions, to hold buildSocialBundle
 * and parseSocialBundle to one layout: each item starts where the one before ended, and the last
 * ends with the file. The later tests cover the size limits of round videos and the waveform of a
 * recording.
 */
import { expect, test } from 'vitest';
import { buildSocialBundle, isEnvelopeReel, parseSocialBundle } from './social-bundle';
import { addVoiceWaveformSample, emptyVoiceWaveform, voiceSampleAmplitude } from './voice-waveform';

/**
 * A constant in place of a hash, so nothing here depends on the digest matching the bytes.
 */
const digest = async () => 'a'.repeat(64);
const note = { name: 'note.txt', mime: 'text/plain', kind: 'file', data: Uint8Array.of(1, 2) } as const;
const song = {
  name: 'song.mp3',
  mime: 'audio/mpeg',
  kind: 'audio',
  duration: 1000,
  waveform: emptyVoiceWaveform(),
  data: Uint8Array.of(3),
} as const;
/**
 * Has no `videoShape`, so only the name with its 13 digits makes it a round video.
 */
const reel = { name: `video-message-${'1'.repeat(13)}.mp4`, mime: 'video/mp4', kind: 'video' } as const;

test('the media of a letter lie one behind the other in its file', async () => {
  const { attachment, bundle } = await buildSocialBundle([note, song], digest);
  expect([...attachment.bytes]).toEqual([1, 2, 3]);
  expect(attachment.meta).toMatchObject({ name: 'Вложения конверта.roda', kind: 'file', bytes: 3, parts: 1 });
  expect(bundle).toMatchObject([
    { name: 'note.txt', bytes: 2, offset: 0 },
    { name: 'song.mp3', bytes: 1, offset: 2, duration: 1000 },
  ]);
  // Of drafts that were begun when such a sound couldn't leave.
  const rare = await buildSocialBundle([{ ...note, name: 'grandma.amr', mime: 'audio/amr', kind: 'audio' }], digest);
  expect(rare.bundle).toMatchObject([{ name: 'grandma.amr', kind: 'file' }]);
  const empty = await buildSocialBundle([{ ...note, data: new Uint8Array() }], digest);
  // An empty file is allowed: the offset ends at 0, which equals the total.
  expect(empty.bundle).toMatchObject([{ bytes: 0, offset: 0 }]);
  // One below and one above the permitted 1 to 10 items.
  for (const items of [[], Array(11).fill(note)]) {
    await expect(buildSocialBundle(items, digest)).rejects.toThrow('До 10 вложений, не более 100 МБ вместе.');
  }
});

const DAMAGED = 'Повреждённый элемент конверта.';

// The number picks the item to change. With `bytes: 1` the first item is still valid, but the
// second is then expected at offset 1 and lies at 2. With `bytes: 0` the second passes by itself,
// and only the sum of 2 against 3 gives it away.
test.each([
  [0, { offset: 1 }, DAMAGED],
  [0, { bytes: 1 }, DAMAGED],
  [0, { duration: 5 }, DAMAGED],
  [0, { videoShape: 'round' }, DAMAGED],
  [0, { name: '../note.txt' }, 'Повреждённое вложение.'],
  [1, { bytes: 0 }, 'Размер вложений не совпадает с конвертом.'],
  [1, { mime: 'audio/opus' }, 'Неподдерживаемый формат аудио.'],
  [1, { duration: 302_001 }, DAMAGED],
  [1, { waveform: [1.5, ...emptyVoiceWaveform().slice(1)] }, DAMAGED],
  [1, { waveform: emptyVoiceWaveform().slice(1) }, DAMAGED],
])('a list that does not fit the file is refused (%#)', async (place, change, failure) => {
  const { attachment, bundle } = await buildSocialBundle([note, song], digest);
  const items = bundle.map((item, index) => (index === place ? { ...item, ...change } : item));
  expect(() => parseSocialBundle(items, attachment.meta)).toThrow(failure);
});

test('round videos have the limit of files, and older ones are known by their name', async () => {
  const { attachment } = await buildSocialBundle([note], digest);
  // One byte more than 20 MiB: too much for a round video, allowed for one marked as original. The
  // mark outweighs the name.
  const bytes = 20 * 2 ** 20 + 1;
  const file = { ...attachment.meta, bytes };
  expect(() => parseSocialBundle([{ ...reel, bytes, offset: 0 }], file)).toThrow(DAMAGED);
  expect(parseSocialBundle([{ ...reel, bytes, offset: 0, videoShape: 'original' }], file)).toHaveLength(1);
  // Takes out only the first digit, which leaves 12 and no longer fits the pattern.
  expect(isEnvelopeReel({ ...reel, name: reel.name.replace('1', '') })).toBe(false);
  expect(isEnvelopeReel({ kind: 'video', name: 'sea.mp4', videoShape: 'round' })).toBe(true);
});

test('a recording draws itself while it plays', () => {
  const waveform = emptyVoiceWaveform();
  // Half of the duration falls on place 18. The quieter sample there changes nothing, a position
  // past the end goes to place 35, and a duration of 0 is refused.
  expect(addVoiceWaveformSample(waveform, 500, 1000, 0.4)).toBe(true);
  expect(addVoiceWaveformSample(waveform, 500, 1000, 0.3)).toBe(false);
  expect(addVoiceWaveformSample(waveform, 1200, 1000, 0.2)).toBe(true);
  expect(addVoiceWaveformSample(waveform, 0, 0, 1)).toBe(false);
  expect([waveform[18], waveform[35]]).toEqual([0.4, 0.2]);
  // The expected value is the square root of 0.5, the size of both valid frames; the NaN is left
  // out of the reckoning.
  expect(voiceSampleAmplitude([{ frames: [0.5, -0.5, Number.NaN] }])).toBeCloseTo(Math.SQRT1_2);
  expect(voiceSampleAmplitude([{ frames: [Number.NaN] }])).toBeUndefined();
});
