import type { VideoSample } from 'mediabunny';

/** Above this many times its share a fragment is more than an unlucky one. */
const TOO_MUCH = 1.6;
const LEAST_DETAIL = 1 / 4;

/**
 * Of a very noisy picture an encoder makes several times the bytes that it was asked for. From the fragment on that shows
 * it, pictures lose their finest detail, which here is noise.
 */
export function createSoftener(width: number, height: number, fragmentBytes: number) {
  let detail = 1;
  let small: OffscreenCanvas | undefined;
  let full: OffscreenCanvas | undefined;
  return {
    /** For each finished fragment. */
    watch(bytes: number): void {
      if (bytes > TOO_MUCH * fragmentBytes) detail = Math.max(LEAST_DETAIL, detail / 2);
    },
    soften(picture: VideoSample): VideoSample | OffscreenCanvas {
      if (detail === 1) return picture;
      small ??= new OffscreenCanvas(width, height);
      full ??= new OffscreenCanvas(width, height);
      const [pen, fullPen] = [small.getContext('2d')!, full.getContext('2d')!];
      picture.draw(pen, 0, 0, width * detail, height * detail);
      fullPen.drawImage(small, 0, 0, width * detail, height * detail, 0, 0, width, height);
      return full;
    },
  };
}
