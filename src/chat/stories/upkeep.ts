import { deviceTime, sharedTime } from '@/basics/shared-time';
import { within } from '@/basics/within';
import { primeStorySession } from '@/core/storage/cache/story-buffer';
import { LONGEST_TIMER_MS } from '@/core/storage/cache/temporary-cache';
import { cancelAttachmentJobs } from '@/core/storage/media/attachment-jobs';
import { watchServerReturn } from '@/net/route/server-return';
import { appState } from '@/platform/app-state';
import type { Messenger } from '../personal/messenger/messenger';
import { tryAll } from '../try-all';
import {
  closeServerStories,
  nextStoryExpiry,
  reopenServerStories,
  serverHasUnseenStories,
  serverStoryEntries,
  watchServerStories,
} from './feed';
import { finishLeftDrafts } from './left-drafts';
import { migrateLegacyServerStories } from './old-copies';
import { refreshServerStories } from './refresh';
import { flushStoryRemovals } from './removals';
import { StoredCopies } from './stored-copies';
import { flushStoryViews } from './views';

const REFRESH_MS = 15_000;
/** What is loaded before anybody has asked for it. */
const MOST_WARMED_BYTES = 8 * 2 ** 20;
const LARGEST_WARMED = 4 * 2 ** 20;
const WARMED_PEOPLE = 2;

export type StoryScreen = {
  /** Whose statuses are on screen: a contact's key, or "me" for anything else. */
  shownOwner(): string;
  /** Whether nothing speaks against loading ahead. */
  isIdle(): boolean;
  /** Called after every change of what can be seen. */
  changed(): void;
  /** Called whenever the server has told how it is now. */
  refreshed(): void;
};

/**
 * Keeps the statuses of the open profile up to date while the app is in front, and sees to it that what was deleted or has
 * ended goes everywhere.
 */
export class StoryUpkeep {
  private readonly copies: StoredCopies;
  private readonly warmed = new Set<string>();
  private warmingBytes = MOST_WARMED_BYTES;
  private warming: AbortController | undefined;
  private expiry: ReturnType<typeof setTimeout> | undefined;
  private readonly ends: (() => void)[];

  constructor(
    private readonly hub: Messenger,
    private readonly screen: StoryScreen,
  ) {
    reopenServerStories(hub);
    this.copies = new StoredCopies(hub, hub.identity!);
    const timer = setInterval(() => void this.goOn(), REFRESH_MS);
    this.ends = [
      () => clearInterval(timer),
      appState.watch(() => void this.goOn()),
      watchServerReturn(() => void this.goOn()),
      watchServerStories(() => {
        this.awaitExpiry();
        screen.changed();
      }),
    ];
    void this.goOn();
  }

  stopWarming(): void {
    this.warming?.abort();
  }

  close(): void {
    this.stopWarming();
    clearTimeout(this.expiry);
    for (const end of this.ends) end();
    cancelAttachmentJobs(this.hub);
    closeServerStories(this.hub);
  }

  /** Each step that fails is tried again with the next run. */
  private async goOn(): Promise<void> {
    const { hub, copies, screen } = this;
    this.awaitExpiry();
    // Others wait for these, whether the user still looks or not.
    flushStoryRemovals(hub).catch(() => {});
    flushStoryViews(hub).catch(() => {});
    if (appState.current !== 'active') return this.stopWarming();
    const steps = [
      async () => {
        await refreshServerStories(hub, screen.shownOwner());
        screen.refreshed();
      },
      () => migrateLegacyServerStories(hub),
      () => finishLeftDrafts(hub),
      () => this.warm(),
      () => copies.purge(),
    ];
    await tryAll(steps, step => step()).catch(() => {});
  }

  /** Tells of the next status that ends by itself. Out of sight nobody needs to know. */
  private awaitExpiry(): void {
    clearTimeout(this.expiry);
    if (appState.current !== 'active') return;
    const next = nextStoryExpiry(this.hub, sharedTime());
    if (next === Number.POSITIVE_INFINITY) return;
    const wait = within(deviceTime(next) - Date.now(), 0, LONGEST_TIMER_MS);
    this.expiry = setTimeout(() => {
      this.awaitExpiry();
      this.screen.changed();
    }, wait);
  }

  /** Loads the first status of those whose statuses come next. */
  private async warm(): Promise<void> {
    const { hub, screen, warmed } = this;
    if (this.warming || !screen.isIdle()) return;
    const control = new AbortController();
    this.warming = control;
    try {
      const people = [...hub.dialogs.keys()].filter(peer => serverHasUnseenStories(hub, peer)).slice(0, WARMED_PEOPLE);
      for (const peer of people) {
        if (serverStoryEntries(hub, peer).length === 0) await refreshServerStories(hub, peer);
        if (control.signal.aborted || !screen.isIdle()) return;
        const [entry] = serverStoryEntries(hub, peer);
        if (!entry || warmed.has(entry.id)) continue;
        const { bytes } = entry.attachment;
        if (bytes > Math.min(LARGEST_WARMED, this.warmingBytes)) continue;
        warmed.add(entry.id);
        this.warmingBytes -= bytes;
        await primeStorySession(hub, entry, control.signal);
      }
    } finally {
      this.warming = undefined;
    }
  }
}
