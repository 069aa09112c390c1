import { isExactRecord, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { type SealedFilePart, supportsFilePartBinary } from '@/core/formats/file-part-batch';

/** Hex characters of a sealed part that the server takes. */
export const LONGEST_PART = 710_000;

/** Gives a sealed part of the file; nothing for one that is still to be sealed. */
export type SealedPartReader = (index: number) => Promise<SealedBox | undefined>;

/** The server names the parts that it has stored of a batch. */
export function requireTaken(reply: unknown, sealed: readonly SealedFilePart[]): void {
  const { ok, uploaded }: UnknownRecord = isRecord(reply) ? reply : {};
  const isTaken = ok === true && Array.isArray(uploaded) && uploaded.join() === sealed.map(({ part }) => part).join();
  if (!isTaken) throw wrongReply();
}

/** How a server takes two parts in one request, as it says at the start of an upload. */
export function acceptedBatches({
  filePartBatch: offer,
  filePartBinaryBatch,
}: UnknownRecord): 'json' | 'binary' | undefined {
  const takesBatches =
    isExactRecord(offer, ['v', 'maxParts', 'maxBodyBytes']) &&
    offer.v === 1 &&
    offer.maxParts === 2 &&
    offer.maxBodyBytes === 1_500_000;
  if (!takesBatches) return undefined;
  return supportsFilePartBinary(filePartBinaryBatch) ? 'binary' : 'json';
}
