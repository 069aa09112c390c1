/*
 * Checks the headers of a binary segment reply, reads its body within the batch limit and decodes
 * it, with `InvalidMediaV2Frame` for whatever doesn't fit.
 */
import { isIntegerWithin } from '@/basics/record-checks';
import { InvalidMediaV2Frame } from '../client/request-errors';
import { isPlainBody, readFrameBody, refuseBody } from './frame-body';
import { MEDIA_V2_BATCH_MAX_BYTES, type MediaV2Segment } from './media-v2-records';
import { decodeMediaV2Segments, MEDIA_V2_BATCH_MIN_BYTES } from './segment-batch';

/** Reads the binary reply of a segment read. The segments must come in the order of `indexes`. */
export async function readMediaV2Frame(
  response: Response,
  transferId: string,
  indexes: readonly number[],
): Promise<MediaV2Segment[]> {
  const header = response.headers.get('content-length');
  const declared = header === null ? undefined : Number(header);
  // A missing length is allowed, and the body is then held to the batch limit alone. The pattern
  // keeps out forms that `Number` would accept, such as '1e3' or '0x48'.
  const isSound =
    header === null ||
    (/^\d{2,7}$/.test(header) && isIntegerWithin(declared, MEDIA_V2_BATCH_MIN_BYTES, MEDIA_V2_BATCH_MAX_BYTES));
  if (!isSound || !isPlainBody(response)) throw refuseBody(response, new InvalidMediaV2Frame());

  const body = await readFrameBody(response, { declared, longest: MEDIA_V2_BATCH_MAX_BYTES });
  if (!body) throw new InvalidMediaV2Frame();
  // The decoder's own message is dropped, so callers have one error type to handle.
  try {
    return decodeMediaV2Segments(body, transferId, indexes);
  } catch {
    throw new InvalidMediaV2Frame();
  }
}
