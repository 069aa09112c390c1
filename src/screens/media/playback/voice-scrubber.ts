import { within } from '@/basics/within';
import { VOICE_WAVEFORM_BINS } from '@/model/letters/voice-waveform';

/** The finger has decided where it goes. */
const DECIDED = 6;
const HOLD_MS = 500;

/** On the page. */
export type ScrubPoint = { x: number; y: number; fingers: number };

type ScrubberEvents = {
  /** The place on the waveform, from 0 to 1. While the finger moves: whenever it reaches another bar. */
  onSeek: (place: number) => void;
  onHold: () => void;
};

export type VoiceScrubber = {
  /** `left` is where the waveform begins on the page. */
  begin(point: ScrubPoint, left: number, width: number): void;
  move(point: ScrubPoint): void;
  end(): void;
  cancel(): void;
  /** The touch is the waveform's alone: nothing else may take it. */
  isDragging(): boolean;
};

/** A tap jumps, a drag to the side follows the finger, a long press opens a menu; anything else belongs to the list. */
export function createNativeVoiceScrubber({ onSeek, onHold }: ScrubberEvents): VoiceScrubber {
  let start: ScrubPoint | undefined;
  let placeOf = (_: ScrubPoint) => 0;
  let place = 0;
  let isDragging = false;
  let hold: ReturnType<typeof setTimeout> | undefined;

  function cancel(): void {
    clearTimeout(hold);
    start = undefined;
    isDragging = false;
  }

  return {
    begin(point, left, width) {
      cancel();
      if (point.fingers !== 1 || !width) return;
      start = point;
      placeOf = ({ x }) => within((x - left) / width, 0, 1);
      place = placeOf(point);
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
      if (!isDragging) {
        if (along >= DECIDED) cancel();
        return;
      }
      const before = place;
      place = placeOf(point);
      if (barAt(place) !== barAt(before)) onSeek(place);
    },
    end() {
      if (start) onSeek(place);
      cancel();
    },
    cancel,
    isDragging: () => isDragging,
  };
}

const barAt = (place: number) => Math.floor(place * VOICE_WAVEFORM_BINS);
