/*
 * Pins down the rules by which media is compressed: whether a file needs it, to what size and bit
 * rate, and which result is accepted. The cases are mostly tables that sit on or just beside a
 * limit, built by changing one sound photo, film or set of facts. In some tables the expected
 * value may be a string, which then stands for the message of the error.
 */
import { expect, test } from 'vitest';
import type { Size } from '@/basics/fitted-size';
import type { NativeVideoFacts } from '@/native/media-module';
import {
  COMPATIBLE_MP4_MIME,
  DEFAULT_MEDIA_COMPRESSION_POLICY,
  MEDIA_COMPRESSION_ERRORS,
  type MediaCompressionPolicy,
  mediaCompressionPolicyForQuality,
} from '@/net/api/records/compression-policy';
import type { PhotoQuality, VideoQuality } from '@/net/api/records/media-quality';
import {
  chatVideoEncodingBudget,
  compatibleMp4Mime,
  compressionRequired,
  fitMediaDimensions,
  type MediaCompressionSource,
  selectChatVideoPlan,
  selectImageCompression,
  validateCompressedResult,
  validateMediaCompressionPolicy,
} from './compression-plans';

const videoPolicy = (video: VideoQuality) =>
  mediaCompressionPolicyForQuality({ version: 1, revision: 1, photo: 'standard', video }, 'video');
const photoPolicy = (photo: PhotoQuality) =>
  mediaCompressionPolicyForQuality({ version: 1, revision: 1, photo, video: '720p' }, 'image');
const photo: MediaCompressionSource = { name: 'a', mime: 'image/jpeg', bytes: 1_000_000, kind: 'image' };
const film: MediaCompressionSource = { name: 'a', mime: 'video/mp4', bytes: 10_000_000, kind: 'video' };
const { limit, unsupported, policy: wrongPolicy, 'not-smaller': notSmaller } = MEDIA_COMPRESSION_ERRORS;

// The arguments are width, height, longest edge, most pixels, evenness and short edge. The first
// case has exactly the 8,294,400 pixels allowed. In the second, 480 / 1080 is the tighter scale
// and gives a height of 853.3, which goes down to the even 852. The last shows that evenness can
// raise a size, to 2 × 2.
test.each<[Parameters<typeof fitMediaDimensions>, Size]>([
  [[3840, 2160, 1280, 8_294_400, true, 720], { width: 1280, height: 720 }],
  [[1080, 1920, 854, 8_294_400, true, 480], { width: 480, height: 852 }],
  [[4624, 3468, 1600, 25_000_000], { width: 1599, height: 1200 }],
  [[1, 1, 100, 8_294_400, true], { width: 2, height: 2 }],
])('%j fits as %j', (given, size) => {
  expect(fitMediaDimensions(...given)).toEqual(size);
});

test('every policy that a quality gives is sound, and a damaged one is refused before anything else', () => {
  for (const quality of ['original', '480p', '720p', '1080p'] as const) {
    validateMediaCompressionPolicy(videoPolicy(quality));
  }
  const { image, video } = DEFAULT_MEDIA_COMPRESSION_POLICY;
  // Each change breaks one rule: quality ends at 0.95, the frame rate must be whole, and the short
  // edge ends at 1080.
  for (const change of [
    { mode: 'maybe' },
    { maxInputBytes: 2 ** 31 },
    { image: { ...image, quality: 1 } },
    { video: { ...video, frameRate: 29.97 } },
    { video: { ...video, maxShortEdge: 1081 } },
    { video: undefined },
  ]) {
    const damaged = { ...DEFAULT_MEDIA_COMPRESSION_POLICY, ...change } as MediaCompressionPolicy;
    // A source of 0 bytes would fail with the limit error by itself, so getting the policy error
    // proves that the policy is checked first.
    expect(() => compressionRequired({ ...photo, bytes: 0 }, damaged)).toThrow(wrongPolicy);
  }
});

// 20,971,521 is one byte more than 20 × 1024 × 1024. HEIC passes and HEIF doesn't because the test
// names only HEIC as decodable. The film of 2 ** 31 bytes passes because a chat video is held to
// the larger source limit.
test.each<[Partial<MediaCompressionSource>, MediaCompressionPolicy, boolean | string]>([
  [{}, photoPolicy('standard'), true],
  [{}, photoPolicy('original'), false],
  [{ bytes: 20_971_521 }, photoPolicy('standard'), limit],
  [{ mime: 'image/gif' }, photoPolicy('standard'), unsupported],
  [{ mime: 'image/heic' }, photoPolicy('standard'), true],
  [{ mime: 'image/heif' }, photoPolicy('standard'), unsupported],
  [{ ...film, bytes: 2 ** 31 }, videoPolicy('720p'), true],
  [{ kind: 'file', mime: 'text/plain' }, photoPolicy('standard'), unsupported],
])('whether %j must be made smaller', (change, policy, expected) => {
  const ask = () => compressionRequired({ ...photo, ...change }, policy, ['image/heic']);
  if (typeof expected === 'string') expect(ask).toThrow(expected);
  else expect(ask()).toBe(expected);
});

// At 60 seconds the limit leaves about 13 million bits per second, so the policy's own rate
// decides. At 600 it leaves 1,314,215, less 128,000 for sound, which is 1,186,215. At 12,000 only
// 65,710 remain before sound, and taking that off falls below the lowest rate of 64,000.
test.each<[VideoQuality, number, number | string]>([
  ['1080p', 60, 3_500_000],
  ['1080p', 600, Math.floor((104_857_600 * 0.94 * 8) / 600) - 128_000],
  ['480p', 12_000, limit],
])('a video of %s and %i seconds fits into the limit', (quality, seconds, expected) => {
  const ask = () => chatVideoEncodingBudget(videoPolicy(quality), seconds).videoBitsPerSecond;
  if (typeof expected === 'string') expect(ask).toThrow(expected);
  else expect(ask()).toBe(expected);
});

const facts: NativeVideoFacts = {
  duration: 60,
  width: 1280,
  height: 720,
  hasAudio: true,
  compatibleMp4: true,
  frameRate: 24,
  videoBitsPerSecond: 1_500_000,
  audioBitsPerSecond: 96_000,
};

// The unchanged facts meet every condition, so that video leaves as it is. An incompatible MP4 has
// its own rate ignored and gets the policy's 1,800,000. An unknown audio rate forces encoding only
// when there is sound. At 854 × 480 the cap for small videos, 900,000, applies.
test.each<[Partial<NativeVideoFacts>, number, boolean]>([
  [{}, 1_500_000, false],
  [{ frameRate: 30 }, 1_500_000, true],
  [{ videoBitsPerSecond: 2_000_000 }, 1_800_000, true],
  [{ compatibleMp4: false }, 1_800_000, true],
  [{ audioBitsPerSecond: undefined }, 1_500_000, true],
  [{ audioBitsPerSecond: undefined, hasAudio: false }, 1_500_000, false],
  [{ width: 854, height: 480, videoBitsPerSecond: 1_500_000 }, 900_000, true],
])('a video with %j leaves with %i bits per second, encoded anew: %s', (change, rate, compress) => {
  const plan = selectChatVideoPlan(film, videoPolicy('720p'), { ...facts, ...change } as NativeVideoFacts);
  expect(plan).toEqual({ videoBitsPerSecond: rate, audioBitsPerSecond: 96_000, compress });
});

test('a photo leaves as it was picked when compressing it gained nothing', () => {
  const policy = photoPolicy('standard');
  const choose = (bytes: number, width: number) =>
    selectImageCompression(photo, { mime: 'image/jpeg', bytes }, policy, { width, height: 1000 });
  // An equal size gains nothing, so the source stays, unless its edge of 3000 is too long. One
  // byte less is already a gain.
  expect([choose(1_000_000, 1500), choose(1_000_000, 3000), choose(999_999, 1500)]).toEqual([
    'original',
    'compressed',
    'compressed',
  ]);
  // Without `mayBeLarger` an equal size is an error. The type is checked before the size, so 5
  // bytes of WebP still fail as unsupported.
  expect(() => validateCompressedResult(photo, { mime: 'image/jpeg', bytes: 1_000_000 }, policy)).toThrow(notSmaller);
  expect(() => validateCompressedResult(photo, { mime: 'image/webp', bytes: 5 }, policy)).toThrow(unsupported);
});

// The last two hex digits are the level times ten: 1F is 31 and 28 is 40, both allowed, while 2a
// is 42 and exceeds 41. Profile 58 isn't accepted, a repeated codec is refused, and an MP4 that
// names no codecs doesn't count as compatible.
test.each([
  [COMPATIBLE_MP4_MIME, true, true],
  ['video/mp4; codecs="AVC1.64001F, mp4a.40.2"', true, true],
  ['video/mp4;codecs=avc1.42E028', true, false],
  ['video/mp4;codecs=avc1.42E028', false, true],
  ['video/mp4;codecs=avc1.58001f', false, false],
  ['video/mp4;codecs=avc1.64002a', false, false],
  ['video/mp4;codecs=avc1.42E028,mp4a.40.2,mp4a.40.2', true, false],
  ['video/mp4;codecs=mp4a.40.2', true, false],
  ['video/mp4', false, false],
  ['video/webm;codecs=avc1.42E028', false, false],
])('whether every phone plays %s, with sound: %s', (mime, needsAudio, expected) => {
  expect(compatibleMp4Mime(mime, needsAudio)).toBe(expected);
});
