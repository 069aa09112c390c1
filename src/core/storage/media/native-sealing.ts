/*
 * Turns a JSON value into text sealed under the profile's history key, and back, by native jobs.
 * Both ways first check the signal and the key, then hold the text against a length limit, so that
 * a call refused there starts no job. Whatever a job throws reaches the caller either as an abort
 * error or as an error in words for the user.
 */
import { abortError, isAbortError, throwIfAborted } from '@/basics/abort';
import { isHex } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { runNativeJob } from '@/core/crypto/native-job';
import type { RandomSource } from '@/platform/random';

/**
 * Compared with `text.length`, which counts UTF-16 units: 64 * 1,048,576 - 80 = 67,108,784. A
 * Cyrillic letter counts as one here but takes two bytes in UTF-8.
 */
const MAX_CLEAR_LENGTH = 64 * 2 ** 20 - 80;
const MAX_SEALED_LENGTH = 128 * 2 ** 20;

const STOPPED = 'Операция отменена.';
const TOO_LARGE = 'История слишком большая для обработки. Данные сохранены.';
const FAILED = {
  encrypt: 'Не удалось сохранить историю. Данные не изменены.',
  decrypt: 'Не удалось прочитать локальную историю.',
};

/** `encryptLocal` away from the script thread. The random source is there for the same call form: the device draws the nonce. */
export async function encryptLocalAsync(
  value: unknown,
  identity: Identity,
  _random?: RandomSource | null,
  signal?: AbortSignal,
): Promise<string> {
  checkCall(identity, signal);
  const text = compactJson(value);
  if (text.length > MAX_CLEAR_LENGTH) throw new Error(TOO_LARGE);
  const sealed = await runJob('encrypt', text, identity.historyKey, signal);
  // `decryptLocalAsync` refuses anything longer, so such a text could be stored but not read back.
  if (sealed.length > MAX_SEALED_LENGTH) throw new Error(FAILED.encrypt);
  return sealed;
}

/** `decryptLocal` away from the script thread. */
export async function decryptLocalAsync(text: string, identity: Identity, signal?: AbortSignal): Promise<unknown> {
  checkCall(identity, signal);
  if (typeof text !== 'string' || text.length > MAX_SEALED_LENGTH) throw new Error(TOO_LARGE);
  const clear = await runJob('decrypt', text, identity.historyKey, signal);
  try {
    return JSON.parse(clear);
  } catch {
    throw new Error(FAILED.decrypt);
  }
}

function checkCall(identity: Identity, signal: AbortSignal | undefined): void {
  throwIfAborted(signal, STOPPED);
  if (!isHex(identity.historyKey, 64)) throw new Error('Ключ устройства повреждён.');
}

function compactJson(value: unknown): string {
  let text: string | undefined;
  try {
    text = JSON.stringify(value);
  } catch {
    // A cycle or a big integer: no JSON text either.
  }
  // `JSON.stringify` gives undefined without throwing for undefined, a function or a symbol, so
  // both ways of having no text end here.
  if (text === undefined) throw new Error(FAILED.encrypt);
  return text;
}

async function runJob(
  operation: 'encrypt' | 'decrypt',
  text: string,
  historyKey: string,
  signal: AbortSignal | undefined,
): Promise<string> {
  const name = operation === 'encrypt' ? 'localEncrypt' : 'localDecrypt';
  try {
    return await runNativeJob((module, id) => module[name](text, historyKey, id), signal, STOPPED);
  } catch (error) {
    // An abort goes on unchanged, so that callers can still tell it from a failure with
    // `isAbortError`.
    throw isAbortError(error) ? error : readableFailure(operation, error);
  }
}

function readableFailure(operation: 'encrypt' | 'decrypt', failure: unknown): Error {
  const words = failure instanceof Error ? failure.message : String(failure);
  if (words.includes('input too large')) return new Error(TOO_LARGE);
  if (words.includes('queue full')) return new Error('Дождитесь завершения работы с историей и повторите попытку.');
  // A cancel that the job reports only in words becomes an abort error too, not a failed
  // operation.
  if (words.includes('canceled')) return abortError(STOPPED);
  return new Error(FAILED[operation]);
}
