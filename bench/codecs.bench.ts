import { hex } from '@/core/crypto/codecs';
import { randomBytes } from '@/platform/random';
import { compare } from './compare';

const part = randomBytes(256 * 1024);

await compare('hex of a file part', {
  wanted: 3,
  baseline: () => Array.from(part, byte => byte.toString(16).padStart(2, '0')).join(''),
  candidate: () => hex(part),
});
