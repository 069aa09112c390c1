import { claimVoicePlayback, type PlaybackClaim } from '@/basics/playback-claim';
import { suppressNativeAlerts } from '@/ui/sounds/alert-gate';

export type NativeVoicePlayback = {
  /**
   * Silences whatever is heard, prepares, and plays if that is still wanted then. Fails only as the preparation does, and
   * not once something else is heard.
   */
  start(prepare: () => Promise<unknown>, play: () => void, isAllowed?: () => boolean): Promise<void>;
  stop(): void;
  /** It is being prepared. */
  pending(): boolean;
};

/** Lets one player be heard, and calls `pause` when its turn is over. */
export function createNativeVoicePlayback(pause: () => void): NativeVoicePlayback {
  let claim: PlaybackClaim | undefined;
  let allowAlerts = () => {};
  let isPending = false;

  function stop(): void {
    if (!claim) return;
    claim.release();
    claim = undefined;
    isPending = false;
    allowAlerts();
    pause();
  }

  return {
    async start(prepare, play, isAllowed = () => true) {
      stop();
      if (!isAllowed()) return;
      const own = claimVoicePlayback(stop);
      claim = own;
      allowAlerts = suppressNativeAlerts();
      isPending = true;
      try {
        await prepare();
      } catch (error) {
        if (claim !== own) return;
        stop();
        throw error;
      }
      if (claim !== own) return;
      if (!isAllowed()) {
        stop();
        return;
      }
      isPending = false;
      play();
    },
    stop,
    pending: () => isPending,
  };
}
