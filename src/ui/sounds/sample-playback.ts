/*
 * Plays one sample at a time through players that `device` creates. `play` ends the previous
 * sample, loads a file, configures the device and hands a new player to `start`, which pauses and
 * releases it on every way out. `generation` tells an outdated `play` from the present one, and
 * `cleanUp` lets `stop` reach the player in use. A dropped sample resolves quietly; only a failure
 * of one still wanted rejects.
 */
import type { AudioPlayer, AudioStatus } from '@/platform/audio-player';

const LOAD_TIMEOUT = 10_000;

type IsCurrent = () => boolean;

export type SamplePlayback = {
  stop(): void;
  /** Stops the sample if it isn't wanted any more. */
  recheck(): void;
  /** Resolves when the sample starts, or when it is dropped. `current` is asked after every wait and while it plays. */
  play(current: IsCurrent, load: () => Promise<string>): Promise<void>;
};

/** One sample at a time, played by the app itself. */
export function createNativeSoundPreview(device: {
  configure(): Promise<void>;
  create(file: string): AudioPlayer;
}): SamplePlayback {
  // Raised by each `stop`, so also by each `play`. If a first `play` holds 1 and a second raises
  // this to 2, the first returns after its wait without creating a player.
  let generation = 0;
  let playing: IsCurrent | undefined;
  let cleanUp: (() => void) | undefined;

  function stop() {
    generation++;
    playing = undefined;
    cleanUp?.();
  }

  function start(player: AudioPlayer, stillCurrent: IsCurrent): Promise<void> {
    return new Promise((resolve, reject) => {
      let state: 'loading' | 'started' | 'over' = 'loading';
      let unwatch = () => {};
      const timer = setTimeout(() => finish(new Error('preview-load-timeout')), LOAD_TIMEOUT);

      function finish(failure?: unknown) {
        if (state === 'over') return;
        state = 'over';
        clearTimeout(timer);
        unwatch();
        // A player that the device has lost refuses both.
        for (const end of [() => player.pause(), () => player.release()]) {
          try {
            end();
          } catch {}
        }
        if (cleanUp === drop) cleanUp = undefined;
        if (failure) reject(failure);
        else resolve();
      }
      const drop = () => finish();

      function update({ isLoaded, hasEnded, hasFailed }: AudioStatus) {
        if (state === 'over') return;
        if (!stillCurrent() || hasEnded) finish();
        else if (hasFailed) finish(new Error('preview-interrupted'));
        else if (isLoaded && state === 'loading') {
          state = 'started';
          clearTimeout(timer);
          // The promise settles here, but the watch goes on: a later end or failure still releases
          // the player, and its resolve or reject then has no effect.
          player.play().then(resolve, finish);
        }
      }

      cleanUp = drop;
      try {
        unwatch = player.watch(update);
        // A player may be loaded before it is watched, and then no further status need come.
        update({ isLoaded: player.isLoaded, hasEnded: false, hasFailed: false });
      } catch (failure) {
        finish(failure);
      }
    });
  }

  return {
    stop,
    recheck() {
      if (playing && !playing()) stop();
    },
    async play(current, load) {
      stop();
      const own = generation;
      const stillCurrent = () => own === generation && current();
      if (!stillCurrent()) return;
      playing = current;
      try {
        const file = await load();
        if (!stillCurrent()) return;
        await device.configure();
        if (!stillCurrent()) return;
        await start(device.create(file), stillCurrent);
      } catch (error) {
        if (!stillCurrent()) return;
        stop();
        throw error;
      }
    },
  };
}
