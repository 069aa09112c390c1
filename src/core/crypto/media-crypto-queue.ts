import { VOICE_MAX_CLEAR_BYTES } from '@/core/formats/voice-message';

const MOST_JOBS = 8;
const MOST_BYTES = 40 * 2 ** 20;
const MEDIA_MAX_CLEAR = 2 ** 21;

let jobs = 0;
let reservedBytes = 0;

/** The text of a box around `clear` bytes: hex of them and their authenticator, and the record around that. */
const boxLength = (clear: number) => (clear + 16) * 2 + 128;

/**
 * Admits one sealing or opening in the native crypto module, or fails at once: there is no waiting line. The caller
 * gives the place back with the returned function when the module has ended the job, also after it was cancelled.
 */
export function acquireNativeMediaCrypto(input: string, seal: boolean, voice = false): () => void {
  const longestClear = voice ? VOICE_MAX_CLEAR_BYTES : MEDIA_MAX_CLEAR;
  const limit = seal ? longestClear : boxLength(longestClear);
  if (typeof input !== 'string' || input.length > limit) throw new Error('Local crypto input too large');
  // The text itself, and its copies as bytes and hex while the module works on it.
  const bytes = 2 * input.length + Math.min(limit, 3 * input.length) * (seal ? 4 : 3) + 1024;
  if (jobs >= MOST_JOBS || bytes > MOST_BYTES - reservedBytes) throw new Error('Local crypto queue full');
  jobs++;
  reservedBytes += bytes;
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    jobs--;
    reservedBytes -= bytes;
  };
}
