import { failSocialDelivery, findSocialLetter, setSocialStatus } from '@/model/letters/letter-store';
import { findMessage } from '@/model/messages/history-merge';
import type { SecureDeliveryFailure } from '@/secure/protocol/chat/received-message';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import type { Conversation } from './conversation';

export const secureCallbacksOperations = {
  /** Prepares a secure chat before its first message, where one is needed. */
  async prepareProtection(this: Conversation): Promise<void> {
    this.assertOpen();
    await prepareSecureChat(this.identity.publicKey, this.secureTarget);
    this.assertOpen();
  },
};

/** The relay has taken an own message. `guard` fails once that is no concern of this chat any more. */
export function publishedSecure(conversation: Conversation, id: string, guard: () => void = () => {}): Promise<void> {
  return conversation.serialize(async () => {
    guard();
    const message = findMessage(conversation.messages, { id, from: 'me' });
    if (!message || message.deleted) return publishEnvelope(conversation, id, guard);
    if (message.secureFailure) {
      throw new Error('Противоречивое подтверждение доставки. Сообщение сохранено.');
    }
    const { status, securePending, mediaV2 } = message;
    // Only the message of a video has left: the film is still on its way.
    if (mediaV2?.state === 'open' || (status !== 'pending' && !securePending)) return;
    const next = { ...message, securePending: false, status: status === 'delivered' ? status : 'queued' } as const;
    await conversation.commit([next], guard);
  });
}

/** An own message will never be delivered. */
export async function failedSecure(
  conversation: Conversation,
  failure: SecureDeliveryFailure,
  guard: () => void = () => {},
): Promise<void> {
  const { id, room, device, reason } = failure;
  await conversation.serialize(async () => {
    guard();
    const message = findMessage(conversation.messages, { id, from: 'me' });
    if (!message || message.deleted) {
      const check = () => {
        guard();
        conversation.assertOpen();
      };
      return failSocialDelivery(conversation.identity, conversation.peer, failure, check);
    }
    if (message.secureRoom !== room || message.secureSender !== device) {
      throw new Error('Источник неотправленного сообщения изменился.');
    }
    if (message.status !== 'pending' || message.readAt) {
      throw new Error('Доставленное сообщение нельзя пометить неотправленным.');
    }
    if (message.secureFailure && message.secureFailure !== reason) {
      throw new Error('Статус неотправленного сообщения изменился.');
    }
    await conversation.commit([{ ...message, secureFailure: reason, securePending: true }], guard);
  });
}

async function publishEnvelope({ identity, peer }: Conversation, id: string, guard: () => void): Promise<void> {
  const letter = await findSocialLetter(identity, { peer, from: 'me', id });
  guard();
  if (letter?.secureFailure) throw new Error('Противоречивое подтверждение доставки конверта.');
  if (letter?.secureRoom) await setSocialStatus(identity, peer, [id], 'queued', guard);
}
