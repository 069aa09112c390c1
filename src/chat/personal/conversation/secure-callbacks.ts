import { failSocialDelivery, findSocialLetter, setSocialStatus } from '@/model/envelopes/letter-store';
import { findMessage } from '@/model/messages/history-merge';
import type { SecureDeliveryFailure } from '@/secure/protocol/chat/received-message';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import type { Conversation } from './conversation';

export const secureCallbacksOperations = {
  /** The relay has taken an own message. `guard` fails once that is no concern of this chat any more. */
  publishedSecure(this: Conversation, id: string, guard: () => void = () => {}): Promise<void> {
    return this.serialize(async () => {
      guard();
      const message = findMessage(this.messages, { id, from: 'me' });
      if (!message || message.deleted) return publishEnvelope(this, id, guard);
      if (message.secureFailure) {
        throw new Error('Противоречивое подтверждение доставки. Сообщение сохранено.');
      }
      const { status, securePending } = message;
      if (status !== 'pending' && !securePending) return;
      const next = { ...message, securePending: false, status: status === 'delivered' ? status : 'queued' } as const;
      await this.commit([next], guard);
    });
  },

  /** An own message will never be delivered. */
  async failedSecure(this: Conversation, failure: SecureDeliveryFailure, guard: () => void = () => {}): Promise<void> {
    const { id, room, device, reason } = failure;
    await this.serialize(async () => {
      guard();
      const message = findMessage(this.messages, { id, from: 'me' });
      if (!message || message.deleted) {
        const check = () => {
          guard();
          this.assertOpen();
        };
        return failSocialDelivery(this.identity, this.peer, failure, check);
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
      await this.commit([{ ...message, secureFailure: reason, securePending: true }], guard);
    });
  },

  /** Prepares a secure chat before its first message, where one is needed. */
  async prepareProtection(this: Conversation): Promise<void> {
    this.assertOpen();
    await prepareSecureChat(this.identity.publicKey, this.secureTarget);
    this.assertOpen();
  },
};

async function publishEnvelope({ identity, peer }: Conversation, id: string, guard: () => void): Promise<void> {
  const letter = await findSocialLetter(identity, { peer, from: 'me', id });
  guard();
  if (letter?.secureFailure) throw new Error('Противоречивое подтверждение доставки конверта.');
  if (letter?.secureRoom) await setSocialStatus(identity, peer, [id], 'queued', guard);
}
