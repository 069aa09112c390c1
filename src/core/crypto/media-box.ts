import { abortError, isAbortError } from '@/basics/abort';
import { isHex, isRecord, isTextWithin } from '@/basics/record-checks';
import type { AccountCryptoModule } from '@/native/account-crypto-module';
import { runNativeJob } from './native-job';
import type { SealedBox } from './sealed-packets';

export const MEDIA_CANCELLED = 'Загрузка отменена.';
const MALFORMED = 'Неверный формат данных.';
const NOT_AUTHENTIC = 'Проверка подлинности сообщения не пройдена. Сверьте ключи.';

/** A box that the native module may open, or has sealed. `damaged` says what it is otherwise. */
export function parseMediaBox(box: unknown, longestCiphertext: number, damaged: string): SealedBox {
  if (!isRecord(box) || !isTextWithin(box.nonce, 48, 48) || !isTextWithin(box.ciphertext, 0, longestCiphertext)) {
    throw new Error(damaged);
  }
  const { nonce, ciphertext } = box;
  if (!isHex(nonce, 48) || ciphertext.length % 2 !== 0 || !ciphertext || !isHex(ciphertext, ciphertext.length)) {
    throw new Error(MALFORMED);
  }
  if (ciphertext.length < 32) throw new Error(NOT_AUTHENTIC);
  return { nonce, ciphertext };
}

/** What people read of a malformed input, and the words by which the module tells of one. */
export type MalformedInput = { readonly damaged: string; readonly words: RegExp };

/** Seals or opens media natively. The job keeps the room that `takeRoom` gives it until the module has let go of it. */
export function runMediaJob(
  job: (module: AccountCryptoModule, id: string) => Promise<string>,
  takeRoom: () => Promise<() => void>,
  malformed: MalformedInput,
  signal: AbortSignal | undefined,
): Promise<string> {
  const inRoom = async (module: AccountCryptoModule, id: string) => {
    try {
      const release = await takeRoom();
      try {
        return await job(module, id);
      } finally {
        release();
      }
    } catch (error) {
      throw readableFailure(error, malformed);
    }
  };
  return runNativeJob(inRoom, signal, MEDIA_CANCELLED);
}

/** The module tells its failures apart by words. */
function readableFailure(error: unknown, malformed: MalformedInput): Error {
  if (isAbortError(error)) return error as Error;
  const message = error instanceof Error ? error.message : String(error);
  const words = message.toLowerCase();
  if (words.includes('canceled') || words.includes('closed')) return abortError(MEDIA_CANCELLED);
  if (words.includes('authentication')) return new Error(NOT_AUTHENTIC);
  return new Error(malformed.words.test(message) ? malformed.damaged : 'Не удалось проверить очередь отправки.');
}
