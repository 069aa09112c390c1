import { sameKeys } from '@/core/crypto/identity';
import { findGroupMessage, mergeGroupMessages } from '@/model/messages/groups/group-merge';
import { groupMessageBelongsTo } from '@/model/messages/groups/group-messages';
import { changedMessages } from '@/model/messages/local/chat-history';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import { continues } from '../hub/directory-merge';
import type { GroupConversation } from './group-conversation';
import { type GroupControl, type GroupHistoryRecord, NOT_A_MEMBER } from './history-record';
import { rewriteHistory } from './stored-history';

export const historyChangeOperations = {
  /** Fails when the chat was closed, or the membership that it was opened for is over. */
  assertOpen(this: GroupConversation): void {
    this.hub.assertOpen();
    const { closed, summary, epoch, publicKey } = this;
    if (closed || !continues(summary, epoch, publicKey)) throw new Error(NOT_A_MEMBER);
  },

  /** `assertOpen`, for whoever sends: the group may be left to read only, and a send may have been given up. */
  assertSending(this: GroupConversation, signal?: AbortSignal): void {
    this.assertOpen();
    if (this.readOnly) throw new Error('Этот общий чат доступен для чтения. Новые сообщения не отправляются.');
    if (signal?.aborted) throw new Error('Общий чат закрыт.');
  },

  /** `assertOpen`, for work on files: it ends with the profile that it was begun for. */
  assertMediaProfile(this: GroupConversation): void {
    this.assertOpen();
    if (!sameKeys(this.hub.identity, this.mediaIdentity)) throw new Error('Профиль изменился. Откройте файл заново.');
  },

  /** Runs `step` when every earlier one has settled. Whoever makes new messages of the present ones does it inside. */
  serial<Result>(this: GroupConversation, step: () => Promise<Result> | Result): Promise<Result> {
    return this.operations.run('', () => {
      this.assertOpen();
      return step();
    });
  },

  /**
   * Stores what `update` makes of the stored record, and shows it. It is to give new lists with the old messages in them, and
   * may run more than once. `afterWrite` is called as soon as it is stored, whatever fails then. With `detectNew` a new
   * message brings the group to the front of the list.
   */
  async change(
    this: GroupConversation,
    update: (record: GroupHistoryRecord) => GroupHistoryRecord,
    afterWrite?: () => void,
    detectNew = false,
  ): Promise<void> {
    const { before, after } = await rewriteHistory(this, update);
    afterWrite?.();
    this.assertOpen();
    this.applyLocal(after);

    const replaced = changedMessages(after.messages, before.messages);
    if (detectNew) {
      const known = new Set(replaced.map(groupMessageKey));
      const isNew = (message: GroupMessage) => !message.deleted && !known.has(groupMessageKey(message));
      if (changedMessages(before.messages, after.messages).some(isNew)) {
        this.hub.promoteGroup(this.summary.id, this.epoch).catch(() => {});
      }
    }
    this.hub.emit();
    // A text has no file: to look for those of a long chat would take seconds.
    const gone = replaced.filter(message => {
      const left = findGroupMessage(after.messages, message);
      return (message.attachment ?? message.voice) && !message.deleted && (!left || left.deleted);
    });
    if (gone.length) await this.openedFiles.invalidatePreparedRows(gone);
  },

  /** Merges messages into the history, and adds controls that aren't queued yet. */
  async commit(
    this: GroupConversation,
    messages: readonly GroupMessage[],
    controls: readonly GroupControl[] = [],
    afterWrite?: () => void,
    detectNew = false,
  ): Promise<void> {
    const update = (record: GroupHistoryRecord) => {
      const queued = new Set(record.controls.map(({ id }) => id));
      const added = controls.filter(({ id }) => !queued.has(id));
      const merged = mergeGroupMessages(record.messages, messages);
      if (merged === record.messages && !added.length) return record;
      return { ...record, messages: merged, controls: added.length ? [...record.controls, ...added] : record.controls };
    };
    await this.change(update, afterWrite, detectNew);
  },

  /** Shows a record that is stored. */
  applyLocal(this: GroupConversation, record: GroupHistoryRecord): void {
    const { publicKey, summary, epoch } = this;
    const belongs = (message: GroupMessage) => groupMessageBelongsTo(message, publicKey, summary.id, epoch);
    const news = changedMessages(this.messages, record.messages);
    this.messages = news.every(belongs) ? record.messages : record.messages.filter(belongs);
    this.places.comeAfter(news);
    const isOwn = ({ senderEpoch }: GroupControl) => senderEpoch === epoch;
    this.controls = record.controls.every(isOwn) ? record.controls : record.controls.filter(isOwn);
    if (this.applied?.localMediaRemoved !== record.localMediaRemoved) {
      this.removedMediaKeys = new Set(record.localMediaRemoved?.map(groupMessageKey));
    }
    summary.muted = record.muted;
    this.applied = record;

    this.outbox.reservePending();
    this.incomingFiles.dropFinished();
  },
};
