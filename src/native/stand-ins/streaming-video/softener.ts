import type { VideoSample } from 'mediabunny';

/** Above this many times its share a fragment is more than an unlucky one. */
const TOO_MUCH = 1.6;
const LEAST_DETAIL = 1 / 8;

/**
 * Of a very noisy picture an encoder makes many times the bytes that it was asked for. Once that shows, pictures lose their
 * finest detail, which here is noise.
 */
export function createSoftener(width: number, height: number) {
  let detail = 1;
  let small: OffscreenCanvas | undefined;
  let full: OffscreenCanvas | undefined;
  return {
    /** `times` is how many times as large as wanted the encoder's work was. Noise takes as much for each of its points. */
    watch(times: number): void {
      if (times > TOO_MUCH) detail = Math.max(LEAST_DETAIL, detail / Math.sqrt(times));
    },
    soften(picture: VideoSample): VideoSample | OffscreenCanvas {
      if (detail === 1) return picture;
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
