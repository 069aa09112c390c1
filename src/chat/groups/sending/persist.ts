/*
 * Stores a new message in the history, with its media put in place beforehand. `persistOutgoing`
 * guards the place with the flags `saving`, `committed` and `cancelled`, while `store` does the
 * work and sets `committed` from within the commit. Media runs inside `withStage`, whose marker
 * lets leftovers be found after a crash.
 */
import { throwIfAborted } from '@/basics/abort';
import type { GroupMessage } from '@/model/messages/message-records';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import type { OutgoingIntent } from '../../outgoing-intent';
import type { GroupConversation } from '../conversation/group-conversation';
import { activeVideoStages } from './begun-files';
import { mediaPrefix } from './blob-space';
import type { PrepareGroupMedia } from './send-message';
import { findOwnMessage } from './waiting-messages';

export const persistOperations = {
  /** Puts a new message into the history, once. */
  async persistOutgoing(
    this: GroupConversation,
    message: GroupMessage,
    intent: OutgoingIntent,
    cancelOnFailure: boolean,
    prepareMedia?: PrepareGroupMedia,
  ): Promise<void> {
    const state = this.outgoingState(intent);
    if (state.committed) return;
    // A second call during a running store fails instead of storing in parallel; after a commit it
    // simply returns.
    if (state.saving) throw new Error('Не удалось проверить очередь отправки.');
    state.saving = true;
    try {
      await store(this, message, intent, prepareMedia);
    } catch (failure) {
      if (cancelOnFailure) state.cancelled = true;
      throw failure;
    } finally {
      state.saving = false;
      // Example: a store fails before the commit with `cancelOnFailure` set, so `cancelled` is
      // true and `committed` false, and the queue place is given up. If the commit had already
      // happened, the place stays.
      if (state.cancelled && !state.committed) {
        this.departures.queue.cancelPending(intent.id);
        this.outbox.sendDue();
      }
    }
  },
};

/** The files first: a message that is in the history has all that belongs to it. */
async function store(
  chat: GroupConversation,
  message: GroupMessage,
  intent: OutgoingIntent,
  prepareMedia: PrepareGroupMedia | undefined,
): Promise<void> {
  const { hub, publicKey, secureTarget } = chat;
  const state = chat.outgoingState(intent);
  const { cleared } = chat.departures;
  // Repeated after each wait, since the chat may be cleared or the place given up meanwhile.
  const check = () => {
    throwIfAborted(cleared, 'Отправка отменена.');
    chat.outgoingState(intent);
  };
  const secureCheckpoint = await prepareSecureChat(publicKey, secureTarget);
  if (secureCheckpoint) await hub.assertSecureAudience(chat.summary, secureCheckpoint);
  check();
  // The checkpoint is added before the media is prepared, so files and history work from the same
  // record.
  const record = secureCheckpoint ? { ...message, secureCheckpoint } : message;
  const prefix = mediaPrefix(chat, record);
  const commit = () =>
    chat.serial(async () => {
      check();
      const committed = () => {
        state.committed = true;
      };
      // A message already in the history only marks the place as committed, which keeps a repeated
      // store from adding it twice.
      if (findOwnMessage(chat, record.id)) committed();
      else await chat.commit([record], [], committed, true);
    });
  if (!prepareMedia) return commit();
  await withStage(chat, record.id, async () => {
    try {
      await prepareMedia(record, check);
      check();
      await commit();
    } catch (failure) {
      // Files are removed only while no stored message refers to them. A failed cleanup is
      // swallowed so that the caller sees the original failure.
      if (!state.committed) await hub.storage.blobRemovePrefix(prefix).catch(() => {});
      throw failure;
    }
  });
}

/** What a killed app leaves of a file whose message was never stored goes at the next start. */
async function withStage(chat: GroupConversation, id: string, store: () => Promise<void>): Promise<void> {
  const { videoStageKey } = chat;
  const stage = `${videoStageKey}:${id}`;
  // A video that is still being made is staged already, for longer.
  if (activeVideoStages.has(stage)) return store();
  // Set before the first wait, so a second call for the same stage sees it and leaves the marker
  // to the first.
  activeVideoStages.add(stage);
  try {
    await chat.changeVideoStage(videoStageKey, id, true);
    await store();
  } finally {
    activeVideoStages.delete(stage);
    await chat.changeVideoStage(videoStageKey, id, false).catch(() => {});
  }
}
