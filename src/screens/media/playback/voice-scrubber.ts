/** The finger has decided where it goes. */
const DECIDED = 6;
const HOLD_MS = 500;

/** On the page. */
export type ScrubPoint = { x: number; y: number; fingers: number };

type ScrubberEvents = {
  /** The place on the waveform, from its left edge. */
  onSeek: (x: number) => void;
  onHold: () => void;
};

export type VoiceScrubber = {
  /** `left` is where the waveform begins on the page. */
  begin(point: ScrubPoint, left: number): void;
  move(point: ScrubPoint): void;
  end(): void;
  cancel(): void;
  /** The touch is the waveform's alone: nothing else may take it. */
  isDragging(): boolean;
};

/** A tap jumps, a drag to the side follows the finger, a long press opens a menu; anything else belongs to the list. */
export function createNativeVoiceScrubber({ onSeek, onHold }: ScrubberEvents): VoiceScrubber {
  let start: ScrubPoint | undefined;
  let left = 0;
  let isDragging = false;
  let hold: ReturnType<typeof setTimeout> | undefined;

  function cancel(): void {
    clearTimeout(hold);
    start = undefined;
    isDragging = false;
  }

  return {
    begin(point, edge) {
      cancel();
      if (point.fingers !== 1) return;
      start = point;
      left = edge;
      hold = setTimeout(() => {
        cancel();
        onHold();
      }, HOLD_MS);
    },
    move(point) {
      if (!start) return;
      if (point.fingers !== 1) return cancel();
      const [across, along] = [Math.abs(point.x - start.x), Math.abs(point.y - start.y)];
      if (!isDragging && across >= DECIDED && across > 1.2 * along) {
        clearTimeout(hold);
        isDragging = true;
      }
      if (isDragging) onSeek(point.x - left);
      else if (along >= DECIDED) cancel();
    },
    end() {
      if (start && !isDragging) onSeek(start.x - left);
      cancel();
    },
    cancel,
    isDragging: () => isDragging,
  };
}
