import { raceAbort, throwIfAborted } from '@/basics/abort';
import { type AccountCryptoModule, accountCryptoModule } from '@/native/account-crypto-module';
import { randomBytes } from '@/platform/random';
import { hex } from './codecs';

/**
 * Runs a job of the native crypto module. An abort ends the wait at once, with `cancelled`, and asks the module to stop: its
 * late answer is ignored.
 */
export async function runNativeJob(
  job: (module: AccountCryptoModule, id: string) => Promise<string>,
  signal: AbortSignal | undefined,
  cancelled: string,
): Promise<string> {
  const module = accountCryptoModule();
  const id = hex(randomBytes(16));
  const cancel = () => {
    module.cancelLocalCrypto(id).catch(() => {});
  };
  signal?.addEventListener('abort', cancel, { once: true });
  try {
    const result = await raceAbort(job(module, id), signal, cancelled);
    throwIfAborted(signal, cancelled);
    return result;
  } finally {
    signal?.removeEventListener('abort', cancel);
  }
}
