/*
 * Keeps one migration running for the open profile as long as the component is mounted, and draws
 * nothing itself. An effect starts a run for each pair of public key and messenger, and closes it
 * when either changes. Calls, the viewer, recordings, attachment jobs and the app state all lead
 * to `update`, which asks `allowed` anew. Whether an account exists can only be read
 * asynchronously, so it is kept in `hasAccount` and refreshed by `checkAccount`.
 */
import { useEffect, useRef } from 'react';
import { readAccount } from '@/account/vault/account-record';
import { type Identity, sameKeys } from '@/core/crypto/identity';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { runningAttachmentJobCount, watchAttachmentJobs } from '@/core/storage/media/attachment-jobs';
import { watchAccountChanges } from '@/model/contacts/account-listeners';
import { appState } from '@/platform/app-state';
import { recordingIsActive, watchRecordingActivity } from '@/screens/media/recording/recording-activity';
import { clearLocalContentMigration, publishLocalContentMigration } from '@/screens/shell/content-migration';
import { type MessengerSource, useCallBusy, useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { mediaViewerCount, useMediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { createLocalContentWork, invalidateLocalContentLayout } from './content-pass';
import { createLocalContentMigration, type LocalContentMigration } from './migration-scheduler';

/** Brings what older versions have stored into the present layout while the device has nothing else to do. */
export function LocalContentMigrationRuntime(): null {
  const messenger = useMessengerSource();
  const publicKey = useHub(hub => hub?.identity && hub.publicKey);
  const isCalling = useCallBusy();
  const isViewing = useMediaViewerVisible();
  // Lets the second effect reach the run that the first one started. After cleanup it may still
  // hold a closed run, on which `update` publishes nothing.
  const migration = useRef<LocalContentMigration>(undefined);
  useEffect(() => {
    const identity = publicKey && openIdentity();
    if (!identity) return;
    const running = runMigration({ ...identity }, messenger);
    migration.current = running.migration;
    return running.close;
  }, [publicKey, messenger]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: they decide whether it may go on
  useEffect(() => migration.current?.update(), [isCalling, isViewing]);
  return null;
}

/** Nothing while a profile is being opened or closed. */
function openIdentity(): Identity | undefined {
  try {
    return nativeProfile.isSignedOut() ? undefined : (nativeProfile.loadedIdentity() ?? undefined);
  } catch {
    return undefined;
  }
}

function runMigration(identity: Identity, messenger: MessengerSource) {
  const { publicKey: owner } = identity;
  let isOpen = true;
  let hasAccount = false;
  let lastCheck = 0;

  // Read afresh at each call, so a profile that was closed or exchanged stops the run even before
  // the effect is cleaned up.
  const isCurrent = () => {
    const open = isOpen && openIdentity();
    return !!open && sameKeys(open, identity);
  };
  // The scheduler asks this before a step and also within it: a call that begins halfway through a
  // step ends the pass, not just the next step.
  const allowed = () => {
    const { hub } = messenger.current();
    const isIdle = hub?.publicKey === owner && !hub.calls.isCalling;
    const isFree = mediaViewerCount() === 0 && !recordingIsActive() && runningAttachmentJobCount() === 0;
    return isCurrent() && hasAccount && appState.current === 'active' && isIdle && isFree;
  };
  const retry = async () => {
    if (!isCurrent()) return;
    // Without the mark it goes through everything once more.
    await invalidateLocalContentLayout(owner).catch(() => {});
    // The profile may have been closed while the mark was being removed. A removal that failed
    // does not prevent the retry.
    if (isCurrent()) migration.retry();
  };
  // `retry` above refers to this constant before it is set. That works because the scheduler
  // publishes nothing while it is being created.
  const migration = createLocalContentMigration(owner, {
    allowed,
    create: (_signal, check) => createLocalContentWork({ ...identity }, check),
    changed: state => publishLocalContentMigration(state, () => void retry()),
  });
  const checkAccount = async () => {
    // Lookups may overlap: if 1 and 2 are both under way, only 2 may set `hasAccount`, whichever
    // ends first.
    const own = ++lastCheck;
    // A failed read counts as no account, which pauses the run until a later lookup finds one.
    const account = isCurrent() ? await readAccount().catch(() => undefined) : undefined;
    if (own !== lastCheck) return;
    hasAccount = !!account;
    migration.update();
  };

  const stops = [
    appState.watch(migration.update),
    watchRecordingActivity(migration.update),
    watchAttachmentJobs(migration.update),
    nativeProfile.watch(() => void checkAccount()),
    watchAccountChanges(() => void checkAccount()),
  ];
  // `hasAccount` starts as false, so no step runs before this first lookup has ended.
  void checkAccount();
  return {
    migration,
    close() {
      // From here on `allowed` is false, and the raised counter discards a lookup still under way.
      // The published state is cleared last, when the closed scheduler can no longer publish
      // another.
      isOpen = false;
      lastCheck++;
      migration.close();
      for (const stop of stops) stop();
      clearLocalContentMigration(owner);
    },
  };
}
