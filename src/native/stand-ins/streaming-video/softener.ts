import type { VideoSample } from 'mediabunny';

/** Above this many times its share it is more than an unlucky fragment. Where there is much room, it may be more. */
const TOO_MUCH = 1.2;
/** So many fragments count. */
const LATELY = 4;
/** With less room for what is to come, each fragment counts. */
const SCARCE = 1.03;
const LEAST_DETAIL = 1 / 4;
const MOST_REPEATED = 6;
const MOST_RELIEF = MOST_REPEATED / LEAST_DETAIL ** 2;
/** After a fragment that wasn't too large there is so much less of it: the noise may be over. */
const RECOVERY = 0.9;

/**
 * Of a picture that is very noisy, or in which everything moves, an encoder makes many times the bytes that it was asked for.
 * Once that shows, pictures lose their finest detail, which here is noise. Where that isn't enough, fewer of them are shown.
 */
export function createSoftener(width: number, height: number) {
  /** How many times fewer points the encoder gets to see. */
  let relief = 1;
  /** The same when the fragment was drawn that is whole now. */
  let earlier = 1;
  let mean = 1;
  let shown = 0;
  let small: OffscreenCanvas | undefined;
  let full: OffscreenCanvas | undefined;
  return {
    /**
     * `times` is how many times as large as wanted the encoder's work was, `room` how many times as large all that is to come
     * may be.
     */
    watch(times: number, room = TOO_MUCH): void {
      mean += (times - mean) / LATELY;
      const isScarce = room < SCARCE;
      const isTooMuch = isScarce ? times > room : Math.min(times, mean) > Math.max(TOO_MUCH, Math.sqrt(room));
      const before = earlier;
      earlier = relief;
      // Motion takes little less when it is soft. Relief that was too much goes again, but without enough the sending ends.
      if (isTooMuch) relief = Math.min(MOST_RELIEF, Math.max(relief, before * Math.max(times, TOO_MUCH) ** 2));
      else if (!isScarce) relief = Math.max(1, relief * RECOVERY);
    },
    soften(picture: VideoSample): VideoSample | OffscreenCanvas {
      if (relief === 1) return picture;
      const detail = Math.max(LEAST_DETAIL, 1 / Math.sqrt(relief));
      // The same picture again takes next to nothing.
      if (full && ++shown < Math.round(relief * detail ** 2)) return full;
      shown = 0;
      small ??= new OffscreenCanvas(width, height);
      full ??= new OffscreenCanvas(width, height);
      const [pen, fullPen] = [small.getContext('2d')!, full.getContext('2d')!];
      // The mean of all points that become one: a single one of them would be as noisy as before.
      pen.imageSmoothingQuality = 'medium';
      picture.draw(pen, 0, 0, width * detail, height * detail);
      fullPen.drawImage(small, 0, 0, width * detail, height * detail, 0, 0, width, height);
      return full;
    },
  };
}
