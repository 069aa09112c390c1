import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { groupMessageBelongsTo } from '@/model/messages/groups/group-messages';
import { changedMessages } from '@/model/messages/local/chat-history';
import type { GroupMessage } from '@/model/messages/message-records';
import { mediaPrefix } from '../sending/blob-space';
import { removeWaitingWire } from '../sending/waiting-wires';
import { errorText } from './errors';
import type { GroupConversation } from './group-conversation';
import type { GroupCore } from './group-core';
import type { GroupControl, GroupHistoryRecord } from './history-record';
import { type KnownHistory, readStored } from './stored-history';

export const loadingOperations = {
  /** Reads what the device keeps of the chat. A chat that can't be read says why, and takes no secure messages until it can. */
  async load(this: GroupConversation): Promise<void> {
    try {
      await this.serial(() => loadHistory(this));
    } catch (failure) {
      if (!this.closed) {
        this.damage = errorText(failure);
        this.say(this.damage);
        this.detachSecure();
      }
      throw failure;
    }
    if (this.damage !== undefined) {
      this.takeBack(this.damage);
      this.damage = undefined;
      this.attachSecure();
    }
    this.incomingFiles.restoreLocalReadyMedia();
    if (!this.readOnly) this.begunFiles.clear().catch(() => {});
  },

  /** The record as it is stored now. Never asked for inside `change`. */
  async storedRecord(this: GroupConversation): Promise<GroupHistoryRecord> {
    return (await storedHistory(this)).value;
  },
};

function storedHistory(chat: GroupConversation): Promise<KnownHistory> {
  return chat.hub.storage.inTurn(chat.historyKey, () => readStored(chat));
}

async function loadHistory(chat: GroupConversation): Promise<void> {
  const { hub, unsavedTexts } = chat;
  const [stored, texts] = await Promise.all([storedHistory(chat), unsavedTexts.read()]);
  chat.assertOpen();
  const { value: record } = stored;
  if (hub.hooks.reuseUnchangedLocalHistory && chat.applied === record) {
    await chat.openedFiles.invalidatePreparedRows([]);
    await chat.removedFiles.purgeRemovedMedia([]);
    return;
  }
  const before = chat.messages;
  const foreign = record.messages.filter(message => !belongsTo(chat, message));
  const isForeign = ({ senderEpoch }: GroupControl) => senderEpoch !== chat.epoch;
  if (foreign.length || record.controls.some(isForeign)) {
    // Their files first: without their messages nobody knows of them any more.
    for (const message of foreign) {
      await hub.storage.blobRemovePrefix(mediaPrefix(chat, message));
      await removeWaitingWire(chat, message);
    }
    await chat.change(current => ({
      ...current,
      messages: current.messages.filter(message => belongsTo(chat, message)),
      controls: current.controls.filter(control => !isForeign(control)),
    }));
  } else if (chat.stored === stored) {
    // Else somebody has changed it since, and shown that.
    chat.applyLocal(record);
  }
  if (texts !== undefined) {
    await unsavedTexts.restoreComposerText(texts, record.secureHidden ?? []);
    chat.sentWires.removeLeft(record.sentOutbox).catch(() => {});
  }
  const deleted = changedMessages(before, record.messages).filter(message => {
    const known = findGroupMessage(before, message);
    return message.deleted && known && !known.deleted;
  });
  await chat.openedFiles.invalidatePreparedRows(deleted);
  await chat.removedFiles.purgeRemovedMedia(record.localMediaRemoved ?? []);
  hub.emit();
}

function belongsTo({ publicKey, summary, epoch }: GroupCore, message: GroupMessage): boolean {
  return groupMessageBelongsTo(message, publicKey, summary.id, epoch);
}
