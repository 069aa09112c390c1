/*
 * Feeds hand-built picture headers through the check for photos of others, which must go by the
 * bytes and refuse animations, although each data URL here says PNG.
 */
import { expect, test } from 'vitest';
import { isPublishedPhoto } from './profile-fields';

const WEBP = 'RIFF\x16\0\0\0WEBPVP8X\x0a\0\0\0';
const PNG = '\x89PNG\r\n\x1a\n\0\0\0\x0dIHDR\0\0\0\x10\0\0\0\x10\x08\x02\0\0\0\0\0\0\0';
/**
 * VP8X stores each side less one, in three little-endian bytes: 0x0f means 16.
 */
const sides = '\x0f\0\0\x0f\0\0';

test.each([
  ['a WebP', `${WEBP}\0\0\0\0${sides}`, true],
  ['a WebP that moves', `${WEBP}\x02\0\0\0${sides}`, false],
  ['a PNG', `${PNG}\0\0\0\0IDAT\0\0\0\0\0\0\0\0acTL`, true],
  ['a PNG that moves', `${PNG}\0\0\0\x01tEXt \0\0\0\0\0\0\0\x08acTL${'\0'.repeat(12)}`, false],
  ['a GIF that says it is a PNG', `GIF89a\x10\0\x10\0\0\0\0,\0\0\0\0\x10\0\x10\0\0`, false],
])('%s as the photo of somebody else', (_, letters, isShown) => {
  expect(isPublishedPhoto(`data:image/png;base64,${btoa(letters)}`)).toBe(isShown);
});
