/*
 * Takes a backup card through its steps and gives the view its state and actions. Making a backup
 * goes `create`, `prepare`, `save`; restoring goes `pick`, `open`, `restore`. Short jobs go
 * straight to `run`, and long ones through `work`, which adds progress, cancelling and a screen
 * kept awake. The files behind `prepared` and `picked` belong to the hook, which discards them on
 * a change of step and on unmounting.
 */
import { useEffect, useRef, useState } from 'react';
import type { BackupWatch } from '@/account/backup/archive-reader';
import { assertFilesFit } from '@/account/backup/files-fit';
import { type PreparedBackup, prepareSocialBackup } from '@/account/backup/prepare';
import { type InspectedBackup, inspectBackupFile, restoreBackupFile, STAGED } from '@/account/backup/restore';
import { raceAbort } from '@/basics/abort';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { files } from '@/platform/files';
import { keyValueStore } from '@/platform/key-value-store';
import { mediaPicker } from '@/platform/media-picker';
import { copyToCache } from '@/platform/new-cache-file';
import { restartApp } from '@/platform/restart-app';
import { keepScreenAwake } from '@/platform/screen-awake';
import { shareSheet } from '@/platform/share-sheet';
import { useHub } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';

type BackupStep = 'choose' | 'create' | 'restore';

/** How far the work is that is under way. Nobody can stop one that has begun to change the device. */
export type BackupProgress = { readonly share: number; readonly cancel?: (() => void) | undefined };

/** With the profile's key behind it. Earlier versions had one date for the whole device. */
const CREATED_KEY = 'roda.backup-created.v1';

/**
 * The identity is read at each call, so the date belongs to the profile that is open then: the
 * constant, a colon and its public key.
 */
async function createdKey(): Promise<string> {
  return `${CREATED_KEY}:${(await nativeProfile.getIdentity()).publicKey}`;
}

async function lastCreated(): Promise<string | null> {
  const dates = await keyValueStore.multiGet([await createdKey(), CREATED_KEY]);
  // The profile's own key is requested first, so its date wins over the device-wide one, which
  // counts only where the profile has none.
  return dates.find(([, date]) => date !== null)?.[1] ?? null;
}

/** What a backup card holds and does. Its files go with the step that has made them. */
export function useProfileBackup(restoreOnly: boolean) {
  const isOnCall = useHub(hub => hub?.active !== undefined);
  const isCallChanging = useHub(hub => hub?.upgrading !== undefined);
  // Also where `change()` without an argument returns to, so a card that only restores doesn't
  // land on the choice.
  const first = restoreOnly ? 'restore' : 'choose';
  const [step, setStep] = useState<BackupStep>(first);
  const [password, setPassword] = useState('');
  const [repeated, setRepeated] = useState('');
  const [created, setCreated] = useState<string | null>(null);
  const [isHandedOver, setHandedOver] = useState(false);
  const [picked, setPicked] = useState<{ uri: string; name: string }>();
  const [inspected, setInspected] = useState<InspectedBackup>();
  const [prepared, setPrepared] = useState<PreparedBackup>();
  const [progress, setProgress] = useState<BackupProgress>();
  const [notice, say] = useNotice();
  const { isBusy, run } = useTask();
  // Starts with a controller nobody listens to, so unmounting can abort without asking whether a
  // long job ever ran.
  const control = useRef(new AbortController());
  const isDisabled = isBusy || isOnCall || isCallChanging;

  // Unmounting happens long after the effect was set up, so this has to see the latest `prepared`
  // and `picked`, not those of the first render.
  const discard = useSteadyHandler(() => {
    void prepared?.cleanup();
    if (picked) void files.remove(picked.uri).catch(() => {});
  });
  useEffect(() => {
    // Whoever has no profile here yet isn't told of any, and needn't have keys.
    if (!restoreOnly) lastCreated().then(setCreated, () => {});
    // The running job is told to stop before its files are removed.
    return () => {
      control.current.abort();
      discard();
    };
  }, [discard, restoreOnly]);

  /** `finish` gets what came of the work, unless that was cancelled, which can be done until `committed` is reached. */
  const work = <Result>(
    task: (watch: BackupWatch) => Promise<Result>,
    finish: (result: Result) => void = () => {},
    committed = 1,
  ) => {
    if (isOnCall || isCallChanging) return;
    void run(async () => {
      // An aborted controller can't be used again, so each job gets its own. The ref lets
      // unmounting reach the current one.
      const own = new AbortController();
      control.current = own;
      const { signal } = own;
      const cancel = () => own.abort();
      // Offers cancelling at once, before the task has reported anything.
      setProgress({ share: 0, cancel });
      keepScreenAwake('backup', true).catch(() => {});
      try {
        // If `committed` were 0.6, a report of 0.5 would keep the cancel function and one of 0.6
        // would withdraw it. With the default of 1 it stays until the share is full. Reports after
        // an abort are ignored.
        const report = (share: number) =>
          !signal.aborted && setProgress({ share, cancel: share < committed ? cancel : undefined });
        // `finish` gets whatever the task resolves to, so a task has to reject on its signal for a
        // cancelled result to be left out.
        finish(await task({ signal, progress: report }));
      } catch (failure) {
        // A rejection after cancelling is what the person asked for and stays silent; any other
        // goes on to `run`, which was given `say`.
        if (!signal.aborted) throw failure;
      } finally {
        // Done after success, failure and cancelling alike, or the progress would stay on the card
        // and the screen awake.
        setProgress(undefined);
        keepScreenAwake('backup', false).catch(() => {});
      }
    }, say);
  };
  const clearPasswords = () => {
    setPassword('');
    setRepeated('');
  };

  return {
    ...{ step, password, setPassword, repeated, setRepeated, created, picked, inspected, prepared, progress, notice },
    ...{ isHandedOver, isBusy, isOnCall, isDisabled },
    // The files are discarded before the state forgets where they are. Passwords and notice go
    // too, so nothing typed in one step turns up in the next.
    change(next: BackupStep = first) {
      discard();
      setPrepared(undefined);
      setHandedOver(false);
      setPicked(undefined);
      setInspected(undefined);
      clearPasswords();
      say('');
      setStep(next);
    },
    /** Whoever has more files than a backup holds hears of it before choosing a password. */
    create() {
      if (isDisabled) return;
      void run(async () => {
        // If this throws, the step stays as it was and the reason appears as a notice.
        await assertFilesFit(await nativeProfile.getIdentity());
        setStep('create');
      }, say);
    },
    prepare() {
      // Compared before `work` starts, so a mismatch shows no progress and keeps both entries for
      // correcting.
      if (password !== repeated) say('Пароли не совпадают.');
      else {
        work(
          watch => prepareSocialBackup(password, watch),
          backup => {
            // The finished backup no longer needs them; after a failure or cancelling they remain
            // for another try.
            setPrepared(backup);
            clearPasswords();
          },
        );
      }
    },
    save() {
      if (!prepared || isDisabled) return;
      void run(async () => {
        const options = { mimeType: 'application/octet-stream', UTI: 'public.data', dialogTitle: 'Rivu' };
        // The date is noted only once sharing has resolved. If it rejects, neither `created` nor
        // `isHandedOver` changes, and the prepared file can be shared again.
        await shareSheet.shareFile(prepared.uri, options);
        const now = new Date().toISOString();
        await keyValueStore.setItem(await createdKey(), now);
        // Removed after the new date is stored, so a failure between the two still leaves a date
        // to show.
        await keyValueStore.removeItem(CREATED_KEY);
        setCreated(now);
        setHandedOver(true);
      }, say);
    },
    pick() {
      if (isDisabled) return;
      void run(async () => {
        const [file] = await mediaPicker.pickFiles({ types: ['*/*'], several: false });
        if (!file) return;
        // The new copy is made before the old one is removed, so a failed copying keeps the
        // earlier pick usable.
        const uri = await copyToCache(file.uri, file.name, files.borrow);
        if (picked) await files.remove(picked.uri);
        setPicked({ uri, name: file.name });
        setPassword('');
      }, say);
    },
    open() {
      if (!picked) return;
      work(
        watch => raceAbort(inspectBackupFile(picked.uri, password, watch), watch.signal, ''),
        backup => {
          // `restore` works from this result alone, so the password can go.
          setInspected(backup);
          clearPasswords();
        },
      );
    },
    restore() {
      if (!inspected) return;
      const restore = async (watch: BackupWatch) => {
        await restoreBackupFile(inspected, watch);
        // The looks and sounds of the backup are read by a fresh start. Without one the profile is open all the same.
        await restartApp('A profile was restored').catch(() => {});
      };
      // No `finish` is needed, since a successful restore ends in a restart. `STAGED` takes the
      // cancel function away once the reported share reaches it.
      work(restore, undefined, STAGED);
    },
  };
}

/**
 * Derived from the hook, so what is added to its returned object reaches the views without a
 * second declaration.
 */
export type ProfileBackupState = ReturnType<typeof useProfileBackup>;
