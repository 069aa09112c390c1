import { isIdentifier, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { parseSecureChatCheckpoint, type SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { parseSecureMedia } from '@/core/formats/secure-media';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { secureConversationId } from '../trust/chat-context';
import { checkSecureChat } from './active-rule';
import { leaseChats } from './chat-lease';
import { failureOf } from './delivery';
import { mediaDraftKey } from './media-draft';
import { secureMessagingSession } from './session';
import { chatFailure, type SecureChatTarget, secureChatContext } from './target';

export type SecureChatMessage = { type: string; time: number; data: object };

/** What is meant for certain people, and so needs to know who they were. */
const CONTENT = ['text', 'voice', 'attachment', 'social', 'location', 'story'];

/**
 * Sends a message of a secure chat to the members of `checkpoint`, or to nobody. False for an ordinary chat: nothing was sent,
 * and the caller sends the message itself.
 */
export async function sendSecureChat(
  owner: string,
  target: SecureChatTarget,
  messageId: string,
  message: SecureChatMessage,
  notify = false,
  checkpoint?: SecureCheckpoint,
  localRecovery = false,
): Promise<boolean> {
  if (!(await checkSecureChat(owner, target, localRecovery))) return false;
  if (!isIdentifier(messageId, 32)) throw chatFailure();
  const lease = leaseChats(owner);
  const room = secureConversationId(secureChatContext(owner, target));
  const { coordinator } = await lease.wait(secureMessagingSession(owner));
  const { type, time, data } = message;
  // Members without a value are no members on the wire.
  const payload = JSON.parse(JSON.stringify({ v: 3, type, time, data })) as { data: UnknownRecord };
  if (checkpoint && checkpoint.room !== room) throw chatFailure();
  const { secureMedia, location } = payload.data;
  if (secureMedia !== undefined) {
    const audience = await audienceOfFile(owner, room, messageId, secureMedia, checkpoint);
    await coordinator.sendPinnedMedia(audience, messageId, payload, notify);
  } else if (checkpoint) {
    // Whoever shares where they are may stop that before the next connection.
    await coordinator.sendPinnedMedia(checkpoint, messageId, payload, notify, location !== undefined);
  } else if (CONTENT.includes(type)) {
    throw new Error('Сообщение создано до обновления защиты. Проверьте участников и отправьте его заново.');
  } else await coordinator.send(room, messageId, payload, notify);
  if (checkpoint && (await failureOf(owner, room, checkpoint.device, messageId))) {
    throw new Error('Доставка не подтверждена. Сообщение сохранено; чат закрыт или вы больше не участник.');
  }
  return true;
}

/** Those for whom the file of a message was uploaded. */
async function audienceOfFile(
  owner: string,
  room: string,
  id: string,
  described: unknown,
  checkpoint: SecureCheckpoint | undefined,
): Promise<SecureCheckpoint> {
  const media = parseSecureMedia(described);
  const identity = await leaseChats(owner).identity();
  const stored = await attachmentBlobs.get(mediaDraftKey(owner, room, id));
  const draft = stored === null ? undefined : decryptLocal(stored, identity);
  if (isRecord(draft) && checkpoint) {
    const audience = parseSecureChatCheckpoint(draft.checkpoint);
    const isSame =
      JSON.stringify(parseSecureMedia(draft.media)) === JSON.stringify(media) &&
      audience.room === checkpoint.room &&
      audience.device === checkpoint.device &&
      audience.policyDigest === checkpoint.policyDigest;
    if (isSame) return audience;
  }
  throw new Error('Не удалось восстановить проверенную отправку файла.');
}

/** The audience that a message is written for; nothing in an ordinary chat. */
export async function prepareSecureChat(
  owner: string,
  target: SecureChatTarget,
): Promise<SecureCheckpoint | undefined> {
  if (!(await checkSecureChat(owner, target, true))) return undefined;
  const { coordinator } = await secureMessagingSession(owner);
  return coordinator.prepareMedia(secureConversationId(secureChatContext(owner, target)));
}
