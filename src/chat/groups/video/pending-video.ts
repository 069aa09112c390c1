/*
 * Gathers the parts of a video in one buffer of its final size and tells the preview and the
 * progress of each new one. Parts may come in any order.
 */
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { beginMediaReceiveProgress, type MediaReceiveHandle } from '@/core/storage/media/receive-progress';
import type { GroupMessage } from '@/model/messages/message-records';
import { GroupVideoPreview } from './video-preview';

/** A video whose sender is still uploading it, as far as it has come. */
export class PendingGroupVideo {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly preview: GroupVideoPreview;
  readonly progress: MediaReceiveHandle;
  private readonly received = new Set<number>();

  constructor(owner: object, message: GroupMessage, byteCount: number, partCount: number) {
    this.bytes = new Uint8Array(byteCount);
    this.preview = new GroupVideoPreview(owner, message, this.bytes);
    this.progress = beginMediaReceiveProgress(owner, message, byteCount, partCount);
  }

  has(index: number): boolean {
    return this.received.has(index);
  }

  /**
   * Part 2 is written at 2 * FILE_PART_BYTES. The bytes go in before the preview hears of them. A
   * part that runs past the buffer throws here and is not marked as received.
   */
  accept(index: number, part: Uint8Array): void {
    if (this.received.has(index)) return;
    this.bytes.set(part, index * FILE_PART_BYTES);
    this.received.add(index);
    this.progress.part(index, part.length);
    this.preview.part(index);
  }

  cancel(): void {
    this.preview.end(false);
    this.progress.fail();
  }
}
