import { useEffect, useState } from 'react';
import { clearRecoveryExports } from '@/account/vault/recovery-export';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { failureText } from '@/core/i18n/failure-text';
import { trimTemporaryCache } from '@/core/storage/cache/temporary-cache';
import { streamingVideoModule } from '@/native/streaming-video';
import { canKeepProfile } from '@/platform/storage-access';
import { useTask } from '@/ui/kit/hooks/use-task';

const FIRST_TRIM_MS = 1500;
const TRIM_EVERY_MS = 60_000;

export type ProfileSession = {
  isReady: boolean;
  /** A Russian text, or the empty one. */
  error: string;
  /** Rises with every change of the session: what belongs to one session is built anew for the next. */
  generation: number;
  retry(): void;
  isFinishing: boolean;
  /** Leaves the page of a deleted account. */
  finishDeletedProfile(): Promise<void>;
};

/** Opens the profile that the device holds, and follows its session from then on. */
export function useProfileSession(): ProfileSession {
  const [isReady, setReady] = useState(false);
  const [error, setError] = useState('');
  const [attempt, setAttempt] = useState(0);
  const [generation, setGeneration] = useState(0);
  const { isBusy: isFinishing, run } = useTask();

  useEffect(
    () =>
      nativeProfile.watch(() => {
        setReady(nativeProfile.ready());
        if (!nativeProfile.ready()) setError('Не удалось закончить сохранение профиля. Данные сохранены.');
        setGeneration(number => number + 1);
      }),
    [],
  );

  useEffect(() => {
    let isLatest = true;
    setError('');
    setReady(false);
    open(attempt > 0).then(
      () => isLatest && setReady(true),
      failure => isLatest && setError(failureText(failure)),
    );
    return () => {
      isLatest = false;
    };
  }, [attempt]);

  return {
    isReady,
    error,
    generation,
    retry: () => setAttempt(number => number + 1),
    isFinishing,
    finishDeletedProfile: () =>
      run(async () => {
        // It may be pressed again when all is done, and only the page is still to change.
        if (nativeProfile.signedOutProfile()?.deleted) await nativeProfile.finishDeletedProfile();
      }, setError),
  };
}

async function open(isRetry: boolean): Promise<void> {
  try {
    await clearRecoveryExports();
    // Work in the background may have opened it already in this process.
    if (isRetry || !nativeProfile.ready()) await nativeProfile.initialize();
  } catch (error) {
    if (await canKeepProfile()) throw error;
    throw new Error(
      'Браузер не даёт хранить здесь профиль. Откройте Rivu по адресу с https, в обычном, не приватном окне свежей версии браузера.',
    );
  }
}

/** Keeps the temporary cache within its limits, whatever the state of the profile. */
export function useCacheUpkeep(): void {
  useEffect(() => {
    let isRunning = false;
    const trim = async () => {
      if (isRunning) return;
      isRunning = true;
      // The next run tries again.
      await trimTemporaryCache().catch(() => {});
      isRunning = false;
    };
    const first = setTimeout(() => {
      void trim();
      void streamingVideoModule()
        .mediaV2TidyUp?.()
        .catch(() => {});
    }, FIRST_TRIM_MS);
    const others = setInterval(trim, TRIM_EVERY_MS);
    return () => {
      clearTimeout(first);
      clearInterval(others);
    };
  }, []);
}
