import { digestFile } from '@/core/crypto/codecs';
import type { GroupVideoSource } from './streaming-send';

export const PART = 262_144;

/** Makes a video of this size in pieces. `before` is called before each of them with the bytes that were given. */
export function newEncoder(size: number, piece = 100_000, told: { bytes?: number; digest?: string } = {}) {
  const film = new Uint8Array(size).map((_, at) => at % 251);
  let isClosed = false;
  const encoder = {
    film,
    /** It was told that nobody wants more of it. */
    isClosed: () => isClosed,
    before: (_at: number): unknown => undefined,
    source: {
      maximum: size,
      name: 'film.mp4',
      delivery: { v: 1 },
      async *fragments() {
        try {
          for (let at = 0; at < size; at += piece) {
            await encoder.before(at);
            yield film.slice(at, at + piece);
          }
          return { bytes: size, digest: await digestFile(film), ...told };
        } finally {
          isClosed = true;
        }
      },
      async close() {
        isClosed = true;
      },
    } as GroupVideoSource,
  };
  return encoder;
}
