/** Within this time a second tap makes a double one. */
const DOUBLE_TAP_MS = 300;

export type TapGesture = { tap(): void; cancel(): void };

/** Tells one tap from two. A single one therefore acts only after the time in which a second could follow. */
export function avatarTapGesture<Timer>(
  single: () => void,
  double: () => void,
  setTimer: (action: () => void, delay: number) => Timer,
  clearTimer: (timer: Timer) => void,
): TapGesture {
  let pending: { timer: Timer } | undefined;
  const cancel = () => {
    if (pending) clearTimer(pending.timer);
    pending = undefined;
  };
  return {
    cancel,
    tap() {
      if (pending) {
        cancel();
        double();
        return;
      }
      const timer = setTimer(() => {
        pending = undefined;
        single();
      }, DOUBLE_TAP_MS);
      pending = { timer };
    },
  };
}
