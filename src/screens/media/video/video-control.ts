import { claimVoicePlayback, type PlaybackClaim } from '@/basics/playback-claim';
import { within } from '@/basics/within';
import { appState } from '@/platform/app-state';
import type { VideoPlayer } from '@/platform/video-player';
import { suppressNativeAlerts } from '@/ui/sounds/alert-gate';
import { recordingIsActive } from '../recording/recording-activity';

export type VideoHost = {
  /** It is silent and only to be looked at. */
  isPreview: boolean;
  /** Something covers it, or a call runs: it may not play. */
  isHeld: boolean;
  /** What was claimed for this video before it had a player. */
  pendingOwner?: PlaybackClaim | undefined;
  onPlayingChange?: ((isPlaying: boolean) => void) | undefined;
  /** It has stopped for good: at its end, for another sound, or as the app was left. */
  onDeactivate?: (() => void) | undefined;
  /** It has played to its end: told in place of `onDeactivate`. */
  onEnded?: (() => void) | undefined;
};

export type VideoControl = {
  /** Silences whatever is heard, and plays as soon as there is a picture. */
  play(): void;
  /** Plays, from the start if it stands at its end, or pauses. One that can't be played is given up. */
  toggle(): void;
  /** `duration`: for a video of which the player itself can't tell how long it is. */
  seek(seconds: number, duration?: number): void;
  /** To be called when the host has changed. */
  follow(): void;
  end(): void;
};

/** From there on a video counts as played, in seconds before its end. */
const END = 0.1;

/** Lets a video be heard alone, and stops it when it may not. `host` gives what the screen says at that moment. */
export function createVideoControl(player: VideoPlayer, host: () => VideoHost): VideoControl {
  let claim: PlaybackClaim | undefined;
  let hasAskedOwner = false;
  /** It is to play once it can. */
  let isAwaited = false;
  /** Somebody else is heard: a late word that it plays means nothing. */
  let isRevoked = false;
  let allowAlerts: (() => void) | undefined;
  let last = player.status();

  /** A recording would hear it. */
  const isHeld = () => host().isHeld || recordingIsActive();

  function claimSound(): boolean {
    if (claim?.current()) return true;
    const { pendingOwner } = host();
    if (pendingOwner && !hasAskedOwner) {
      hasAskedOwner = true;
      if (!pendingOwner.current()) return false;
      pendingOwner.release();
    }
    claim = claimVoicePlayback(() => {
      isRevoked = true;
      stop();
    });
    return true;
  }

  function stop(): void {
    claim?.release();
    claim = undefined;
    isAwaited = false;
    player.pause();
    host().onDeactivate?.();
  }

  function report(isPlaying: boolean): void {
    host().onPlayingChange?.(isPlaying);
    allowAlerts?.();
    allowAlerts = isPlaying && !host().isPreview ? suppressNativeAlerts() : undefined;
  }

  function begin(): void {
    const mayPlay = !host().isPreview && !isHeld() && !last.hasFailed && appState.current === 'active';
    isAwaited = mayPlay && claimSound() && !last.isReady;
    if (!mayPlay || isAwaited || !claim?.current()) return;
    isRevoked = false;
    player.play();
  }

  function follow(): void {
    const before = last;
    last = player.status();
    const { isPlaying, hasEnded, isReady } = last;
    if (isPlaying !== before.isPlaying) report(isPlaying);
    if (!isPlaying && before.isPlaying) isRevoked = false;
    if (hasEnded && !before.hasEnded) {
      claim?.release();
      claim = undefined;
      const { onEnded, onDeactivate } = host();
      (onEnded ?? onDeactivate)?.();
    }
    // The device's own controls may have started it.
    if (isPlaying && !host().isPreview && (isHeld() || isRevoked || !claimSound())) player.pause();
    if (isAwaited && (isReady || last.hasFailed || isHeld())) begin();
  }

  const unwatch = player.watch(follow);
  const unwatchApp = appState.watch(state => {
    if (state !== 'active' && !host().isPreview) stop();
  });

  return {
    play: begin,
    toggle() {
      if (isHeld()) return;
      if (last.hasFailed) return host().onDeactivate?.();
      if (last.isPlaying) return player.pause();
      const { duration, position, hasEnded } = last;
      if (hasEnded || (duration > 0 && position >= duration - END)) player.seek(0);
      begin();
    },
    seek(seconds, duration = last.duration) {
      if (Number.isFinite(seconds) && duration > 0 && !last.hasFailed) player.seek(within(seconds, 0, duration));
    },
    follow,
    end() {
      unwatch();
      unwatchApp();
      claim?.release();
      if (last.isPlaying) report(false);
    },
  };
}
