import { createListeners } from '@/basics/listeners';
import { sharedTime } from '@/basics/shared-time';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { serverHasUnseenStories, serverStoryCount, serverStoryEntries } from '@/chat/stories/feed';
import { refreshServerStories } from '@/chat/stories/refresh';
import { StoryUpkeep } from '@/chat/stories/upkeep';
import { provideStatuses } from '@/chat/stories/use-statuses';
import { failureText } from '@/core/i18n/failure-text';
import { adoptStorySession } from '@/core/storage/cache/story-buffer';
import { pendingAttachmentJobs, watchAttachmentJobs } from '@/core/storage/media/attachment-jobs';

/** What is on screen: the composer ("create"), the own statuses ("me"), or those of a contact, by their key. */
export type Shown = {
  readonly target: string;
  readonly isLoading: boolean;
  /** Why they couldn't be refreshed. */
  readonly error: string;
  /** Tells one opening from the next: who belongs to an earlier one changes nothing any more. */
  readonly visit: number;
};

/** The statuses of the open profile on screen: one author's at a time, or the composer. */
export class StatusStage {
  shown: Shown | undefined;
  private visits = 0;
  private readonly listeners = createListeners();
  private readonly upkeep: StoryUpkeep;
  private readonly endJobs: () => void;
  private publishedCount = 0;

  constructor(readonly hub: Messenger) {
    this.upkeep = new StoryUpkeep(hub, {
      shownOwner: () => (this.shown && this.shown.target !== 'create' ? this.shown.target : 'me'),
      isIdle: () => !this.shown && !hub.calls.isCalling && !pendingAttachmentJobs(hub).some(({ running }) => running),
      changed: () => this.publish(),
      // What couldn't be had before is here by now.
      refreshed: () => this.shown?.error && this.show({ ...this.shown, error: '' }),
    });
    this.endJobs = watchAttachmentJobs(() => {
      if (this.ownCount !== this.publishedCount) this.publish();
    });
    this.publish();
  }

  /** Calls `listener` after every change; gives back the function that ends it. */
  watch = (listener: () => void) => this.listeners.add(listener);

  /** The own ones, with those that are still being saved. */
  get ownCount(): number {
    const saving = pendingAttachmentJobs(this.hub).filter(({ story }) => story && story.expiresAt > sharedTime());
    return serverStoryCount(this.hub) + saving.length;
  }

  open(target: string): void {
    const { hub } = this;
    const owner = target === hub.publicKey ? 'me' : target;
    if (hub.blocked.has(owner)) return;
    if (hub.calls.isCalling && owner !== 'create') {
      hub.toast.say('Сначала завершите текущий звонок');
      hub.emit();
      return;
    }
    this.upkeep.stopWarming();
    adoptStorySession(hub, owner === 'create' ? [] : serverStoryEntries(hub, owner).slice(0, 1));
    const visit = ++this.visits;
    this.show({ target: owner, isLoading: owner !== 'create', error: '', visit });
    if (owner === 'create') return;
    const loaded = (error = '') => {
      if (this.shown?.visit === visit) this.show({ ...this.shown, isLoading: false, error });
    };
    refreshServerStories(hub, owner).then(
      () => loaded(),
      failure => loaded(failureText(failure)),
    );
  }

  /** Ends a visit, and goes on to `next`, unless people talk. */
  leave(visit: number, next?: string): void {
    if (this.shown?.visit !== visit) return;
    if (next !== undefined && !this.hub.calls.isCalling) this.open(next);
    else this.show(undefined);
  }

  /** The hub has changed: a call ends what is looked at, but not what is being made, and whoever is blocked is seen no more. */
  update(): void {
    const { hub, shown } = this;
    if (hub.calls.isCalling) this.upkeep.stopWarming();
    if (!shown || shown.target === 'create') return;
    if (hub.calls.isCalling || hub.blocked.has(shown.target)) this.show(undefined);
  }

  close(): void {
    this.shown = undefined;
    this.endJobs();
    this.upkeep.close();
    provideStatuses();
  }

  private show(shown: Shown | undefined): void {
    this.shown = shown;
    this.listeners.notify();
  }

  private publish(): void {
    const { hub, ownCount } = this;
    this.publishedCount = ownCount;
    provideStatuses({
      ready: true,
      ownCount,
      hasStatus: peer => serverStoryCount(hub, peer) > 0,
      hasUnseenStatus: peer => serverHasUnseenStories(hub, peer),
      createStory: () => this.open('create'),
      openOwn: () => this.open('me'),
      openPeer: key => this.open(key),
      close: () => this.shown && this.show(undefined),
    });
    this.listeners.notify();
  }
}
