import { pause } from '@/basics/pause';
import { createSlots } from '@/basics/slots';
import { VOICE_MAX_CLEAR_BYTES } from '@/core/formats/voice-message';
import { MEDIA_CANCELLED } from './media-box';

const MOST_JOBS = 8;
const MOST_BYTES = 40 * 2 ** 20;
const MEDIA_MAX_CLEAR = 2 ** 21;
const ROOM_PAUSE_MS = 20;

const takeTurn = createSlots(1);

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

/**
 * The same, for whoever can wait. The whole app shares the memory for such jobs, and a long recording alone takes nearly all of
 * it. Who finds too little left waits for it, and those who come later stay behind: else a recording would never come while
 * photos do.
 */
export async function mediaCryptoRoom(
  input: string,
  seal: boolean,
  voice: boolean,
  signal: AbortSignal = new AbortController().signal,
): Promise<() => void> {
  const leave = await takeTurn(signal, MEDIA_CANCELLED);
  try {
    for (;;) {
      try {
        return acquireNativeMediaCrypto(input, seal, voice);
      } catch (error) {
        if (!(error instanceof Error && error.message.includes('queue full'))) throw error;
      }
      await pause(ROOM_PAUSE_MS, signal, MEDIA_CANCELLED);
    }
  } finally {
    leave();
  }
}
