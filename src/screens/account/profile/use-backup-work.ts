import { useEffect, useRef, useState } from 'react';
import type { BackupWatch } from '@/account/backup/archive-reader';
import { keepScreenAwake } from '@/platform/screen-awake';
import { useHub } from '@/screens/shell/messenger-context';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';

/** How far the work is that is under way. Nobody can stop one that has begun to change the device. */
export type BackupProgress = { readonly share: number; readonly cancel?: (() => void) | undefined };

export type BackupWork = ReturnType<typeof useBackupWork>;

/** What is done with backups, one thing at a time, and not beside a call. The longer work ends with its card. */
export function useBackupWork() {
  const isOnCall = useHub(hub => hub?.calls.active !== undefined);
  const isCallChanging = useHub(hub => hub?.calls.upgrading !== undefined);
  const [progress, setProgress] = useState<BackupProgress>();
  const [notice, say] = useNotice();
  const { isBusy, run } = useTask();
  const control = useRef(new AbortController());
  useEffect(() => () => control.current.abort(), []);
  const isDisabled = isBusy || isOnCall || isCallChanging;

  return {
    isOnCall,
    isBusy,
    isDisabled,
    progress,
    notice,
    say,
    run(task: () => Promise<void>) {
      if (!isDisabled) void run(task, say);
    },
    /** `finish` gets what came of the work, unless that was cancelled, which can be done until `committed` is reached. */
    runLong<Result>(
      task: (watch: BackupWatch) => Promise<Result>,
      finish: (result: Result) => void = () => {},
      committed = 1,
    ) {
      if (isOnCall || isCallChanging) return;
      void run(async () => {
        const own = new AbortController();
        control.current = own;
        const { signal } = own;
        const cancel = () => own.abort();
        setProgress({ share: 0, cancel });
        keepScreenAwake('backup', true).catch(() => {});
        try {
          const report = (share: number) =>
            !signal.aborted && setProgress({ share, cancel: share < committed ? cancel : undefined });
          finish(await task({ signal, progress: report }));
        } catch (failure) {
          if (!signal.aborted) throw failure;
        } finally {
          setProgress(undefined);
          keepScreenAwake('backup', false).catch(() => {});
        }
      }, say);
    },
  };
}
