import { isIntegerWithin } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { VIDEO_MAX_BYTES } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { createSha256 } from '@/platform/sha256';
import type { GroupVideoSource } from './streaming-send';

type Whole = { bytes: number; digest: string };

/** Keeps some parts, the first of which is part `first`. `more`: others will follow. */
type PersistParts = (first: number, parts: readonly Uint8Array[], more: boolean) => Promise<void>;

const FIRST_BATCH = 2;
const BATCH = 4;
const AT_ONCE = 2;

/**
 * Cuts a video that is being encoded into the parts of its file, and hands them over in batches: a small one first, so that it
 * leaves early. Fails, when all that it handed over has settled, with the first failure of `persist`, or of `check`.
 */
export async function collectGroupVideo(
  source: Pick<GroupVideoSource, 'maximum' | 'fragments'>,
  check: () => void,
  persist: PersistParts,
): Promise<Whole> {
  const { maximum } = source;
  if (!isIntegerWithin(maximum, 1, VIDEO_MAX_BYTES)) throw new Error('Повреждённое вложение.');
  const fragments = source.fragments();
  const hash = createSha256();
  const persisting = new Set<Promise<void>>();
  let failure: { error: unknown } | undefined;
  let total = 0;
  let next = 0;
  let batch: Uint8Array[] = [];
  let part = new Uint8Array(FILE_PART_BYTES);
  let filled = 0;

  const checkAll = () => {
    check();
    if (failure) throw failure.error;
  };
  const handOver = async (more: boolean) => {
    while (persisting.size >= AT_ONCE) await Promise.race(persisting);
    checkAll();
    const step = persist(next, batch, more)
      .catch(error => {
        failure ??= { error };
      })
      .finally(() => persisting.delete(step));
    persisting.add(step);
    next += batch.length;
    batch = [];
  };
  const append = async (chunk: Uint8Array) => {
    for (let at = 0; at < chunk.length; ) {
      if (batch.length === (next === 0 ? FIRST_BATCH : BATCH)) await handOver(true);
      const piece = chunk.subarray(at, at + FILE_PART_BYTES - filled);
      part.set(piece, filled);
      filled += piece.length;
      at += piece.length;
      if (filled < FILE_PART_BYTES) continue;
      batch.push(part);
      part = new Uint8Array(FILE_PART_BYTES);
      filled = 0;
    }
  };

  try {
    for (;;) {
      checkAll();
      const { done, value } = await fragments.next();
      checkAll();
      if (done) {
        const digest = hex(hash.digest());
        if (total < 1 || value.bytes !== total || value.digest !== digest) {
          throw new Error('Размер или контрольная сумма файла не совпадает.');
        }
        if (filled) batch.push(part.subarray(0, filled));
        if (batch.length) await handOver(false);
        await Promise.all(persisting);
        checkAll();
        return { bytes: total, digest };
      }
      if (!value.length || value.length > maximum - total) {
        throw new Error('Размер видео превышает разрешённый лимит вашего аккаунта.');
      }
      hash.update(value);
      total += value.length;
      await append(value);
    }
  } finally {
    await Promise.all(persisting);
    await fragments.return({ bytes: 0, digest: '' });
  }
}
