import { stillPictureFault } from '@/basics/still-picture';
import { MediaCompressionError } from '@/net/api/records/compression-policy';

/** Fails for an animation: made smaller, it would stand still. A type that isn't known here passes. */
export function assertStaticImage(bytes: Uint8Array, mime: string): void {
  const fault = stillPictureFault(bytes, mime);
  if (fault) throw new MediaCompressionError(fault);
}
