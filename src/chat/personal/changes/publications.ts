import type { Conversation } from '../conversation/conversation';

const RETRY_MS = 30_000;

export const publicationsOperations = {
  /** The step of every poll for deletions, statuses and covers. While nothing is left to do, it reads nothing. */
  async flushSpecialMessages(this: Conversation): Promise<void> {
    this.flushStoryDeletions().catch(() => {});
    this.flushMessageDeletions().catch(() => {});
    const wait = this.specialRetryAt - Date.now();
    // More than the whole pause is left when the clock was set back.
    if (this.closed || !this.server || (wait > 0 && wait <= RETRY_MS)) return;
    await this.changeRuns('publications', () => resendPublication(this));
  },

  /** Deletes statuses that have ended and covers that a newer one has replaced, on this device. */
  async purgeExpiredStories(this: Conversation): Promise<void> {
    if (this.closed || !hasExpired(this)) return;
    await this.changeRuns('expired', () => {
      const { storiesAndCovers, latestCover } = this.pendingWork();
      const now = Date.now();
      const expired = storiesAndCovers.filter(message =>
        message.statusStory ? message.statusStory.expiresAt <= now : message !== latestCover[message.from],
      );
      return this.deleteMessages(expired);
    });
  },
};

function hasExpired(chat: Conversation): boolean {
  const { hasSupersededCover, firstExpiry } = chat.pendingWork();
  return hasSupersededCover || firstExpiry <= Date.now();
}

async function resendPublication(chat: Conversation): Promise<void> {
  await chat.purgeExpiredStories();
  if (chat.closed) return;
  const { publications } = chat.pendingWork();
  const next = publications.find(({ statusStory }) => !statusStory || statusStory.expiresAt > Date.now());
  if (!next || publications.some(({ id }) => chat.messageRetries.has(id))) return;
  chat.specialRetryAt = Date.now() + RETRY_MS;
  await chat.retry(next.id);
}
