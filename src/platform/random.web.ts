import type { RandomSource } from './random';

// One call gives at most 65536 bytes.
const MOST_AT_ONCE = 65536;

export const randomBytes: RandomSource = count => {
  const bytes = new Uint8Array(count);
  for (let start = 0; start < count; start += MOST_AT_ONCE) {
    crypto.getRandomValues(bytes.subarray(start, start + MOST_AT_ONCE));
  }
  return bytes;
};
