/*
 * Seals JSON values into boxes and opens them again by way of the native module. Both directions
 * turn their input into JSON text and pass it to `runNative`, which checks the key, has the job
 * run within the shared queue's room and limits the length of the result. Boxes go through
 * `parseBox` whether they come from a caller or from the module.
 */
import { throwIfAborted } from '@/basics/abort';
import { isHex, isTextWithin } from '@/basics/record-checks';
import type { MediaCipher } from '@/core/formats/secure-media';
import { MEDIA_CANCELLED, parseMediaBox, runMediaJob } from './media-box';
import { mediaCryptoRoom } from './media-crypto-queue';
import type { SealedBox } from './sealed-packets';

const DAMAGED = 'Повреждённое содержимое общего чата.';

/**
 * A failure of the module whose message contains `Invalid`, with the capital, is reported as
 * damaged content.
 */
const MALFORMED = { damaged: DAMAGED, words: /Invalid/ };

/**
 * Counted in hex digits: 699984 bytes of text and a 16-byte tag make 700000 bytes, two digits
 * each.
 */
const LONGEST_CIPHERTEXT = 1_400_000;
/**
 * Leaves 160 characters for the nonce, the field names and the punctuation of the box's JSON.
 */
const LONGEST_BOX_TEXT = 1_400_160;
const LONGEST_CLEAR_TEXT = 700_000;

/** Seals a JSON value under a 32-byte key, away from the script thread. Its JSON text may take 699984 bytes. */
export async function sealGroupMediaPayload(value: unknown, keyHex: string, signal?: AbortSignal): Promise<SealedBox> {
  const text = JSON.stringify(value);
  // `JSON.stringify` gives `undefined` for a value such as `undefined` or a function.
  if (text === undefined) throw new Error(DAMAGED);
  const sealed = await runNative('mediaSealSecretbox', text, keyHex, LONGEST_BOX_TEXT, signal);
  try {
    return parseBox(JSON.parse(sealed));
  } catch {
    throw new Error(DAMAGED);
  }
}

/** The value that was sealed. Its shape is the caller's to check. */
export async function openGroupMediaPayload(box: unknown, keyHex: string, signal?: AbortSignal): Promise<unknown> {
  // Stands outside the `try`, so a malformed box keeps the failure that `parseBox` gives it.
  const text = JSON.stringify(parseBox(box));
  const clear = await runNative('mediaOpenSecretbox', text, keyHex, LONGEST_CLEAR_TEXT, signal);
  try {
    return JSON.parse(clear);
  } catch {
    throw new Error(DAMAGED);
  }
}

/** Seals and opens the parts of secure media in the native module. */
export const secureMediaCipher: MediaCipher = { seal: sealGroupMediaPayload, open: openGroupMediaPayload };

const parseBox = (box: unknown) => parseMediaBox(box, LONGEST_CIPHERTEXT, DAMAGED);

async function runNative(
  operation: 'mediaSealSecretbox' | 'mediaOpenSecretbox',
  input: string,
  keyHex: string,
  longestResult: number,
  signal: AbortSignal | undefined,
): Promise<string> {
  throwIfAborted(signal, MEDIA_CANCELLED);
  if (!isHex(keyHex, 64)) throw new Error('Неверный формат данных.');
  // Passed on as a function, so no room is asked for until the signal and the key have been
  // checked.
  const takeRoom = () => mediaCryptoRoom(input, operation === 'mediaSealSecretbox', false, signal);
  const result = await runMediaJob((module, id) => module[operation](input, keyHex, id), takeRoom, MALFORMED, signal);
  if (!isTextWithin(result, 0, longestResult)) throw new Error(DAMAGED);
  return result;
}
