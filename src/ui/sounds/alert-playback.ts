type IsCurrent = () => boolean;

export type AlertPlayback = {
  stop(): void;
  /** Stops the alert if it isn't wanted any more. */
  recheck(): void;
  /**
   * Cuts off the alert before it. `current` is asked again after every wait; `perform` gets the loaded file and says
   * whether it plays. Fails only while the alert is still wanted.
   */
  play(
    current: IsCurrent,
    load: () => Promise<string>,
    perform: (file: string, stillCurrent: IsCurrent) => Promise<boolean>,
  ): Promise<void>;
};

/** One alert at a time; `onStop` silences the device. */
export function createNativeAlertPlayback(onStop: () => void): AlertPlayback {
  let generation = 0;
  let playing: IsCurrent | undefined;

  function stop() {
    generation++;
    playing = undefined;
    onStop();
  }

  return {
    stop,
    recheck() {
      if (playing && !playing()) stop();
    },
    async play(current, load, perform) {
      if (!current()) return;
      stop();
      const own = generation;
      playing = current;
      const stillCurrent = () => own === generation && current();
      try {
        const file = await load();
        if (!stillCurrent()) return;
        const plays = await perform(file, stillCurrent);
        if (own !== generation) return;
        if (!current()) stop();
        else if (!plays) throw new Error('playback-unavailable');
      } catch (error) {
        if (!stillCurrent()) return;
        stop();
        throw error;
      }
    },
  };
}
