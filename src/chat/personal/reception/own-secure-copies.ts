/*
 * Records in the local history what the user sent, so that messages from another own device appear
 * here too. The entry function branches by packet type: texts, recordings and files become
 * messages, a social packet becomes a letter, and reactions, locations and receipts change
 * messages that exist already. The same item may arrive more than once, so new data is compared or
 * merged with what is held. Fetching of files starts after the record is stored, and nobody waits
 * for it.
 */
import type { Attachment } from '@/core/formats/attachment';
import type { SecureMedia } from '@/core/formats/secure-media';
import { parseVoiceMetadata, type VoiceMessage } from '@/core/formats/voice-message';
import { saveVoice } from '@/core/storage/media/voice-store';
import { listSocialLettersFor, removeSocialLetter, saveSocialLetter } from '@/model/letters/letter-store';
import { mergeSocialLetter, type SocialContent, type SocialLetter } from '@/model/letters/social-letter';
import { sameRecord } from '@/model/messages/history-lists';
import { findMessage } from '@/model/messages/history-merge';
import { applyLocationChange, type LocationUpdate } from '@/model/messages/live-location';
import type { ChatMessage } from '@/model/messages/message-records';
import { newerReaction, type Reaction } from '@/model/messages/reactions';
import type { SecureReceivedMessage } from '@/secure/protocol/chat/received-message';
import { envelopeWithdrawalPending } from '../../letters/withdrawal-list';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import type { MessageContent, PacketContent, ReceiptContent } from './packet-content';
import type { ParsedReceipt } from './receipt-records';
import { applyDeletion } from './receive-receipt';
import { asContent, RefusedContentError } from './refused-content';

/** Brings into the chat what was sent in it, from this device or from another own one. */
export async function archiveSecureOwn(
  chat: Conversation,
  source: SecureReceivedMessage,
  said: PacketContent,
  media: SecureMedia | undefined,
): Promise<void> {
  switch (said.type) {
    case 'text':
    case 'voice':
    case 'attachment':
      return archiveMessage(chat, source, said.content, media);
    case 'social':
      return archiveEnvelope(chat, source, said.content);
    case 'reaction':
      return archiveReaction(chat, source, said.content);
    case 'location':
      return archiveLocation(chat, said.content);
    case 'receipt':
      return archiveReceipt(chat, source, said.content);
  }
}

/** A streamed video is stored before its message leaves. Another own device can't fetch it: it is sealed for the peer. */
export function assertOwnVideo({ messages }: ChatCore, id: string, { name }: Attachment): void {
  // A message deleted here passes as well, for archiveMessage leaves it alone anyway. Otherwise
  // the held one needs `mediaV2` and an attachment of the same name.
  const held = findMessage(messages, { id, from: 'me' });
  if (held?.deleted || (held?.mediaV2 && held.attachment?.name === name)) return;
  throw new RefusedContentError('Не найдена локальная отправка защищённого видео.');
}

/**
 * `recording` is split off from the content, so the sound itself goes to the voice store and
 * doesn't end up in the message record.
 */
async function archiveMessage(
  chat: Conversation,
  { id, room, senderDevice, published, payload }: SecureReceivedMessage,
  { recording, ...content }: MessageContent & { recording?: VoiceMessage },
  secureMedia: SecureMedia | undefined,
): Promise<void> {
  const source = { secureRoom: room, secureSender: senderDevice };
  // Unpublished gives status 'pending' and `securePending: true`; published gives 'queued' and no
  // `securePending` member at all.
  const message: ChatMessage = {
    id,
    from: 'me',
    ...content,
    time: payload.time,
    status: published ? 'queued' : 'pending',
    ...source,
    ...(!published && { securePending: true }),
    ...(secureMedia && { secureMedia, mediaDownload: 'pending' }),
  };
  // Lookup, comparison and commit belong in one serial step, because the commit relies on what the
  // lookup found.
  await chat.serial(async () => {
    const held = findMessage(chat.messages, message);
    if (!held) {
      // The sound is saved first: if that fails, no message is committed that would lack its
      // recording.
      if (recording) await saveVoice(chat.identity, chat.peer, 'me', id, recording);
      return chat.commit([message]);
    }
    if (held.deleted) return;
    const { time, text, attachment } = held;
    // The same id must mean the same content. A repeat with another time, text or attachment is
    // refused and doesn't overwrite the held one.
    if (time !== message.time || text !== message.text || !sameRecord(attachment, message.attachment)) {
      throw new RefusedContentError('Повторное своё сообщение содержит другие данные.');
    }
    // A repeat from the same room and device is written again only if it brings media that the
    // held message lacks. The held record, with its status, is the base, and only source and media
    // are laid over it.
    const isKnown = held.secureRoom === room && held.secureSender === senderDevice;
    if (isKnown && (!secureMedia || held.secureMedia)) return;
    await chat.commit([{ ...held, ...source, ...(secureMedia && { secureMedia }) }]);
  });
  // Looked up again because a repeat keeps the held record, whose `mediaDownload` may differ from
  // that of `message`.
  const stored = findMessage(chat.messages, message);
  if (stored?.mediaDownload) chat.secureFiles.finishSecureAttachment(stored).catch(() => {});
}

async function archiveEnvelope(
  chat: Conversation,
  { id, room, senderDevice, published, payload }: SecureReceivedMessage,
  { voice, ...content }: SocialContent,
): Promise<void> {
  const { identity, peer } = chat;
  // Asked before the work and again after saving: a withdrawal may be noted during the awaits in
  // between, and then the letter just saved has to go again.
  const isTakenBack = () => envelopeWithdrawalPending(identity, peer, id, true);
  if (await isTakenBack()) return;
  const letters = await listSocialLettersFor(identity);
  const held = letters.find(letter => letter.peer === peer && letter.from === 'me' && letter.id === id);
  const letter: SocialLetter = {
    id,
    peer,
    from: 'me',
    ...content,
    time: payload.time,
    status: published ? 'queued' : 'pending',
    secureRoom: room,
    secureSender: senderDevice,
    ...(held?.secureCheckpoint && { secureCheckpoint: held.secureCheckpoint }),
    ...(voice && { voice: parseVoiceMetadata(voice) }),
  };
  // Called for its check alone, the result is dropped. When the merge throws, neither voice nor
  // letter has been saved yet.
  asContent(() => mergeSocialLetter(letters, letter));
  if (voice && !held) await saveVoice(identity, peer, 'me', id, voice);
  await saveSocialLetter(identity, letter);
  if (await isTakenBack()) await removeSocialLetter(identity, letter);
  else chat.secureFiles.finishSecureSocialAttachment(letter).catch(() => {});
}

function archiveReaction(
  chat: ChatCore,
  { id, payload }: SecureReceivedMessage,
  { messageId, author, emoji }: Reaction,
): Promise<void> {
  // `author` is who wrote the message reacted to, not who reacts. The reaction itself goes under
  // `me` below.
  const from = author === chat.identity.publicKey ? 'me' : 'peer';
  return chat.changeMessage({ id: messageId, from }, message => {
    const me = newerReaction(message.reactions?.me, { emoji, time: payload.time, id });
    // When the held reaction wins, the very same object comes back and there is nothing to change.
    return me === message.reactions?.me ? undefined : { ...message, reactions: { ...message.reactions, me } };
  });
}

function archiveLocation(chat: ChatCore, update: LocationUpdate): Promise<void> {
  return chat.changeMessage({ id: update.messageId, from: 'me' }, message => {
    const location = message.location && applyLocationChange(message.location, update);
    // This also covers a message without a location: both sides are undefined, so no change is
    // made.
    return location === message.location ? undefined : { ...message, location };
  });
}

async function archiveReceipt(
  chat: Conversation,
  { payload }: SecureReceivedMessage,
  content: ReceiptContent,
): Promise<void> {
  // Plain delivery receipts, profiles and story deletions fall through and change nothing here.
  if (content.kind === 'deletion') {
    await applyDeletion(chat, content.ids, 'me');
  } else if (content.kind === 'receipt' && content.read) {
    await chat.serial(() => markReadElsewhere(chat, content, payload.time));
  }
}

/** The other device has told the peer already. */
async function markReadElsewhere(chat: ChatCore, { ids, previewIds = [] }: ParsedReceipt, time: number): Promise<void> {
  const read = ids.flatMap(id => {
    const message = findMessage(chat.messages, { id, from: 'peer' });
    // A preview counts for messages with an attachment only. Ids that aren't found are passed over
    // as well.
    if (!message || (previewIds.includes(id) && !message.attachment)) return [];
    // The first reading time stays: with `readAt` 5 held and a receipt of time 9, it remains 5.
    return [{ ...message, readAt: message.readAt ?? time, readReceiptSent: true }];
  });
  if (read.length) await chat.commit(read);
}
