import { setIdleTimeout } from '@/basics/idle-timeout';
import { isHex, isTextWithin } from '@/basics/record-checks';
import { hex, unhex } from '@/core/crypto/codecs';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { LONGEST_PART } from '../../media/transfer/part-exchange';
import type { PendingGroupVideo } from '../video/pending-video';
import type { GroupPrefetchDisk } from './prefetch-disk';

type HeldPart = { readonly nonce: string; readonly bytes?: Uint8Array };
type MakeDisk = (bytes: number) => Promise<GroupPrefetchDisk | undefined>;

const MOST_PARTS = 400;
const PARTS_IN_MEMORY = 47;
/** The text of a sealed part has two digits for each byte. */
const SEALED_PART_BYTES = LONGEST_PART / 2;
const IDLE_MS = 60_000;

/** Of the whole app: it takes much memory. */
let current: GroupMediaPrefetch | undefined;

/**
 * What is there already of a file that its sender is still uploading: its sealed parts, or the video that they make. It can be
 * taken once the server has the whole file, and goes when nobody has used it for a while.
 */
export class GroupMediaPrefetch {
  private readonly parts = new Map<number, HeldPart>();
  private disk?: GroupPrefetchDisk | undefined;
  private hasDisk = true;
  private isCommitted = false;
  private video?: PendingGroupVideo | undefined;
  private timer?: ReturnType<typeof setTimeout>;

  constructor(
    readonly owner: object,
    readonly key: string,
    private readonly count: number,
    private readonly makeDisk: MakeDisk | undefined,
  ) {
    this.touch();
  }

  touch(): void {
    clearTimeout(this.timer);
    this.timer = setIdleTimeout(() => this.release(), IDLE_MS);
  }

  /** Which of the parts are still to be fetched, and can be kept. */
  async missing(uploaded: readonly number[]): Promise<number[]> {
    this.touch();
    const within = uploaded.filter(index => index >= 0 && index < this.count);
    const { video } = this;
    if (video) return within.filter(index => !video.has(index));
    if (!this.disk && this.hasDisk && this.makeDisk && within.some(index => index >= PARTS_IN_MEMORY)) {
      const disk = await this.makeDisk((this.count - PARTS_IN_MEMORY) * SEALED_PART_BYTES).catch(() => undefined);
      if (current === this) this.disk = disk;
      else await disk?.close().catch(() => {});
      this.hasDisk = this.disk !== undefined;
    }
    return within.filter(index => !this.parts.has(index) && (index < PARTS_IN_MEMORY || this.canWrite));
  }

  async save(index: number, { nonce, ciphertext }: SealedBox): Promise<void> {
    const isWanted = current === this && !this.isCommitted && index >= 0 && index < this.count;
    const { disk } = this;
    if (!isWanted || (index >= PARTS_IN_MEMORY && !disk)) return;
    if (!isTextWithin(ciphertext, 32, LONGEST_PART) || !isHex(nonce, 48)) {
      throw new Error('Неверный фрагмент файла.');
    }
    const bytes = unhex(ciphertext);
    if (index < PARTS_IN_MEMORY) this.parts.set(index, { nonce, bytes });
    else {
      try {
        await disk!.write(index, bytes);
        this.parts.set(index, { nonce });
      } catch {
        this.hasDisk = false;
      }
    }
    if (current === this) this.touch();
  }

  pendingVideo(make: () => PendingGroupVideo): PendingGroupVideo | undefined {
    if (current !== this || this.isCommitted) return undefined;
    this.video ??= make();
    return this.video;
  }

  /** The server has the whole file: what was fetched can be taken. */
  committed(): void {
    this.isCommitted = true;
  }

  /** The video with all that has come of it. It belongs to the caller then. */
  claimCommittedVideo(): PendingGroupVideo | undefined {
    const { video } = this;
    if (!this.isCommitted || !video) return undefined;
    this.video = undefined;
    this.release();
    return video;
  }

  async take(index: number): Promise<SealedBox | undefined> {
    const part = this.isCommitted ? this.parts.get(index) : undefined;
    if (!part) return undefined;
    this.parts.delete(index);
    try {
      const bytes = part.bytes ?? (await this.disk?.read(index));
      return bytes && { nonce: part.nonce, ciphertext: hex(bytes) };
    } catch {
      return undefined;
    } finally {
      if (this.parts.size === 0) this.release();
      else this.touch();
    }
  }

  release(): void {
    clearTimeout(this.timer);
    this.video?.cancel();
    this.video = undefined;
    this.parts.clear();
    this.disk?.close().catch(() => {});
    this.disk = undefined;
    if (current === this) current = undefined;
  }

  private get canWrite(): boolean {
    return this.disk !== undefined && this.hasDisk;
  }
}

/** What was fetched ahead of this file. With `create` it begins, unless another file has the place. */
export function groupMediaPrefetch(
  owner: object,
  key: string,
  create = false,
  count = PARTS_IN_MEMORY,
  makeDisk?: MakeDisk,
): GroupMediaPrefetch | undefined {
  if (!current && create) current = new GroupMediaPrefetch(owner, key, Math.min(count, MOST_PARTS), makeDisk);
  return current?.owner === owner && current.key === key ? current : undefined;
}

/** Gives up what was fetched ahead for a file of this owner, unless `keep` accepts its key. */
export function clearGroupMediaPrefetch(owner: object, keep?: (key: string) => boolean): void {
  if (current?.owner === owner && !keep?.(current.key)) current.release();
}
