const HOLD_MS = 350;
const DOUBLE_TAP_MS = 450;
/** A finger that goes on tapping must not end up on what the call shows. */
const CALLED_MS = 1000;
/** A finger that is farther from where it landed has slid away. */
const AWAY = 18;

export type VoicePressActions = { onCall(): void; onStart(): void; onStop(): void; onCancel(): void };

/** Where a finger is on the screen, and when. */
export type Touch = { readonly pageX: number; readonly pageY: number; readonly timestamp: number };

/** Two taps call, a hold records until the finger lifts. One tap does nothing, and neither does a finger that slides away. */
export function createVoicePress(actions: VoicePressActions) {
  let start: Touch | undefined;
  let hold: ReturnType<typeof setTimeout> | undefined;
  let isHeld = false;
  /** Also after it has slid away. */
  let hasHeld = false;
  let tappedAt = Number.NEGATIVE_INFINITY;
  let calledAt = Number.NEGATIVE_INFINITY;

  /** Whether the finger was holding. */
  const end = (): boolean => {
    const wasHeld = isHeld;
    clearTimeout(hold);
    start = undefined;
    isHeld = false;
    return wasHeld;
  };
  const cancel = () => {
    if (end()) actions.onCancel();
  };
  return {
    /** The finger has held: until it lifts, it moves nothing else. */
    hasHeld: () => hasHeld,
    begin(touch: Touch) {
      cancel();
      hasHeld = false;
      start = touch;
      hold = setTimeout(() => {
        isHeld = true;
        hasHeld = true;
        tappedAt = Number.NEGATIVE_INFINITY;
        actions.onStart();
      }, HOLD_MS);
    },
    move({ pageX, pageY }: Touch) {
      if (start && Math.hypot(pageX - start.pageX, pageY - start.pageY) > AWAY) cancel();
    },
    release({ timestamp }: Touch) {
      if (!start) return;
      if (end()) return actions.onStop();
      if (timestamp - calledAt < CALLED_MS) return;
      if (timestamp - tappedAt > DOUBLE_TAP_MS) {
        tappedAt = timestamp;
        return;
      }
      tappedAt = Number.NEGATIVE_INFINITY;
      calledAt = timestamp;
      actions.onCall();
    },
    cancel,
  };
}
