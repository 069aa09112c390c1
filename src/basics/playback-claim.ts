export type PlaybackClaim = {
  /** False once somebody else is heard, or after `release`. */
  current(): boolean;
  release(): void;
};

let holder: { stop: () => void } | undefined;

/**
 * Only one thing in the app is heard at a time. The new claim holds before `stop` of the former one runs, and that has
 * run when this returns.
 */
export function claimVoicePlayback(stop: () => void): PlaybackClaim {
  const claim = { stop };
  const former = holder;
  holder = claim;
  try {
    former?.stop();
  } catch {
    // A player that can't be stopped must not keep the next one silent.
  }
  return {
    current: () => holder === claim,
    release() {
      if (holder === claim) holder = undefined;
    },
  };
}

/** For calls, ringing and recordings: whatever is heard stops. */
export function silencePlayback(): void {
  claimVoicePlayback(() => {}).release();
}
