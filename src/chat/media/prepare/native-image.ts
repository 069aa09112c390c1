/*
 * Has the native module shrink a photo and lets its answer through only when it fits the request.
 * Room is reserved first, the run is tied to the abort signal, and a new file is claimed before
 * the answer is judged. Any failure after that claim deletes the file along with its reservation.
 */
import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { mediaModule, type NativeImageResult } from '@/native/media-module';
import { MediaCompressionError, type MediaCompressionPolicy } from '@/net/api/records/compression-policy';
import { canonicalAddress } from '@/platform/file-address';
import { files } from '@/platform/files';
import { runNative } from './native-run';
import { createTemporaryFile } from './temporary-file';

/** Draws a photo smaller, as the policy wants it. The answer names a new JPEG, or the source itself. */
export function prepareNativeImage(
  uri: string,
  mime: string,
  { image, maxInputBytes, maxOutputBytes }: MediaCompressionPolicy,
  signal: AbortSignal,
): Promise<NativeImageResult> {
  const { maxEdge, maxPixels, quality } = image;
  const limits = { mime, maxEdge, maxPixels, quality, inputMaxBytes: maxInputBytes, outputMaxBytes: maxOutputBytes };
  return createTemporaryFile(maxInputBytes + maxOutputBytes, own =>
    runNative(signal, async key => {
      const answer: unknown = await mediaModule().prepareImageWithLimit(key, uri, limits);
      // The source is not claimed, since a claimed file is deleted on failure. The claim precedes
      // the check, so an answer with a width of 0 still gets its new file removed.
      if (isRecord(answer) && isNewFile(answer.uri, uri)) own(answer.uri);
      if (!isSound(answer, uri, mime)) throw new MediaCompressionError('failed');
      return answer;
    }),
  );
}

function isNewFile(uri: unknown, source: string): uri is string {
  return typeof uri === 'string' && uri !== source && canonicalAddress(uri).startsWith(files.cache);
}

/**
 * A kept source must be flagged as such. A new file may carry the flag too, and then must have the
 * source's type instead of JPEG.
 */
function isSound(answer: unknown, source: string, sourceMime: string): answer is NativeImageResult {
  if (!isRecord(answer)) return false;
  const { uri, width, height, mime, retainedOriginal } = answer;
  return (
    (uri === source ? retainedOriginal === true : isNewFile(uri, source)) &&
    typeof retainedOriginal === 'boolean' &&
    isIntegerWithin(width, 1) &&
    isIntegerWithin(height, 1) &&
    mime === (retainedOriginal ? sourceMime : 'image/jpeg')
  );
}
