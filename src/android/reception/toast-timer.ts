import { appState } from '@/platform/app-state';

const VISIBLE_MS = 30_000;

export type VisibleDuration = {
  setVisible(isVisible: boolean): void;
  cancel(): void;
};

/** Calls `expire` once something has been visible for `duration` milliseconds in all. */
export function visibleDuration(duration: number, expire: () => void): VisibleDuration {
  let remaining = duration;
  let visibleSince: number | undefined;
  let cancelled = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  return {
    setVisible(isVisible) {
      if (cancelled) return;
      clearTimeout(timer);
      const now = Date.now();
      // A clock that was set back takes nothing off.
      if (visibleSince !== undefined) remaining -= Math.max(0, now - visibleSince);
      visibleSince = isVisible ? now : undefined;
      if (isVisible) timer = setTimeout(expire, Math.max(0, remaining));
    },
    cancel() {
      cancelled = true;
      clearTimeout(timer);
    },
  };
}

type Toasting = { readonly toast: { readonly revision: number }; dismissToast(): void };

/** Dismisses the toast that `hub` shows now once it has been in front for half a minute. A newer one stays. */
export function startNativeToastTimer(hub: Toasting): () => void {
  const { revision } = hub.toast;
  const time = visibleDuration(VISIBLE_MS, () => {
    stop();
    if (hub.toast.revision === revision) hub.dismissToast();
  });
  const stopWatching = appState.watch(state => time.setVisible(state === 'active'));
  const stop = () => {
    stopWatching();
    time.cancel();
  };
  time.setVisible(appState.current === 'active');
  return stop;
}
