import { createSingleFlight } from '@/basics/single-flight';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { hasStoryEnded, parseStatusStory, type StatusStory } from '@/core/formats/special-content';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { isLegacyRecoveryCancelled } from '@/secure/lifecycle/cancellations';
import type { Conversation } from '../conversation/conversation';
import { chooseRoad } from '../conversation/secure-road';
import { type KeptPacket, keepDeletion, sendKept } from './kept-packets';
import { type ContentOwner, removeContent } from './message-content';
import { storyDeletionKey } from './story-deletion-marks';
import { UnfinishedDeletions } from './unfinished-deletions';

/** A status deleted by its author. What the peer deleted has only the status itself. */
type StoryDeletionRecord = Partial<KeptPacket> & {
  story: StatusStory;
  sent?: true;
  /** Own messages whose uploaded files are still to be taken back. */
  pendingFiles?: string[];
};

type PublishingChat = ContentOwner &
  Pick<Conversation, 'departures' | 'outbox'> & {
    deleteMessages(refs: readonly HistoryRef[]): Promise<void>;
  };

const RETRY_MS = 30_000;
const MOST_FILES = 100;

/** The statuses and covers of the two. They travel and are stored as messages do, but stand beside the conversation. */
export class Publications {
  private specialRetryAt = 0;
  /** On it the own ones leave one at a time. */
  private specialWire: Promise<unknown> = Promise.resolve();
  private readonly storyDeletions = new UnfinishedDeletions(() => [`${this.chat.historyKey}:story-deleted:`]);
  private readonly runs = createSingleFlight<void>();
  private hasRefusedStory = false;

  constructor(private readonly chat: PublishingChat) {}

  /** Sends the next one that waits. While nothing is left to do, it reads nothing. */
  async flushSpecialMessages(): Promise<void> {
    const { chat } = this;
    this.flushStoryDeletions().catch(() => {});
    const wait = this.specialRetryAt - Date.now();
    // More than the whole pause is left when the clock was set back.
    if (chat.closed || !chat.server || (wait > 0 && wait <= RETRY_MS)) return;
    await this.runs('resend', () => this.resend());
  }

  /** The peer has sent a status as a message, as only an earlier version does: people are told once. */
  refuseOldStory(): void {
    if (this.hasRefusedStory) return;
    this.hasRefusedStory = true;
    this.chat.hooks.error('Собеседнику нужно обновить «RUVI»: истории теперь хранятся на сервере.');
  }

  publish(id: string): Promise<void> {
    const attempt = this.specialWire.then(() => {
      this.specialRetryAt = Date.now() + RETRY_MS;
      return this.chat.outbox.transmitMessage(id);
    });
    this.specialWire = attempt.catch(() => {});
    return attempt;
  }

  /** Whether a status was deleted or has ended before it could leave. Then it goes from the history, too. */
  async isOver({ statusStory }: ChatMessage): Promise<boolean> {
    const { chat } = this;
    if (!statusStory) return false;
    if (await this.storyDeleted('me', statusStory.id)) {
      await chat.serial(() => chat.commit([]));
      return true;
    }
    if (!hasStoryEnded(statusStory)) return false;
    await this.purgeExpiredStories();
    return true;
  }

  /** Deletes statuses that have ended and covers that a newer one has replaced, on this device. */
  async purgeExpiredStories(): Promise<void> {
    const { chat } = this;
    if (chat.closed) return;
    const { hasSupersededCover, firstExpiry } = chat.pendingWork();
    if (!hasSupersededCover && !hasStoryEnded({ expiresAt: firstExpiry })) return;
    await this.runs('purge', () => {
      const { storiesAndCovers, latestCover } = chat.pendingWork();
      const expired = storiesAndCovers.filter(message =>
        message.statusStory ? hasStoryEnded(message.statusStory) : message !== latestCover[message.from],
      );
      return chat.deleteMessages(expired);
    });
  }

  async storyDeleted(side: HistoryRef['from'], storyId: string): Promise<boolean> {
    return (await keyValueStore.getItem(storyDeletionKey(this.chat.historyKey, side, storyId))) !== null;
  }

  /** Deletes an own status for both sides. To delete it again does no harm. */
  async deleteStory(statusStory: StatusStory): Promise<void> {
    const { chat } = this;
    const road = await chooseRoad(chat);
    chat.assertOpen();
    const story = parseStatusStory(statusStory);
    await chat.serial(async () => {
      const files = chat
        .pendingWork()
        .storiesAndCovers.filter(({ from, statusStory }) => from === 'me' && statusStory?.id === story.id)
        .map(({ id }) => id);
      await this.changeRecord(storyDeletionKey(chat.historyKey, 'me', story.id), record => {
        const deletion = record ?? { story, ...keepDeletion(chat, road, { storyDeletion: story }) };
        return withFiles(deletion, files);
      });
      await chat.commit([]);
    });
    await this.flushStoryDeletions().catch(() => {});
  }

  /** The uploaded files of these own messages go with their deleted status. */
  async queueStoryFiles(storyId: string, messageIds: readonly string[]): Promise<void> {
    const key = storyDeletionKey(this.chat.historyKey, 'me', storyId);
    await this.changeRecord(key, record => record && withFiles(record, messageIds));
  }

  /** Carries out what deleted statuses still ask of the server and of the peer. */
  async flushStoryDeletions(): Promise<void> {
    if (this.chat.closed || !this.chat.server) return;
    await this.runs('deletions', () => this.storyDeletions.workOff(key => this.finishDeletion(key)));
  }

  private async resend(): Promise<void> {
    const { chat } = this;
    await this.purgeExpiredStories();
    if (chat.closed) return;
    const { publications } = chat.pendingWork();
    const next = publications.find(({ statusStory }) => !statusStory || !hasStoryEnded(statusStory));
    if (!next || publications.some(({ id }) => chat.departures.attempts.has(id))) return;
    this.specialRetryAt = Date.now() + RETRY_MS;
    await chat.retry(next.id);
  }

  /** True when nothing is left to do until the status has ended; its record goes at the first start after that. */
  private async finishDeletion(key: string): Promise<boolean> {
    const { chat } = this;
    const { identity } = chat;
    chat.assertOpen();
    if (await isLegacyRecoveryCancelled(identity.publicKey, key)) return true;
    const stored = await keyValueStore.getItem(key);
    if (stored === null) return true;
    const record = openRecord(stored, identity);
    await this.takeFilesBack(key, record.pendingFiles ?? []);
    if (hasStoryEnded(record.story)) {
      await this.changeRecord(key, present => (present?.pendingFiles?.length ? present : undefined));
      return true;
    }
    if (record.packetId && !record.sent) {
      await sendKept(chat, record as KeptPacket);
      await this.changeRecord(key, present => present && { ...present, sent: true });
    }
    return true;
  }

  private async takeFilesBack(key: string, ids: readonly string[]): Promise<void> {
    const { chat } = this;
    for (let start = 0; start < ids.length; start += MOST_FILES) {
      const some = ids.slice(start, start + MOST_FILES);
      await removeContent(
        chat,
        some.map(id => ({ id, from: 'me', attachment: true })),
      );
      await chat.server!.revokeFiles(some);
      await this.changeRecord(key, record => {
        return record && { ...record, pendingFiles: record.pendingFiles?.filter(id => !some.includes(id)) };
      });
    }
  }

  /** Nothing to store removes the record. */
  private async changeRecord(
    key: string,
    change: (record: StoryDeletionRecord | undefined) => StoryDeletionRecord | undefined,
  ): Promise<void> {
    const { chat } = this;
    await socialLetterStorage.changeRevocation(key, stored => {
      chat.assertOpen();
      const record = change(stored === null ? undefined : openRecord(stored, chat.identity));
      return record ? encryptLocal(record, chat.identity, randomBytes) : null;
    });
    this.storyDeletions.add(key);
  }
}

function openRecord(sealed: string, identity: Identity): StoryDeletionRecord {
  const record = decryptLocal(sealed, identity) as StoryDeletionRecord;
  // The clock may have gone back since.
  return { ...record, story: parseStatusStory(record.story, Number.POSITIVE_INFINITY) };
}

function withFiles(record: StoryDeletionRecord, messageIds: readonly string[]): StoryDeletionRecord {
  return { ...record, pendingFiles: [...new Set([...(record.pendingFiles ?? []), ...messageIds])] };
}
