import { createListeners } from '@/basics/listeners';
import { sharedTime } from '@/basics/shared-time';
import { createSingleFlight } from '@/basics/single-flight';
import type { Identity } from '@/core/crypto/identity';
import type { Attachment } from '@/core/formats/attachment';
import type { StatusStory } from '@/core/formats/special-content';
import {
  closeStorySessionCache,
  reconcileStorySessionCache,
  type StorySessionEntry,
} from '@/core/storage/cache/story-buffer';
import { reconcileStoryPartCache } from '@/core/storage/cache/story-parts';
import { trimTemporaryCache } from '@/core/storage/cache/temporary-cache';
import { pendingAttachmentJobs } from '@/core/storage/media/attachment-jobs';
import { accessClient, loadAccess } from '@/net/api/access/access-client';
import type { ServerClient } from '@/net/api/client/server-client';
import type { Messenger } from '../personal/messenger/messenger';
import type { StoryUpload } from './publish';
import { readStoryRemovals, readStoryViews, type StoryRemoval, type StoryView, storyViewKey } from './stored-marks';

/** A status as people look at it. Who its author is, the contact list knows. */
export type ServerStoryEntry = StorySessionEntry & {
  readonly story: StatusStory;
  /** A photo or a video, with its caption. */
  readonly attachment: Attachment;
};

const CLOSED = 'Просмотр историй закрыт.';

const listeners = createListeners();
const feeds = new WeakMap<Messenger, StoryFeed>();

/** What the server says about statuses: those of the open profile, and those that it may look at. */
export class StoryFeed {
  readonly identity: Identity;
  readonly owner: string;
  /** The ids of live ones by author, as the server lists them. */
  index: ReadonlyMap<string, readonly string[]> = new Map();
  /** By author, for those whose list was fetched. */
  readonly entries = new Map<string, readonly ServerStoryEntry[]>();
  /** By `storyViewKey`. */
  readonly views = new Map<string, StoryView>();
  /** What this run of the app has told of to the author, or is about to, by `storyViewKey`. */
  readonly reported = new Set<string>();
  /** Of these the author hasn't heard yet. */
  readonly unreported = new Map<string, StoryView>();
  /** Own ones that were deleted, by id. Whatever the server says, they are gone here. */
  readonly removals = new Map<string, StoryRemoval>();
  /** Own ones that the server doesn't have yet, by id: a repeated upload is the same to the last byte. */
  readonly uploads = new Map<string, StoryUpload>();
  /** Rises with every change of the own ones. What was asked of the server before is out of date. */
  epoch = 0;
  readonly runs = createSingleFlight<void>();
  private readonly ending = new AbortController();
  private opening: Promise<ServerClient> | undefined;
  /** The text of the index. The first one is news, though it may be empty: an earlier run may have left something. */
  private applied = '';

  constructor(readonly hub: Messenger) {
    this.identity = hub.identity!;
    this.owner = this.identity.publicKey;
  }

  get closed(): boolean {
    return this.ending.signal.aborted;
  }

  /** Fires when the feed closes. */
  get signal(): AbortSignal {
    return this.ending.signal;
  }

  /** The own key for "me". */
  keyOf(owner: string): string {
    return owner === 'me' ? this.owner : owner;
  }

  assertOpen(): void {
    if (this.closed) throw new Error(CLOSED);
  }

  /** Reads what is stored, once, and gives the way to the server. After a failure the next caller tries again. */
  async open(): Promise<ServerClient> {
    this.assertOpen();
    this.opening ??= this.begin().catch(failure => {
      this.opening = undefined;
      throw failure;
    });
    const client = await this.opening;
    this.assertOpen();
    return client;
  }

  close(): void {
    closeStorySessionCache(this.hub);
    this.ending.abort();
    this.opening?.then(client => client.close()).catch(() => {});
    for (const held of [this.entries, this.views, this.uploads]) held.clear();
    this.index = new Map();
    listeners.notify();
  }

  /** Takes a new index, and drops everywhere what it no longer has. */
  apply(index: ReadonlyMap<string, readonly string[]>): void {
    const content = JSON.stringify([...index]);
    if (content === this.applied) return;
    this.applied = content;
    this.index = index;
    for (const [owner, held] of this.entries) {
      const left = held.filter(({ id }) => index.get(owner)?.includes(id));
      if (left.length === 0) this.entries.delete(owner);
      else if (left.length < held.length) this.entries.set(owner, left);
    }
    reconcileStorySessionCache(this.hub, index);
    void reconcileStoryPartCache(this.owner, index, this.hub.blocked);
    listeners.notify();
  }

  /** The ids of an author's live statuses. */
  active(owner: string): readonly string[] {
    if (this.hub.blocked.has(owner)) return [];
    const now = sharedTime();
    return (this.index.get(owner) ?? []).filter(id => this.expiryOf(owner, id) > now);
  }

  /** When a listed status ends, as far as that is known. */
  expiryOf(owner: string, id: string): number {
    const entry = this.entries.get(owner)?.find(held => held.id === id);
    return entry?.story.expiresAt ?? this.views.get(storyViewKey(owner, id))?.expires ?? Number.POSITIVE_INFINITY;
  }

  private async begin(): Promise<ServerClient> {
    // What has ended since the last run.
    trimTemporaryCache().catch(() => {});
    const [views, removals, access] = await Promise.all([
      readStoryViews(this.identity),
      readStoryRemovals(this.identity),
      loadAccess(),
    ]);
    for (const view of views) this.views.set(storyViewKey(view.peer, view.id), view);
    for (const removal of removals) this.removals.set(removal.id, removal);
    if (!access) throw new Error('Войдите в аккаунт на этом сервере.');
    return accessClient(access.url, 'vps-relay');
  }
}

export function feedOf(hub: Messenger): StoryFeed {
  let feed = feeds.get(hub);
  if (!feed) {
    feed = new StoryFeed(hub);
    feeds.set(hub, feed);
  }
  return feed;
}

/** Calls `listener` after every change of any feed; gives back the function that ends it. */
export const watchServerStories = listeners.add;
export const storiesChanged = () => listeners.notify();

export function closeServerStories(hub: Messenger): void {
  const feed = feedOf(hub);
  if (!feed.closed) feed.close();
}

/** A closed feed is replaced by a new one. */
export function reopenServerStories(hub: Messenger): void {
  if (feeds.get(hub)?.closed) feeds.delete(hub);
}

/** What can be shown now of the statuses of a contact, or of "me". */
export function serverStoryEntries(hub: Messenger, owner = 'me'): ServerStoryEntry[] {
  const feed = feedOf(hub);
  const active = new Set(feed.active(feed.keyOf(owner)));
  return (feed.entries.get(feed.keyOf(owner)) ?? []).filter(({ id }) => active.has(id));
}

export function serverStoryCount(hub: Messenger, owner = 'me'): number {
  const feed = feedOf(hub);
  return feed.active(feed.keyOf(owner)).length;
}

export function serverHasUnseenStories(hub: Messenger, owner: string): boolean {
  const feed = feedOf(hub);
  return feed.active(owner).some(id => !feed.views.has(storyViewKey(owner, id)));
}

/** When the next status ends after `time`, one that is still being published too; infinity when none does. */
export function nextStoryExpiry(hub: Messenger, time: number): number {
  const feed = feedOf(hub);
  const ends = [
    ...[...feed.index].flatMap(([owner, ids]) => ids.map(id => feed.expiryOf(owner, id))),
    ...pendingAttachmentJobs(hub).map(({ story }) => story?.expiresAt ?? 0),
  ];
  return Math.min(...ends.filter(end => end > time), Number.POSITIVE_INFINITY);
}
