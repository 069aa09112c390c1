import { promoteContact } from '@/model/contacts/contact-order';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage } from '@/model/messages/message-records';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import type { ChatCore } from '../conversation/chat-core';
import { awaitsOrdinarySending } from '../conversation/work-index';
import { withAudience } from './audience';

/** What lies on this device beside a message. */
type MessageFiles = { save(): Promise<void>; remove(): Promise<void> };

/**
 * Stores a new own message, once: from then on it is sent, whatever becomes of this run of the app. The files first: a message
 * that is in the history has all that belongs to it. `check` fails once the message is not to be sent any more.
 */
export async function storeMessage(
  chat: ChatCore,
  message: ChatMessage,
  check: () => void = () => {},
  files?: MessageFiles,
): Promise<void> {
  const audience = await prepareSecureChat(chat.identity.publicKey, chat.secureTarget);
  const append = () =>
    chat.serial(async () => {
      check();
      if (!findMessage(chat.messages, message)) await appendOutgoing(chat, withAudience(message, audience));
    });
  if (!files) return append();
  chat.assertOpen();
  check();
  try {
    await files.save();
    await append();
  } catch (failure) {
    await files.remove().catch(() => {});
    throw failure;
  }
}

/** Puts a new own message into the history. Called inside `serial`. */
export async function appendOutgoing(chat: ChatCore, message: ChatMessage): Promise<void> {
  await chat.commit([message]);
  const stored = findMessage(chat.messages, message);
  if (stored && awaitsOrdinarySending(stored)) void promoteOutgoingContact(chat);
}

/** What was written to the contact brings them to the front of the contact list. */
export async function promoteOutgoingContact({ closed, identity, peer }: ChatCore): Promise<void> {
  if (!closed) await promoteContact(peer, identity.publicKey).catch(() => {});
}
