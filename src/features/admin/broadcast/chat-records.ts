/*
 * Puts an administrator's broadcast into the chats with its recipients in two steps, one on each
 * side of the sending. Staging keeps an encrypted message under a key of its own beside the chat's
 * history; saving merges the message into that history and then removes the staged one. Both build
 * the messages anew from the same deliveries, so the ids agree while the times may differ.
 */
import { sharedTime } from '@/basics/shared-time';
import type { Identity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { chatHistoryKey } from '@/core/crypto/profile/stored-keys';
import { readLocalHistory, writeLocalHistory } from '@/core/storage/history/history-envelope';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { loadHistoryDeletions } from '@/model/messages/deletion-marks';
import { findMessage, mergeHistories } from '@/model/messages/history-merge';
import { chatsImported } from '@/model/messages/local/imported-chats';
import type { ChatMessage } from '@/model/messages/message-records';
import { deleteLocalMessages } from '@/model/messages/tombstones';
import { keyValueStore } from '@/platform/key-value-store';
import type { PreparedBroadcast } from './announcement';

type Own = { identity: Identity; historyKey: string; message: ChatMessage };

/** Before it is sent: a receipt that comes early finds the message in the chat with its recipient. */
export async function stageBroadcastChats(prepared: PreparedBroadcast, text: string): Promise<void> {
  for (const { identity, historyKey, message } of await ownMessages(prepared, text)) {
    await socialLetterStorage.change(
      stagedKey(historyKey, message),
      staged => staged ?? encryptLocal(message, identity, random),
    );
  }
}

/** After it was sent: the message stands in all the chats, once, however often this is repeated. */
export async function saveBroadcastChats(prepared: PreparedBroadcast, text: string): Promise<void> {
  for (const { identity, historyKey, message } of await ownMessages(prepared, text)) {
    const deleted = await loadHistoryDeletions(keyValueStore, historyKey, identity);
    // Nothing stored counts as an empty history. A message that is already there leaves the stored
    // text untouched, and the deletion marks are applied after the merge, so a repeat doesn't
    // bring back what was deleted meanwhile.
    await socialLetterStorage.change(historyKey, stored => {
      const history = mergeHistories([], stored === null ? [] : readLocalHistory(historyKey, stored, identity));
      if (findMessage(history, message)) return stored;
      const next = deleteLocalMessages(mergeHistories([history], [message]), deleted);
      return writeLocalHistory(historyKey, next, identity, random);
    });
    await keyValueStore.setItem(`${historyKey}:admin-import-revision`, String(message.time));
    // Last, so that a failure while the history is written leaves the staged message in place.
    await keyValueStore.removeItem(stagedKey(historyKey, message));
  }
  chatsImported.notify();
}

const stagedKey = (historyKey: string, { id }: ChatMessage) => `${historyKey}:admin-pending:${id}`;

/** What the administrator's side of each chat shows. */
async function ownMessages({ deliveries }: PreparedBroadcast, text: string): Promise<Own[]> {
  const identity = await getIdentity();
  const time = sharedTime();
  return deliveries.flatMap(({ id, recipient }) => {
    // A delivery without an id gives no message, and flatMap drops its empty list.
    if (id === undefined) return [];
    const historyKey = chatHistoryKey(identity.publicKey, recipient);
    return { identity, historyKey, message: { id, from: 'me', time, text: text.trim(), status: 'queued' } };
  });
}
