import { abortError, throwIfAborted } from '@/basics/abort';
import { mediaModule } from '@/native/media-module';
import { MEDIA_COMPRESSION_ERRORS } from '@/net/api/records/compression-policy';

export const CANCELLED = MEDIA_COMPRESSION_ERRORS.cancelled;
let lastRun = 0;

/** Runs one preparation of the native module: an abort stops it there, and is told whatever the module says then. */
export async function runNative<Result>(
  signal: AbortSignal,
  prepare: (key: string) => Promise<Result>,
): Promise<Result> {
  throwIfAborted(signal, CANCELLED);
  const key = `${Date.now()}-${++lastRun}`;
  const cancel = () =>
    void mediaModule()
      .cancel(key)
      .catch(() => {});
  signal.addEventListener('abort', cancel);
  try {
    const result = await prepare(key);
    throwIfAborted(signal, CANCELLED);
    return result;
  } catch (error) {
    throw signal.aborted ? abortError(CANCELLED) : error;
  } finally {
    signal.removeEventListener('abort', cancel);
  }
}
