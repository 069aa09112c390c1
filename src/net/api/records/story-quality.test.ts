import { expect, test } from 'vitest';
import { DEFAULT_MEDIA_COMPRESSION_POLICY as usual } from './compression-policy';
import { type StoryQuality, storyCapturePolicy, storyCompressionPolicy } from './story-quality';

const MiB = 2 ** 20;
const story = (change: Partial<StoryQuality>): StoryQuality => ({
  version: 1,
  revision: 1,
  photo: 'original',
  video: 'original',
  ...change,
});

test.each([
  ['original', 'disabled', {}],
  ['1280', 'required', { quality: 0.78, maxEdge: 1280 }],
  ['1600', 'required', { quality: 0.78, maxEdge: 1600 }],
  ['2560', 'required', { quality: 0.9, maxEdge: 2560 }],
] as const)('a story photo of quality %s', (photo, mode, image) => {
  expect(storyCompressionPolicy(story({ photo }), 'image')).toEqual({
    ...usual,
    mode,
    image: { ...usual.image, ...image },
    video: { ...usual.video, maxDurationSeconds: 60 },
  });
});

test.each([
  ['original', 'disabled', {}],
  ['480p', 'required', { maxEdge: 854, maxShortEdge: 480, videoBitsPerSecond: 900_000 }],
  ['720p', 'required', { maxEdge: 1280, maxShortEdge: 720, videoBitsPerSecond: 1_800_000 }],
  [
    '1080p',
    'required',
    { maxEdge: 1920, maxShortEdge: 1080, videoBitsPerSecond: 3_500_000, audioBitsPerSecond: 128_000 },
  ],
] as const)('a story video of quality %s', (video, mode, plan) => {
  const mime = mode === 'required' ? 'video/mp4;codecs=avc1.42E028,mp4a.40.2' : usual.video.mime;
  expect(storyCompressionPolicy(story({ video }), 'video')).toEqual({
    ...usual,
    mode,
    maxInputBytes: 100 * MiB,
    maxOutputBytes: 20 * MiB,
    video: { ...usual.video, mime, ...plan, maxDurationSeconds: 60 },
  });
});

test('what the user wants to send as it is stays so; the camera has a size all the same', () => {
  expect(storyCompressionPolicy(story({ photo: '2560' }), 'image', true)).toMatchObject({
    mode: 'disabled',
    image: { maxEdge: 2560 },
  });
  expect(storyCompressionPolicy(story({ video: '480p' }), 'video', true).mode).toBe('disabled');
  expect(storyCapturePolicy(story({}), 'image').image).toMatchObject({ maxEdge: 3840, quality: 0.92 });
  expect(storyCapturePolicy(story({}), 'video').video).toEqual({
    ...usual.video,
    maxEdge: 1920,
    videoBitsPerSecond: 3_500_000,
    maxDurationSeconds: 60,
  });
  expect(() => storyCompressionPolicy(story({ revision: 0 }), 'image')).toThrow('Неверные настройки качества историй.');
  expect(() => storyCompressionPolicy(story({}), 'audio' as 'image')).toThrow('Сжатие этого файла недоступно');
});
