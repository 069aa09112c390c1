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
import type { Conversation } from '../conversation/conversation';
import { keepEarlyReceipt } from '../media/outgoing/resume-record';
import type { ReceiptContent } from './packet-content';
import { applyReceipt, type ParsedReceipt } from './receipt-records';
import { RefusedContentError } from './refused-content';

export async function receiveReceipt(conversation: Conversation, content: ReceiptContent): Promise<void> {
  switch (content.kind) {
    case 'deletion':
      return deleteMessages(conversation, content.ids, 'peer');
    case 'story-deletion':
      return deleteStory(conversation, content.story);
    case 'profile':
      return applyContactProfile(conversation.peer, content.profile, conversation.pairGeneration);
    case 'receipt':
      return confirmDelivery(conversation, content);
  }
}

/** Deletes messages of one side because that side asked for it. */
export async function deleteMessages(
  conversation: Conversation,
  ids: readonly string[],
  from: HistoryRef['from'],
): Promise<void> {
  const { identity, historyKey } = conversation;
  const refs = ids.map((id): HistoryRef => ({ id, from }));
  await conversation.serialize(async () => {
    const named = refs.map(ref => findMessage(conversation.messages, ref));
    if (named.some(message => message?.statusStory || message?.profileCover)) {
      throw new RefusedContentError('Для этой публикации используется отдельное удаление.');
    }
    await saveHistoryDeletions(keyValueStore, historyKey, identity, refs, randomBytes);
    await conversation.commit([]);
  });
  await removeContent(
    conversation,
    refs.map(ref => ({ ...ref, attachment: true, voice: true })),
  );
}

function deleteStory(conversation: Conversation, story: StatusStory): Promise<void> {
  const { identity } = conversation;
  return conversation.serialize(async () => {
    await socialLetterStorage.changeRevocation(storyDeletionKey(conversation.historyKey, 'peer', story.id), stored => {
      return stored ?? encryptLocal({ story }, identity, randomBytes);
    });
    await conversation.commit([]);
  });
}

async function confirmDelivery(conversation: Conversation, receipt: ParsedReceipt): Promise<void> {
  const confirmed = receipt.ids.filter(id => !receipt.previewIds?.includes(id));
  const others = await conversation.serialize(() => confirmMessages(conversation, receipt, confirmed));
  conversation.outgoingVideos.finishDeliveredVideos();
  if (others.length) await confirmEnvelopes(conversation, others);
  const whole = confirmed.filter(id => !conversation.outbox.isConfirmedEarly(id));
  await removeStableEnvelopes(conversation, whole);
  for (const id of whole) await voiceBlobs.remove(`${conversation.historyKey}:outbox:${id}`);
}

/** Gives the confirmed ids that belong to no message: those of envelopes. */
async function confirmMessages(
  conversation: Conversation,
  { ids, read, previewIds }: ParsedReceipt,
  confirmed: readonly string[],
): Promise<string[]> {
  const known = ids.flatMap(id => findMessage(conversation.messages, { id, from: 'me' }) ?? []);
  const missing = confirmed.filter(id => !known.some(message => message.id === id));
  const staged = await readStagedBroadcasts(conversation, missing);
  // What was given up stays undelivered, whatever the peer says.
  const isGivenUp = ({ secureFailure, mediaV2SendCancelled }: ChatMessage) => secureFailure ?? mediaV2SendCancelled;
  const before = [...known.filter(message => !isGivenUp(message)), ...staged];
  const unfinished = await keepEarlyReceipts(conversation, known, confirmed);
  const after = applyReceipt(before, ids, read, Date.now(), [...(previewIds ?? []), ...unfinished]).map(message =>
    message.locationInitial && confirmed.includes(message.id) ? withoutFirstLocation(message) : message,
  );
  const changed = after.filter((message, place) => message !== before[place] || staged.includes(message));
  if (changed.length) await conversation.commit(changed);
  return missing.filter(id => !staged.some(message => message.id === id));
}

/** Whoever deletes a file or video that still comes in has it, and for its sender it stays one that can go on. */
async function keepEarlyReceipts(
  conversation: Conversation,
  known: readonly ChatMessage[],
  confirmed: readonly string[],
): Promise<string[]> {
  const kept = conversation.outbox.keepEarlyReceipts(confirmed);
  for (const { id, deleted, status, mediaV2 } of known) {
    const isOpen = !deleted && status === 'pending' && mediaV2?.state === 'open' && confirmed.includes(id);
    if (isOpen && (await keepEarlyReceipt(conversation, id))) kept.push(id);
  }
  return kept;
}

async function confirmEnvelopes(conversation: Conversation, ids: readonly string[]): Promise<void> {
  const { identity, peer } = conversation;
  const letters = await listSocialLettersFor(identity);
  const failed = letters.filter(letter => letter.from === 'me' && letter.peer === peer && letter.secureFailure);
  const confirmed = ids.filter(id => !failed.some(letter => letter.id === id));
  await setSocialStatus(identity, peer, confirmed, 'delivered', () => conversation.assertOpen());
}

/** An announcement of the administrators is in the history of a chat once its recipient has it. */
async function readStagedBroadcasts(
  { historyKey, identity }: Conversation,
  ids: readonly string[],
): Promise<ChatMessage[]> {
  if (!ids.length) return [];
  const stored = await keyValueStore.multiGet(ids.map(id => `${historyKey}:admin-pending:${id}`));
  return stored.flatMap(([, sealed]) => (sealed === null ? [] : [decryptLocal(sealed, identity) as ChatMessage]));
}

function withoutFirstLocation({ locationInitial: _, ...message }: ChatMessage): ChatMessage {
  return message;
}
