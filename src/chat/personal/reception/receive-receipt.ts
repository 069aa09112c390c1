/*
 * Applies the peer's control packets to one conversation: deleted messages, a deleted story, a new
 * profile, and confirmations that messages arrived or were read. The branch follows the kind of
 * the content, and those that change the history do so inside chat.serial, ending in chat.commit.
 * A confirmation takes the longest path: its ids are matched to messages, then to stored
 * announcements, and the rest are taken as ids of letters. Envelopes, recordings and files are
 * removed after the history step has succeeded, so an error before that leaves them in place.
 */
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import type { StatusStory } from '@/core/formats/special-content';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { voiceBlobs } from '@/core/storage/media/blob-store';
import { applyContactProfile } from '@/model/contacts/published-profile';
import { listSocialLettersFor, setSocialStatus } from '@/model/letters/letter-store';
import { saveHistoryDeletions } from '@/model/messages/deletion-marks';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { removeContent, removeStableEnvelopes } from '../changes/message-content';
import { storyDeletionKey } from '../changes/story-deletion-marks';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import { keepEarlyReceipt } from '../media/outgoing/resume-record';
import type { ReceiptContent } from './packet-content';
import { applyReceipt, type ParsedReceipt } from './receipt-records';
import { RefusedContentError } from './refused-content';

export async function receiveReceipt(chat: Conversation, content: ReceiptContent): Promise<void> {
  switch (content.kind) {
    case 'deletion':
      return applyDeletion(chat, content.ids, 'peer');
    case 'story-deletion':
      return deleteStory(chat, content.story);
    case 'profile':
      return applyContactProfile(chat.peer, content.profile, chat.pairGeneration);
    case 'receipt':
      return confirmDelivery(chat, content);
  }
}

/** Deletes messages of one side because that side asked for it. */
export async function applyDeletion(
  chat: Conversation,
  ids: readonly string[],
  from: HistoryRef['from'],
): Promise<void> {
  const { identity, historyKey } = chat;
  const refs = ids.map((id): HistoryRef => ({ id, from }));
  await chat.serial(async () => {
    // An id that matches no message gives undefined, passes the check and still gets a deletion
    // mark. One story or profile cover among the ids refuses the whole packet before anything is
    // stored.
    const named = refs.map(ref => findMessage(chat.messages, ref));
    if (named.some(message => message?.statusStory || message?.profileCover)) {
      throw new RefusedContentError('Для этой публикации используется отдельное удаление.');
    }
    // The marks are stored before the commit, so they are kept even when the commit fails.
    await saveHistoryDeletions(keyValueStore, historyKey, identity, refs, randomBytes);
    await chat.commit([]);
  });
  await removeContent(
    chat,
    refs.map(ref => ({ ...ref, attachment: true, voice: true })),
  );
}

function deleteStory(chat: ChatCore, story: StatusStory): Promise<void> {
  const { identity } = chat;
  return chat.serial(async () => {
    // A repeat finds the stored record and keeps it as it is, without sealing the story again.
    await socialLetterStorage.changeRevocation(storyDeletionKey(chat.historyKey, 'peer', story.id), stored => {
      return stored ?? encryptLocal({ story }, identity, randomBytes);
    });
    await chat.commit([]);
  });
}

async function confirmDelivery(chat: Conversation, receipt: ParsedReceipt): Promise<void> {
  // A preview that arrived doesn't confirm its message: ids a, b, c with previewIds b leave a and
  // c.
  const confirmed = receipt.ids.filter(id => !receipt.previewIds?.includes(id));
  const others = await chat.serial(() => confirmMessages(chat, receipt, confirmed));
  chat.outgoingVideos.finishDeliveredVideos();
  if (others.length) await confirmEnvelopes(chat, others);
  // This must come after confirmMessages, where the outbox takes note of early receipts. What is
  // confirmed early keeps its envelopes and its recording.
  const whole = confirmed.filter(id => !chat.outbox.isConfirmedEarly(id));
  await removeStableEnvelopes(chat, whole);
  for (const id of whole) await voiceBlobs.remove(`${chat.historyKey}:outbox:${id}`);
}

/** Gives the confirmed ids that belong to no message: those of envelopes. */
async function confirmMessages(
  chat: Conversation,
  { ids, read, previewIds }: ParsedReceipt,
  confirmed: readonly string[],
): Promise<string[]> {
  const known = ids.flatMap(id => findMessage(chat.messages, { id, from: 'me' }) ?? []);
  // An unknown preview id is dropped here, since just confirmed ids are searched for further.
  // Messages that were given up count as known, so they aren't mistaken for letters.
  const missing = confirmed.filter(id => !known.some(message => message.id === id));
  const staged = await readStagedBroadcasts(chat, missing);
  // What was given up stays undelivered, whatever the peer says.
  const isGivenUp = ({ secureFailure, mediaV2SendCancelled }: ChatMessage) => secureFailure ?? mediaV2SendCancelled;
  const before = [...known.filter(message => !isGivenUp(message)), ...staged];
  const unfinished = await keepEarlyReceipts(chat, known, confirmed);
  // Unfinished files go into the same list as previews, so applyReceipt treats both alike.
  const after = applyReceipt(before, ids, read, Date.now(), [...(previewIds ?? []), ...unfinished]).map(message =>
    message.locationInitial && confirmed.includes(message.id) ? withoutFirstLocation(message) : message,
  );
  // The comparison is by place and identity: applyReceipt has to keep the order and return an
  // untouched message as the same object. Announcements are committed even when unchanged, because
  // the history doesn't hold them yet.
  const changed = after.filter((message, place) => message !== before[place] || staged.includes(message));
  if (changed.length) await chat.commit(changed);
  return missing.filter(id => !staged.some(message => message.id === id));
}

/** Whoever deletes a file or video that still comes in has it, and for its sender it stays one that can go on. */
async function keepEarlyReceipts(
  chat: Conversation,
  known: readonly ChatMessage[],
  confirmed: readonly string[],
): Promise<string[]> {
  const kept = chat.outbox.keepEarlyReceipts(confirmed);
  for (const { id, deleted, status, mediaV2 } of known) {
    // The record is written for a confirmed message that is still pending and open; the check
    // comes first, so others cause no write.
    const isOpen = !deleted && status === 'pending' && mediaV2?.state === 'open' && confirmed.includes(id);
    if (isOpen && (await keepEarlyReceipt(chat, id))) kept.push(id);
  }
  return kept;
}

async function confirmEnvelopes(chat: ChatCore, ids: readonly string[]): Promise<void> {
  const { identity, peer } = chat;
  const letters = await listSocialLettersFor(identity);
  // As with messages, a late confirmation doesn't turn a letter of one's own that has failed into
  // a delivered one.
  const failed = letters.filter(letter => letter.from === 'me' && letter.peer === peer && letter.secureFailure);
  const confirmed = ids.filter(id => !failed.some(letter => letter.id === id));
  await setSocialStatus(identity, peer, confirmed, 'delivered', () => chat.assertOpen());
}

/** An announcement of the administrators is in the history of a chat once its recipient has it. */
async function readStagedBroadcasts(
  { historyKey, identity }: ChatCore,
  ids: readonly string[],
): Promise<ChatMessage[]> {
  if (!ids.length) return [];
  const stored = await keyValueStore.multiGet(ids.map(id => `${historyKey}:admin-pending:${id}`));
  // A key without a value comes back as null and is skipped; its id then goes on to the letters.
  return stored.flatMap(([, sealed]) => (sealed === null ? [] : [decryptLocal(sealed, identity) as ChatMessage]));
}

/**
 * The copy is a new object, so confirmMessages sees the message as changed and commits it.
 */
function withoutFirstLocation({ locationInitial: _, ...message }: ChatMessage): ChatMessage {
  return message;
}
