import { createListeners, type Listeners } from '@/basics/listeners';
import { quietly } from '@/basics/quietly';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { playableMp4Prefix } from '@/core/formats/mp4-fast-start';
import type { GroupMessage } from '@/model/messages/message-records';

/** Gets the bytes that can be played so far, all of them in the end, and null when nothing will come of it. */
type PreviewConsumer = (playable: Uint8Array | null) => void;

type Previews = {
  /** Those that can be played, by the key of their message. */
  readonly videos: Map<string, GroupVideoPreview>;
  readonly listeners: Map<string, Listeners<[]>>;
};

const byOwner = new WeakMap<object, Previews>();

function previewsOf(owner: object): Previews {
  let held = byOwner.get(owner);
  if (!held) {
    held = { videos: new Map(), listeners: new Map() };
    byOwner.set(owner, held);
  }
  return held;
}

/** A video that can be played while it is coming in. `buffer` is that of the receiver, who fills it. */
export class GroupVideoPreview {
  readonly key: string;
  /** The bytes from the start that have come. */
  length = 0;
  ready = false;
  ended = false;
  valid = true;
  /** Parts that came before those in front of them. */
  private readonly early = new Set<number>();
  private next = 0;
  private readonly consumers = new Set<PreviewConsumer>();

  constructor(
    readonly source: object,
    message: GroupMessage,
    readonly buffer: Uint8Array,
  ) {
    this.key = groupPreviewKey(message);
  }

  /** The part has its place in the buffer. */
  part(index: number): void {
    if (this.ended || index < this.next) return;
    this.early.add(index);
    if (index !== this.next) return;
    while (this.early.delete(this.next)) this.next++;
    this.length = Math.min(this.buffer.length, this.next * FILE_PART_BYTES);
    const playable = this.buffer.subarray(0, this.length);
    if (!this.ready) {
      // A whole file is shown as such.
      if (this.length === this.buffer.length || !playableMp4Prefix(playable, this.buffer.length)) return;
      this.ready = true;
      const { videos, listeners } = previewsOf(this.source);
      videos.get(this.key)?.end(false);
      videos.set(this.key, this);
      listeners.get(this.key)?.notify();
    }
    this.emit(playable);
  }

  emit(playable: Uint8Array | null): void {
    for (const consumer of [...this.consumers]) void quietly(() => consumer(playable));
  }

  /** Tells at once how it stands, and then of every change. Gives the function that ends it. */
  watch(consumer: PreviewConsumer): () => void {
    if (!this.ended) this.consumers.add(consumer);
    const isPlayable = this.valid && this.ready;
    void quietly(() => consumer(isPlayable ? this.buffer.subarray(0, this.length) : null));
    return () => {
      this.consumers.delete(consumer);
    };
  }

  /** `valid`: the whole file has come, and is the one that was announced. */
  end(valid: boolean): void {
    if (this.ended) return;
    this.ended = true;
    this.valid = valid;
    if (!valid) this.emit(null);
    else if (this.ready) {
      this.length = this.buffer.length;
      this.emit(this.buffer);
    }
    this.consumers.clear();
    const { videos, listeners } = previewsOf(this.source);
    if (videos.get(this.key) !== this) return;
    videos.delete(this.key);
    listeners.get(this.key)?.notify();
  }
}

/** Names the file of a message, whatever becomes of the message. */
export function groupPreviewKey({ author, id, attachment }: GroupMessage): string {
  return JSON.stringify([author, id, attachment?.digest ?? null]);
}

/** Calls `listener` whenever the video of this key begins or ceases to be playable. Gives the function that ends it. */
export function watchGroupPreview(owner: object, key: string, listener: () => void): () => void {
  const { listeners } = previewsOf(owner);
  const ofKey = listeners.get(key) ?? createListeners();
  listeners.set(key, ofKey);
  const remove = ofKey.add(listener);
  return () => {
    remove();
    if (ofKey.size === 0 && listeners.get(key) === ofKey) listeners.delete(key);
  };
}

export function readGroupPreview(owner: object, key: string): GroupVideoPreview | undefined {
  return byOwner.get(owner)?.videos.get(key);
}

/** Ends the videos that play while they come in, unless `keep` accepts their key. */
export function invalidateGroupPreviews(owner: object, keep?: (key: string) => boolean): void {
  for (const preview of [...(byOwner.get(owner)?.videos.values() ?? [])]) if (!keep?.(preview.key)) preview.end(false);
}
