import { bytesToHex } from '@noble/ciphers/utils.js';
import { files } from '@/platform/files';
import { createSha256, sha256 } from '@/platform/sha256';
import type { ProductionResult } from '../../streaming-video';

export type StoredSegment = { index: number; bytes: number; digest: string; uri: string };

export const VIDEOS = `${files.documents}streaming-video/`;

const NAME = /^(\d{4})-([0-9a-f]{64})$/;

const digestOf = async (uri: string) => bytesToHex(await sha256(await files.read(uri)));

export type SegmentStore = Awaited<ReturnType<typeof openSegmentStore>>;

/**
 * The clear segments of one video, a file each. Index and digest stand in a file's name, so the folder itself is the
 * journal, and no crash can leave the two apart.
 */
export async function openSegmentStore(folder: string) {
  const held = new Map<number, StoredSegment>();
  for (const { name, uri, size } of await files.list(folder)) {
    const [, number, digest = ''] = NAME.exec(name) ?? [];
    if (!number) continue;
    const index = Number(number);
    // A run that was killed leaves its last write empty, or cut off, and Safari 26 has stored more than it was given.
    if (size && (await digestOf(uri)) === digest) held.set(index, { index, bytes: size, digest, uri });
    else await files.remove(uri);
  }

  let isRemoved = false;
  let hash = createSha256();
  let hashed = 0;
  let measured: ProductionResult | undefined;

  /** Segments that come in order are counted in while they are at hand: only the others must be read again. */
  function countIn(clear: Uint8Array): void {
    hash.update(clear);
    hashed++;
  }

  function countAnew(): void {
    hash = createSha256();
    hashed = 0;
    measured = undefined;
  }

  const inOrder = () => [...held.values()].sort((one, other) => one.index - other.index);

  return {
    get: (index: number) => held.get(index),
    inOrder,
    /** How many there are from the first one on without a gap. */
    contiguous() {
      let count = 0;
      while (held.has(count)) count++;
      return count;
    },
    async add(index: number, clear: Uint8Array): Promise<StoredSegment> {
      const digest = bytesToHex(await sha256(clear));
      const uri = `${folder}${String(index).padStart(4, '0')}-${digest}`;
      const segment = { index, bytes: clear.length, digest, uri };
      const older = held.get(index);
      if (older?.digest === digest) return older;
      // Written now, it would stay on the disk with nobody to delete it.
      if (isRemoved) throw new Error('The video was removed');
      await files.write(uri, clear);
      held.set(index, segment);
      if (older || measured) countAnew();
      if (index === hashed) countIn(clear);
      if (older) await files.remove(older.uri);
      return segment;
    },
    /**
     * Forgets a segment that the disk has damaged: it must be fetched anew, and sealed under the nonce of the right one it
     * would give both away.
     */
    async read(index: number): Promise<Uint8Array<ArrayBuffer>> {
      const segment = held.get(index);
      if (!segment) throw new Error('File not found');
      const clear = await files.read(segment.uri);
      if (bytesToHex(await sha256(clear)) === segment.digest) return clear;
      held.delete(index);
      countAnew();
      await files.remove(segment.uri);
      throw new Error('A stored video segment is damaged');
    },
    /** What the segments are together. */
    async measure(): Promise<ProductionResult> {
      if (measured) return measured;
      while (hashed < held.size) countIn(await this.read(hashed));
      const actualBytes = inOrder().reduce((sum, { bytes }) => sum + bytes, 0);
      measured = { actualBytes, actualSegments: held.size, digest: bytesToHex(hash.digest()) };
      return measured;
    },
    async join(to: string) {
      if (isRemoved) throw new Error('The video was removed');
      await files.join(
        inOrder().map(({ uri }) => uri),
        to,
      );
    },
    /** Deletes the segments alone. */
    async clear() {
      const uris = inOrder().map(({ uri }) => uri);
      held.clear();
      countAnew();
      for (const uri of uris) await files.remove(uri);
    },
    /** Also what else lies in the folder. */
    async remove() {
      isRemoved = true;
      held.clear();
      await files.remove(folder);
    },
  };
}

export type Direction = 'send' | 'receive';

export const finishedFolder = (direction: Direction, transferId: string) =>
  `${VIDEOS}finished/${direction}/${transferId}/`;

/** The finished copy of a video: the only one that a chat has, so it stays until the chat lets go of it. */
export const finishedCopy = (direction: Direction, transferId: string, digest: string) =>
  `${finishedFolder(direction, transferId)}${digest}.mp4`;
