import { isIntegerWithin } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import {
  decodeFilePartBinaryBatchRead,
  decodeFilePartBinaryRead,
  FILE_PART_BATCH_MAX_BYTES,
  FILE_PART_BINARY_READ_MAX,
  FILE_PART_BINARY_READ_MIN,
} from '@/core/formats/file-part-batch';
import { FilePartNeedsJSON, InvalidFilePartFrame } from '../client/request-errors';
import { isPlainBody, readFrameBody, refuseBody } from './frame-body';

/**
 * Reads the binary reply of a file-part read: one box, or with `parts` a list of them in that order. A single part that
 * can't be taken as bytes fails with `FilePartNeedsJSON`, unless it was asked for as JSON already.
 */
export async function readFilePartFrame(
  response: Response,
  id: string,
  part: number,
  askedForJSON: boolean,
  parts?: readonly number[],
  progress?: (bytes: number) => void,
): Promise<object> {
  if (askedForJSON) throw refuseBody(response, new InvalidFilePartFrame());
  const unreadable = () => refuseBody(response, parts ? new InvalidFilePartFrame() : new FilePartNeedsJSON());
  const header = response.headers.get('content-length');
  if (header === null) throw unreadable();
  const declared = /^\d{1,6}$/.test(header) ? Number(header) : undefined;
  const longest = parts ? FILE_PART_BATCH_MAX_BYTES : FILE_PART_BINARY_READ_MAX;
  if (!isIntegerWithin(declared, FILE_PART_BINARY_READ_MIN, longest)) {
    throw refuseBody(response, new InvalidFilePartFrame());
  }
  if (!isPlainBody(response)) throw unreadable();

  const body = await readFrameBody(response, { declared, longest, progress });
  if (!body) throw new InvalidFilePartFrame();
  try {
    return parts
      ? decodeFilePartBinaryBatchRead(body, id, parts).map(({ part, ...box }) => ({ part, ...inHex(box) }))
      : inHex(decodeFilePartBinaryRead(body, id, part));
  } catch {
    throw new InvalidFilePartFrame();
  }
}

function inHex({ nonce, ciphertext }: { nonce: Uint8Array; ciphertext: Uint8Array }) {
  return { nonce: hex(nonce), ciphertext: hex(ciphertext) };
}
