import { readLocalHistoryAsync } from '@/core/storage/history/history-envelope';
import { decryptLocalAsync } from '@/core/storage/history/large-history-crypto';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { saveHistoryDeletions } from '@/model/messages/deletion-marks';
import { findMessage, mergeHistories } from '@/model/messages/history-merge';
import { personalHistoryKeys } from '@/model/messages/local/chat-loaders';
import { type ChatMessage, historyKey as nameOf } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { registerSecureChatEndpoint } from '@/secure/protocol/chat/endpoints';
import { failedSecure, publishedSecure } from '../reception/delivery-outcome';
import { takeLastEnvelopes } from '../reception/last-envelopes';
import { receiveSecure } from '../reception/receive-secure';
import type { ChatCore } from './chat-core';
import type { Conversation } from './conversation';

export const loadingOperations = {
  /** Loads and shows the history, and takes the chat's secure messages from then on. After a failure it may be tried again. */
  async load(this: Conversation): Promise<void> {
    await this.serial(() => loadMessages(this));
    const unsaved = await this.unsavedTexts.read();
    if (unsaved !== null) await this.unsavedTexts.restoreComposerText(unsaved, await readDeletedNames(this));
    this.assertOpen();
    this.publishMessages();

    this.unregisterSecure?.();
    this.unregisterSecure = registerSecureChatEndpoint(this.identity.publicKey, this.secureTarget, {
      receive: message => receiveSecure(this, message),
      takeOrdinary: () => takeLastEnvelopes(this),
      published: (id, _sequence, guard) => publishedSecure(this, id, guard),
      failed: (failure, guard) => failedSecure(this, failure, guard),
    });
    this.receipts.flushSecureReceipts().catch(() => {});
  },
};

async function loadMessages(chat: Conversation): Promise<void> {
  const { locations } = chat;
  await locations.load();
  chat.messages = locations.overlayImmediateStops(await chat.history.read());
  chat.assertOpen();
  await locations.persistLocationStops(chat.messages);
  const missing = [...(await readOlderMessages(chat)), ...(await locations.lostLocationStops())];
  if (missing.length) await chat.commit(missing);
  await markTombstones(chat);
}

/** What was deleted stays deleted, also when another copy of it comes. */
async function markTombstones(chat: ChatCore): Promise<void> {
  const tombstones = chat.messages.filter(({ deleted }) => deleted);
  if (!tombstones.length) return;
  const { historyKey, identity } = chat;
  const marked = await readDeletedNames(chat);
  const unmarked = tombstones.filter(message => !marked.has(nameOf(message)));
  if (unmarked.length) await saveHistoryDeletions(keyValueStore, historyKey, identity, unmarked, randomBytes);
  chat.assertOpen();
}

/** Every message that was deleted here or for both sides, by side and id. */
async function readDeletedNames({ historyKey }: ChatCore): Promise<Set<string>> {
  const [marks, commands] = [`${historyKey}:deleted:`, `${historyKey}:delete-all:`];
  const [marked, commanded] = await Promise.all([keyValueStore.getKeys(marks), keyValueStore.getKeys(commands)]);
  return new Set([...marked.map(key => key.slice(marks.length)), ...commanded.map(key => key.slice(commands.length))]);
}

/** Messages of the two older kinds of connection that this history hasn't taken over yet. */
async function readOlderMessages(chat: ChatCore): Promise<ChatMessage[]> {
  const { identity, peer, messages } = chat;
  const [offline, direct] = personalHistoryKeys(identity.publicKey, peer);
  const histories: unknown[] = [];
  for (const key of [offline, direct]) {
    const text = await socialLetterStorage.get(key);
    chat.assertOpen();
    if (text === null) continue;
    histories.push(await readLocalHistoryAsync(key, text, identity, decryptLocalAsync, chat.historySignal()));
    chat.assertOpen();
  }
  return mergeHistories(histories, []).filter(older => {
    const held = findMessage(messages, older);
    return !held || (older.deleted && !held.deleted);
  });
}
