import { nativeCallActivityVisible, watchNativeCallActivity } from '@/android/reception/reception-state';
import { appState } from '@/platform/app-state';
import { callPermissionTransition } from './call-permission';

/** The phone's call screen closes before the app is in front again. */
const HAND_OFF = 750;

type Reactions = {
  /** In sight again, or still. */
  visible(): void;
  background(isHidden: boolean): void;
  awake(isAwake: boolean): void;
};

/** In sight, be it behind the phone's own call screen. */
export function appVisible(): boolean {
  return appState.current === 'active' || nativeCallActivityVisible();
}

/** Tells a call when the app goes out of sight and comes back, until the function given back is called. */
export function callEnvironment({ visible, background, awake }: Reactions): () => void {
  let hadCallScreen = nativeCallActivityVisible();
  let handOff: ReturnType<typeof setTimeout> | undefined;

  function endHandOff() {
    clearTimeout(handOff);
    handOff = undefined;
  }

  function report() {
    endHandOff();
    const isVisible = appVisible();
    background(!isVisible);
    if (isVisible) visible();
  }

  awake(false);
  const unwatchApp = appState.watch(state => {
    if (callPermissionTransition(state === 'active')) return;
    if (appVisible() || handOff === undefined) report();
  });
  const unwatchCallScreen = watchNativeCallActivity(() => {
    const hasClosed = hadCallScreen && !nativeCallActivityVisible();
    hadCallScreen = nativeCallActivityVisible();
    endHandOff();
    if (hasClosed && !appVisible()) handOff = setTimeout(report, HAND_OFF);
    else report();
  });
  return () => {
    endHandOff();
    unwatchApp();
    unwatchCallScreen();
  };
}
