import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { parseStatusStory, type StatusStory } from '@/core/formats/special-content';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import type { HistoryRef } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { isLegacyRecoveryCancelled } from '@/secure/lifecycle/cancellations';
import type { Conversation } from '../conversation/conversation';
import { chooseRoad, type KeptPacket, keepDeletion, sendKept } from './kept-packets';
import { removeContent } from './message-content';
import { storyDeletionKey } from './story-deletion-marks';

/** A status deleted by its author. What the peer deleted has only the status itself. */
type StoryDeletionRecord = Partial<KeptPacket> & {
  story: StatusStory;
  sent?: true;
  /** Own messages whose uploaded files are still to be taken back. */
  pendingFiles?: string[];
};

const MOST_FILES = 100;

export const storyDeletionsOperations = {
  storyDeletionKey(this: Conversation, side: HistoryRef['from'], storyId: string): string {
    return storyDeletionKey(this.historyKey, side, storyId);
  },

  async storyDeleted(this: Conversation, side: HistoryRef['from'], storyId: string): Promise<boolean> {
    return (await keyValueStore.getItem(this.storyDeletionKey(side, storyId))) !== null;
  },

  /** Deletes an own status for both sides. To delete it again does no harm. */
  async deleteStory(this: Conversation, statusStory: StatusStory): Promise<void> {
    const road = await chooseRoad(this);
    this.assertOpen();
    const story = parseStatusStory(statusStory);
    await this.serialize(async () => {
      const files = this.pendingWork()
        .storiesAndCovers.filter(({ from, statusStory }) => from === 'me' && statusStory?.id === story.id)
        .map(({ id }) => id);
      await changeRecord(this, this.storyDeletionKey('me', story.id), record => {
        const deletion = record ?? { story, ...keepDeletion(this, road, { storyDeletion: story }) };
        return withFiles(deletion, files);
      });
      await this.commit([]);
    });
    await this.flushStoryDeletions().catch(() => {});
  },

  /** The uploaded files of these own messages go with their deleted status. */
  async queueStoryFiles(this: Conversation, storyId: string, messageIds: readonly string[]): Promise<void> {
    if (!messageIds.length) return;
    const key = this.storyDeletionKey('me', storyId);
    await changeRecord(this, key, record => record && withFiles(record, messageIds));
  },

  /** Carries out what deleted statuses still ask of the server and of the peer. */
  async flushStoryDeletions(this: Conversation): Promise<void> {
    if (this.closed || !this.server) return;
    await this.changeRuns('story deletions', () => this.storyDeletions.workOff(key => finishDeletion(this, key)));
  },
};

/** True when nothing is left to do until the status has ended; its record goes at the first start after that. */
async function finishDeletion(chat: Conversation, key: string): Promise<boolean> {
  chat.assertOpen();
  const { identity } = chat;
  if (await isLegacyRecoveryCancelled(identity.publicKey, key)) return true;
  const stored = await keyValueStore.getItem(key);
  if (stored === null) return true;
  const record = openRecord(stored, identity);
  await takeFilesBack(chat, key, record.pendingFiles ?? []);
  if (record.story.expiresAt <= Date.now()) {
    await changeRecord(chat, key, present => (present?.pendingFiles?.length ? present : undefined));
    return true;
  }
  if (record.packetId && !record.sent) {
    await sendKept(chat, record as KeptPacket);
    await changeRecord(chat, key, present => present && { ...present, sent: true });
  }
  return true;
}

async function takeFilesBack(chat: Conversation, key: string, ids: readonly string[]): Promise<void> {
  for (let start = 0; start < ids.length; start += MOST_FILES) {
    const some = ids.slice(start, start + MOST_FILES);
    await removeContent(
      chat,
      some.map(id => ({ id, from: 'me', attachment: true })),
    );
    await chat.server!.revokeFiles(some);
    await changeRecord(chat, key, record => {
      return record && { ...record, pendingFiles: record.pendingFiles?.filter(id => !some.includes(id)) };
    });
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

/** Nothing to store removes the record. */
async function changeRecord(
  chat: Conversation,
  key: string,
  change: (record: StoryDeletionRecord | undefined) => StoryDeletionRecord | undefined,
): Promise<void> {
  await socialLetterStorage.changeRevocation(key, stored => {
    chat.assertOpen();
    const record = change(stored === null ? undefined : openRecord(stored, chat.identity));
    return record ? encryptLocal(record, chat.identity, randomBytes) : null;
  });
  chat.storyDeletions.add(key);
}
