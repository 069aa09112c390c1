import { abortError, raceAbort, throwIfAborted } from '@/basics/abort';
import { isHex, isRecord, isTextWithin } from '@/basics/record-checks';
import type { MediaCipher } from '@/core/formats/secure-media';
import { accountCryptoModule } from '@/native/account-crypto-module';
import { randomBytes } from '@/platform/random';
import { hex } from './codecs';
import { acquireNativeMediaCrypto } from './media-crypto-queue';
import type { SealedBox } from './sealed-packets';

const CANCELLED = 'Загрузка отменена.';
const MALFORMED = 'Неверный формат данных.';
const DAMAGED = 'Повреждённое содержимое общего чата.';
const NOT_AUTHENTIC = 'Проверка подлинности сообщения не пройдена. Сверьте ключи.';

const LONGEST_CIPHERTEXT = 1_400_000;
const LONGEST_BOX_TEXT = 1_400_160;
const LONGEST_CLEAR_TEXT = 700_000;

/** Seals a JSON value under a 32-byte key, away from the script thread. Its JSON text may take 699984 bytes. */
export async function sealGroupMediaPayload(value: unknown, keyHex: string, signal?: AbortSignal): Promise<SealedBox> {
  const text = JSON.stringify(value);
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

function parseBox(box: unknown): SealedBox {
  if (!isRecord(box) || !isTextWithin(box.nonce, 48, 48) || !isTextWithin(box.ciphertext, 0, LONGEST_CIPHERTEXT)) {
    throw new Error(DAMAGED);
  }
  const { nonce, ciphertext } = box;
  if (!isHex(nonce, 48) || ciphertext.length % 2 !== 0 || !ciphertext || !isHex(ciphertext, ciphertext.length)) {
    throw new Error(MALFORMED);
  }
  if (ciphertext.length < 32) throw new Error(NOT_AUTHENTIC);
  return { nonce, ciphertext };
}

async function runNative(
  operation: 'mediaSealSecretbox' | 'mediaOpenSecretbox',
  input: string,
  keyHex: string,
  longestResult: number,
  signal: AbortSignal | undefined,
): Promise<string> {
  throwIfAborted(signal, CANCELLED);
  if (!isHex(keyHex, 64)) throw new Error(MALFORMED);
  let stop: (() => Promise<void>) | undefined;
  const work = async () => {
    try {
      const release = acquireNativeMediaCrypto(input, operation === 'mediaSealSecretbox');
      try {
        const native = accountCryptoModule();
        const jobId = hex(randomBytes(16));
        stop = () => native.cancelLocalCrypto(jobId);
        return await native[operation](input, keyHex, jobId);
      } finally {
        release();
      }
    } catch (error) {
      throw readableFailure(error);
    }
  };
  const cancel = () => {
    // The caller has its failure already: whether the module stops early changes nothing for anybody.
    stop?.().catch(() => {});
  };
  signal?.addEventListener('abort', cancel, { once: true });
  try {
    const result = await raceAbort(work(), signal, CANCELLED);
    throwIfAborted(signal, CANCELLED);
    if (!isTextWithin(result, 0, longestResult)) throw new Error(DAMAGED);
    return result;
  } finally {
    signal?.removeEventListener('abort', cancel);
  }
}

/** The module tells its failures apart by words. */
function readableFailure(error: unknown): Error {
  const message = error instanceof Error ? error.message : String(error);
  if (message.includes('canceled') || message.includes('closed')) return abortError(CANCELLED);
  if (message.includes('authentication')) return new Error(NOT_AUTHENTIC);
  return new Error(message.includes('Invalid') ? DAMAGED : 'Не удалось проверить очередь отправки.');
}
