import { createListeners } from '@/basics/listeners';
import { appState } from '@/platform/app-state';

function createFlag() {
  const listeners = createListeners();
  let isOn = false;
  return {
    get: () => isOn,
    set(on: boolean) {
      if (on === isOn) return;
      isOn = on;
      listeners.notify();
    },
    watch: listeners.add,
  };
}

/** Whether the phone's service receives in the background, as it said last. */
export const { get: androidReceptionEnabled, set: setAndroidReception, watch: watchAndroidReception } = createFlag();

/** Whether the system's own call screen shows. */
export const {
  get: nativeCallActivityVisible,
  set: setNativeCallActivityVisible,
  watch: watchNativeCallActivity,
} = createFlag();

export const messagePresenceVisible = () => appState.current === 'active';

export const canReceiveForegroundMessages = () => messagePresenceVisible() || androidReceptionEnabled();

/** Calls `listener` when messages may be received again, or no longer. */
export function watchMessageForeground(listener: () => void): () => void {
  const ends = [
    watchAndroidReception(listener),
    appState.watch(state => {
      if (state === 'active') listener();
    }),
  ];
  return () => {
    for (const end of ends) end();
  };
}
