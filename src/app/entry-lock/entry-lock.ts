import { useSyncExternalStore } from 'react';
import {
  authenticateEntry,
  entryProtectionEnabled,
  loadEntryProtection,
  NO_DEVICE_LOCK,
  watchEntryProtection,
} from '@/android/entry-protection';
import { createListeners } from '@/basics/listeners';
import { appState } from '@/platform/app-state';
import { deviceAuthentication } from '@/platform/device-authentication';

export type EntryLock = {
  /** "off" while nothing is guarded, "unread" until the switch is known, "unreadable" when it could not be read. */
  state: 'off' | 'unread' | 'unreadable' | 'locked' | 'open';
  /** The system is asking the person. */
  isAsking: boolean;
  /** A Russian text, or the empty one. */
  error: string;
};

const UNCHECKED = 'Не удалось проверить защиту входа. Попробуйте ещё раз.';

const listeners = createListeners();
let lock: EntryLock = { state: 'off', isAsking: false, error: '' };
/** Tells one guarding from the next: what was asked for an earlier one opens nothing. */
let guarding = {};

function change(next: Partial<EntryLock>): void {
  lock = { ...lock, ...next };
  listeners.notify();
}

export function entryLock(): EntryLock {
  return lock;
}

export function useEntryLock(): EntryLock {
  return useSyncExternalStore(listeners.add, entryLock);
}

/** Whether everything that can be read is hidden now. */
export function isEntryHidden({ state }: EntryLock): boolean {
  return state === 'locked' || state === 'unreadable';
}

/** Guards what is shown until the function it gives back is called: closed at first, and again after each trip to the background. */
export function guardEntry(): () => void {
  const own = {};
  guarding = own;
  const stopSwitch = watchEntryProtection(() => {
    if (lock.state === 'locked' && !entryProtectionEnabled()) change({ state: 'open', error: '' });
  });
  const stopApp = appState.watch(state => {
    if (state === 'background' && entryProtectionEnabled() && !lock.isAsking && lock.state === 'open') {
      change({ state: 'locked', error: '' });
    }
  });
  void readEntrySwitch();
  return () => {
    stopSwitch();
    stopApp();
    if (guarding !== own) return;
    guarding = {};
    change({ state: 'off', isAsking: false, error: '' });
  };
}

/** Reads the switch, at first or once more after it could not be read. */
export async function readEntrySwitch(): Promise<void> {
  const own = guarding;
  change({ state: 'unread', isAsking: false, error: '' });
  try {
    const isOn = await loadEntryProtection();
    if (guarding === own) change({ state: isOn ? 'locked' : 'open' });
  } catch {
    if (guarding === own) change({ state: 'unreadable', error: UNCHECKED });
  }
}

export async function unlockEntry(): Promise<void> {
  if (lock.isAsking || lock.state !== 'locked') return;
  const own = guarding;
  change({ isAsking: true, error: '' });
  let outcome: Partial<EntryLock> = {};
  try {
    if (await authenticateEntry()) outcome = { state: 'open' };
    // Whoever has taken the lock off the device since would press in vain for ever.
    else if (!(await deviceAuthentication.isEnrolled())) outcome = { error: NO_DEVICE_LOCK };
  } catch {
    outcome = { error: UNCHECKED };
  }
  if (guarding === own) change({ ...outcome, isAsking: false });
}
