/*
 * Records how the sending of an own message ended: taken by the relay, or failed for good. Both
 * outcomes go through the chat's serial queue and look in the history first; a message that is
 * missing or deleted there is looked up among the stored letters instead. A report that
 * contradicts what is stored throws and changes nothing.
 */
import { failSocialDelivery, findSocialLetter, setSocialStatus } from '@/model/letters/letter-store';
import { findMessage } from '@/model/messages/history-merge';
import type { SecureDeliveryFailure } from '@/secure/protocol/chat/received-message';
import type { ChatCore } from '../conversation/chat-core';

/** The relay has taken an own message. `guard` fails once that is no concern of this chat any more. */
export function publishedSecure(chat: ChatCore, id: string, guard: () => void = () => {}): Promise<void> {
  return chat.serial(async () => {
    guard();
    const message = findMessage(chat.messages, { id, from: 'me' });
    if (!message || message.deleted) return publishEnvelope(chat, id, guard);
    if (message.secureFailure) {
      throw new Error('Противоречивое подтверждение доставки. Сообщение сохранено.');
    }
    // A repeated confirmation ends here without a commit, as the message is neither pending nor
    // marked `securePending`.
    const { status, securePending, mediaV2 } = message;
    // Only the message of a video has left: the film is still on its way.
    if (mediaV2?.state === 'open' || (status !== 'pending' && !securePending)) return;
    // A message already delivered keeps that status and only loses its mark; a pending one becomes
    // queued.
    const next = { ...message, securePending: false, status: status === 'delivered' ? status : 'queued' } as const;
    await chat.commit([next], guard);
  });
}

/** An own message will never be delivered. */
export async function failedSecure(
  chat: ChatCore,
  failure: SecureDeliveryFailure,
  guard: () => void = () => {},
): Promise<void> {
  const { id, room, device, reason } = failure;
  await chat.serial(async () => {
    guard();
    const message = findMessage(chat.messages, { id, from: 'me' });
    if (!message || message.deleted) {
      const check = () => {
        guard();
        chat.assertOpen();
      };
      return failSocialDelivery(chat.identity, chat.peer, failure, check);
    }
    // The failure must name the very room and device stored with the message, or it could mark a
    // different sending.
    if (message.secureRoom !== room || message.secureSender !== device) {
      throw new Error('Источник неотправленного сообщения изменился.');
    }
    if (message.status !== 'pending' || message.readAt) {
      throw new Error('Доставленное сообщение нельзя пометить неотправленным.');
    }
    // The same reason may come twice: the status stays pending after a failure, so the repeat
    // passes these checks and stores the same values.
    if (message.secureFailure && message.secureFailure !== reason) {
      throw new Error('Статус неотправленного сообщения изменился.');
    }
    await chat.commit([{ ...message, secureFailure: reason, securePending: true }], guard);
  });
}

async function publishEnvelope({ identity, peer }: ChatCore, id: string, guard: () => void): Promise<void> {
  const letter = await findSocialLetter(identity, { peer, from: 'me', id });
  // The chat may have moved on during the lookup, so the guard is asked again before anything is
  // judged or written.
  guard();
  if (letter?.secureFailure) throw new Error('Противоречивое подтверждение доставки конверта.');
  if (letter?.secureRoom) await setSocialStatus(identity, peer, [id], 'queued', guard);
}
