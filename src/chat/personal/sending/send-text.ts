import { isTextWithin } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { hex } from '@/core/crypto/codecs';
import { INVALID_MESSAGE_LENGTH, MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import { validateSpecialContent } from '@/core/formats/special-content';
import { assertShareableContact } from '@/model/contacts/unshareable-contacts';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { ChatMessage, MessageOptions } from '@/model/messages/message-records';
import { SECURE_MESSAGING_REQUIRED } from '@/net/api/fence/secure-switches';
import { randomBytes } from '@/platform/random';
import { isSecureChatActive } from '@/secure/protocol/chat/active-rule';
import type { ComposerSubmission, OutgoingIntent } from '../../outgoing-intent';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import { storeMessage } from './store-message';

type WritingChat = ChatCore & Pick<Conversation, 'departures' | 'places' | 'publications' | 'unsavedTexts'>;

/**
 * Stores a text and sends it. `onSaved` is called when it is stored: from then on it leaves, also after a restart. Resolves
 * when the first attempt to send it has succeeded, and fails with that attempt. Calls take their places at once, unless
 * `given` is one that was taken before.
 */
export async function sendText(
  chat: WritingChat,
  text: string,
  onSaved?: (id: string) => void,
  options: MessageOptions = {},
  composer?: ComposerSubmission,
  given?: OutgoingIntent,
): Promise<void> {
  const content = parseContent(chat, text, options);
  chat.assertOpen();
  // A text that can't leave yet stays in the field.
  if (SECURE_MESSAGING_REQUIRED && composer) await isSecureChatActive(chat.identity.publicKey, chat.secureTarget);
  const intent = given ?? (content.profileCover ? undefined : chat.places.reserveOutgoingLane('text'));
  const { id, time } = intent ?? { id: hex(randomBytes(16)), time: sharedTime() };
  const message: ChatMessage = { id, ...content, from: 'me', time, status: 'pending' };
  const send = async () => {
    onSaved?.(id);
    if (message.profileCover) await chat.publications.purgeExpiredStories();
    await chat.retry(id);
  };
  if (composer && intent) return submit(chat, message, intent, composer, send);
  const store = (check?: () => void) => storeMessage(chat, message, check);
  await (intent ? chat.places.store(intent, true, store) : store());
  await send();
}

function parseContent(chat: WritingChat, text: string, options: MessageOptions): { text: string } & MessageOptions {
  if (options.sharedContact) assertShareableContact(options.sharedContact.publicKey);
  const trimmed = text.trim();
  if (!isTextWithin(trimmed, 1, MESSAGE_TEXT_LIMIT)) throw new Error(INVALID_MESSAGE_LENGTH);
  const parsed = parseMessageOptions(options, [chat.identity.publicKey, chat.peer]);
  validateSpecialContent(parsed, 'text');
  return { text: trimmed, ...parsed };
}

/** Shows the text at once, then records, stores and sends it. */
function submit(
  chat: WritingChat,
  message: ChatMessage,
  intent: OutgoingIntent,
  composer: ComposerSubmission,
  send: () => Promise<void>,
): Promise<void> {
  const { departures, places, unsavedTexts } = chat;
  const keep = () => unsavedTexts.keep(message, composer.draft.stamp);
  const discard = () => unsavedTexts.forget(message.id);
  const save = async () => {
    try {
      await (composer.preserve ? composer.preserve(keep, discard) : keep());
      await places.store(intent, false, check => storeMessage(chat, message, check));
    } catch (error) {
      intent.deferPreparationFailure();
      throw error;
    }
  };
  const saved = async () => {
    await discard().catch(() => {});
    await send();
  };
  return departures.texts.enqueue(message, save, saved, intent.cancel, id => composer.accepted(id));
}
