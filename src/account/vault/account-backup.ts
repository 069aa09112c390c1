import { useEffect, useSyncExternalStore } from 'react';
import { backupStatus, startBackgroundUpload, watchBackupStatus } from './background-upload';

/** Keeps the account's copy of the profile current while it is mounted and enabled. Draws nothing. */
export function AccountBackup({ enabled }: { enabled: boolean }): null {
  useEffect(() => (enabled ? startBackgroundUpload() : undefined), [enabled]);
  return null;
}

/** The text of `backupStatus`, for a screen that is drawn again when it changes. */
export function useBackupStatus(): string {
  return useSyncExternalStore(watchBackupStatus, backupStatus);
}
