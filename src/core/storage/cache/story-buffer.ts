import { abortError } from '@/basics/abort';
import { deviceTime, sharedTime } from '@/basics/shared-time';
import { within } from '@/basics/within';
import { files } from '@/platform/files';
import {
  forgetTemporaryCache,
  LONGEST_TIMER_MS,
  pinTemporaryCache,
  reserveTemporaryCache,
  touchTemporaryCache,
} from './temporary-cache';

/** A story as the feed gives it. */
export type StorySessionEntry = {
  /** The author's public key. */
  readonly peer: string;
  readonly id: string;
  readonly story: { readonly expiresAt: number };
  readonly attachment: { readonly digest: string; readonly bytes: number; readonly mime: string };
  /** Gets and opens the content. */
  read(signal?: AbortSignal): Promise<Uint8Array>;
};

export type StoryBufferOptions = {
  limitBytes: number;
  /** Whether the viewer wants the file kept. The first call for a file comes right after it was created. */
  retained(url: string, isWanted: boolean): void;
  touch(url: string): void;
  /** Whether the story may still be shown to this person. */
  allowed(entry: StorySessionEntry): boolean;
  exists(url: string): Promise<boolean>;
};

type Slot = {
  entry: StorySessionEntry;
  controller: AbortController;
  promise: Promise<string>;
  /** As announced until the story is loaded, then as it is. */
  bytes: number;
  used: number;
  url?: string;
};

const GONE = 'История больше недоступна.';

function keyOf({ peer, id, attachment }: StorySessionEntry): string {
  return `${peer}:${id}:${attachment.digest}`;
}

/** Holds the decoded stories that are shown or about to be shown, and loads each of them once. */
export class SessionStoryPlaybackBuffer {
  private readonly slots = new Map<string, Slot>();
  private wanted = new Set<string>();
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly create: (bytes: Uint8Array, entry: StorySessionEntry) => Promise<string>,
    private readonly revoke: (url: string) => void,
    private readonly options: StoryBufferOptions,
  ) {}

  /** The file of the story. */
  async get(entry: StorySessionEntry): Promise<string> {
    this.prune();
    const key = keyOf(entry);
    const held = this.slots.get(key);
    // The device may have cleared its cache.
    if (held?.url && !(await this.options.exists(held.url)) && this.slots.get(key) === held) this.drop(key);
    const slot = this.slots.get(key) ?? this.load(key, entry);
    slot.used = sharedTime();
    if (slot.url) this.options.touch(slot.url);
    return slot.promise;
  }

  /** Loads the story ahead of time. It never fails; an abort drops the story unless the viewer wants it. */
  async prefetch(entry: StorySessionEntry, signal: AbortSignal): Promise<void> {
    if (signal.aborted) return;
    const key = keyOf(entry);
    const stop = () => {
      if (!this.wanted.has(key)) this.drop(key);
    };
    signal.addEventListener('abort', stop, { once: true });
    try {
      await this.get(entry);
    } catch {
      // Who opens the story learns why.
    }
    signal.removeEventListener('abort', stop);
  }

  /** From now on exactly these stories are wanted. */
  retain(entries: readonly StorySessionEntry[]): void {
    this.wanted = new Set(entries.map(keyOf));
    this.prune();
    for (const [key, slot] of [...this.slots]) {
      if (slot.url) this.options.retained(slot.url, this.wanted.has(key));
      else if (!this.wanted.has(key)) this.drop(key);
    }
    this.trim();
  }

  /** Stops all other loads: the viewer waits for this story. */
  prioritize(entry: StorySessionEntry): void {
    const first = keyOf(entry);
    this.dropWhere((slot, key) => !slot.url && key !== first);
  }

  /** Drops what the server no longer lists. `index` names the stories of each author. */
  reconcile(index: ReadonlyMap<string, readonly string[]>, blocked: ReadonlySet<string>): void {
    this.dropWhere(({ entry }) => blocked.has(entry.peer) || !index.get(entry.peer)?.includes(entry.id));
    this.prune();
    this.schedule();
  }

  discard(entry: StorySessionEntry): void {
    this.drop(keyOf(entry));
  }

  clear(): void {
    clearTimeout(this.timer);
    this.dropWhere(() => true);
    this.wanted.clear();
  }

  private load(key: string, entry: StorySessionEntry): Slot {
    if (!this.isViewable(entry)) throw new Error(GONE);
    const slot: Slot = {
      entry,
      controller: new AbortController(),
      promise: Promise.resolve().then(() => this.fill(key, slot)),
      bytes: entry.attachment.bytes,
      used: sharedTime(),
    };
    slot.promise.catch(() => {
      // Those who asked for the story have the failure.
    });
    this.slots.set(key, slot);
    this.trim(key);
    this.schedule();
    return slot;
  }

  private async fill(key: string, slot: Slot): Promise<string> {
    const { entry, controller } = slot;
    const requireHeld = () => {
      if (controller.signal.aborted || this.slots.get(key) !== slot) throw abortError('Aborted');
    };
    try {
      const bytes = await entry.read(controller.signal);
      requireHeld();
      if (!this.isViewable(entry)) throw new Error(GONE);
      const url = await this.create(bytes, entry);
      try {
        requireHeld();
      } catch (error) {
        this.release(url);
        throw error;
      }
      slot.url = url;
      slot.bytes = bytes.length;
      this.options.retained(url, this.wanted.has(key));
      this.trim(key);
      return url;
    } catch (error) {
      if (this.slots.get(key) === slot) this.drop(key);
      throw error;
    }
  }

  private isViewable(entry: StorySessionEntry): boolean {
    return this.options.allowed(entry) && entry.story.expiresAt > sharedTime();
  }

  private drop(key: string): void {
    const slot = this.slots.get(key);
    if (!slot) return;
    this.slots.delete(key);
    slot.controller.abort();
    if (slot.url) this.release(slot.url);
  }

  private release(url: string): void {
    this.options.retained(url, false);
    this.revoke(url);
  }

  private dropWhere(isOver: (slot: Slot, key: string) => boolean): void {
    for (const [key, slot] of [...this.slots]) if (isOver(slot, key)) this.drop(key);
  }

  private prune(): void {
    this.dropWhere(({ entry }) => !this.isViewable(entry));
  }

  /** Drops what nobody wants, least recently asked for first, until the rest is within the limit. */
  private trim(except?: string): void {
    let sum = 0;
    for (const { bytes } of this.slots.values()) sum += bytes;
    for (const [key, { bytes }] of [...this.slots].sort(([, a], [, b]) => a.used - b.used)) {
      if (sum <= this.options.limitBytes) return;
      if (key === except || this.wanted.has(key)) continue;
      this.drop(key);
      sum -= bytes;
    }
  }

  private schedule(): void {
    clearTimeout(this.timer);
    if (this.slots.size === 0) return;
    const earliest = Math.min(...[...this.slots.values()].map(({ entry }) => entry.story.expiresAt));
    const delay = within(earliest - sharedTime(), 1, LONGEST_TIMER_MS);
    this.timer = setTimeout(() => {
      this.prune();
      this.schedule();
    }, delay);
  }
}

/** The personal chats of the signed-in profile, compared by identity. */
export type StoryOwner = {
  publicKey: string | undefined;
  blocked: ReadonlySet<string>;
  dialogs: ReadonlyMap<string, unknown>;
};

const BUFFER_BYTES = 64 * 2 ** 20;

const buffers = new Map<StoryOwner, SessionStoryPlaybackBuffer>();

export function storySessionBuffer(owner: StoryOwner): SessionStoryPlaybackBuffer {
  let buffer = buffers.get(owner);
  if (!buffer) {
    buffer = createBuffer(owner);
    buffers.set(owner, buffer);
  }
  return buffer;
}

/** From now on the viewer wants exactly these. Others stay until their room is needed or they expire. */
export function adoptStorySession(owner: StoryOwner, entries: readonly StorySessionEntry[]): void {
  buffers.get(owner)?.retain(entries);
}

/** Loads a story ahead of time. It never fails. */
export function primeStorySession(owner: StoryOwner, entry: StorySessionEntry, signal: AbortSignal): Promise<void> {
  return storySessionBuffer(owner).prefetch(entry, signal);
}

export function reconcileStorySessionCache(owner: StoryOwner, index: ReadonlyMap<string, readonly string[]>): void {
  buffers.get(owner)?.reconcile(index, owner.blocked);
}

export function closeStorySessionCache(owner: StoryOwner): void {
  buffers.get(owner)?.clear();
  buffers.delete(owner);
}

export function closeAllStorySessionCaches(): void {
  for (const owner of [...buffers.keys()]) closeStorySessionCache(owner);
}

function createBuffer(owner: StoryOwner): SessionStoryPlaybackBuffer {
  /** What keeps each wanted file in the cache: the lease of its writer at first, a pin later. */
  const holds = new Map<string, () => void>();

  /** Whose chat has been there: without it they are no contacts any more. After a start the chats come one by one. */
  const known = new Set<string>();
  const isRemoved = (peer: string) => {
    if (owner.dialogs.has(peer)) known.add(peer);
    return known.has(peer) && !owner.dialogs.has(peer);
  };

  const create = async (bytes: Uint8Array, { attachment, story }: StorySessionEntry) => {
    const random = Math.random().toString(36).slice(2) || '0';
    const type = attachment.mime.startsWith('video/') ? 'mp4' : 'jpg';
    const url = `${files.cache}rivu-story-${Date.now()}-${random}.${type}`;
    const reservation = await reserveTemporaryCache({
      key: url,
      kind: 'story-decoded',
      bytes: bytes.length,
      expires: deviceTime(story.expiresAt),
      remove: () => files.remove(url),
    });
    if (!reservation) throw new Error('Недостаточно места во временном хранилище.');
    try {
      await files.write(url, bytes);
      reservation.commit(bytes.length);
    } catch (error) {
      // The budget tries again when the story expires.
      await reservation.remove().catch(() => {});
      throw error;
    }
    holds.set(url, reservation.release);
    return url;
  };
  const revoke = async (url: string) => {
    try {
      await files.remove(url);
      if (!(await exists(url))) forgetTemporaryCache(url);
    } catch {
      // The budget still counts the file and deletes it when the story expires.
    }
  };
  return new SessionStoryPlaybackBuffer(create, url => void revoke(url), {
    limitBytes: BUFFER_BYTES,
    retained(url, isWanted) {
      if (isWanted) {
        if (!holds.has(url)) holds.set(url, pinTemporaryCache(url));
        return;
      }
      holds.get(url)?.();
      holds.delete(url);
    },
    touch: touchTemporaryCache,
    allowed: ({ peer }) => !owner.blocked.has(peer) && !isRemoved(peer),
    exists,
  });
}

async function exists(url: string): Promise<boolean> {
  try {
    return (await files.info(url)) !== null;
  } catch {
    return false;
  }
}
