/*
 * Turns a share that was sealed outside the app into an own message of the chat and starts its
 * sending. The job is first matched with the chat, then its header is opened and matched with the
 * job; after that the file, the envelope and the message are stored in this order. The message
 * comes last, so an import that breaks off earlier leaves no message without its content and can
 * be run again.
 */
import { openOwnShare, type SealedBox } from '@/core/crypto/sealed-packets';
import type { Attachment } from '@/core/formats/attachment';
import { saveAttachment } from '@/core/storage/media/attachment-store';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage } from '@/model/messages/message-records';
import type { SealedPartReader } from '../../../media/transfer/part-exchange';
import type { ChatCore } from '../../conversation/chat-core';
import { parsePacketContent } from '../../reception/packet-content';
import { isMessagePacket } from '../../transport/packet-kinds';
import { stableEnvelope } from '../../transport/stable-envelope';
import { openSealedPart, sealedPartKey } from './sealed-parts';

/** What another app has shared into a chat: the system's share sheet has sealed it already. */
export type PersonalShareJob = {
  readonly owner: string;
  /** Of the message that it becomes. */
  readonly id: string;
  readonly time: number;
  /**
   * The epoch has to equal the chat's `pairGeneration`. If it is left out, the job fits only a
   * chat that has none either.
   */
  readonly target: { readonly kind: string; readonly id: string; readonly epoch?: string };
  readonly header: SealedBox;
};

const WRONG_CONTENT = 'Неверное содержимое конверта.';

/** Takes something shared over as an own message, once, and sends it. Resolves when it is stored. */
export async function importSystemShare(
  chat: ChatCore,
  job: PersonalShareJob,
  bytes: Uint8Array | undefined,
  readPart: SealedPartReader,
): Promise<void> {
  chat.assertOpen();
  const { id, header } = job;
  requireOwnJob(chat, job);
  const packet = openOwnShare(header, chat.identity, chat.peer);
  const { message, attachment } = readMessage(chat, job, packet);
  // Spares a repeated import the writing of the file and the envelope.
  if (findMessage(chat.messages, message)) return;
  if (attachment) await storeFile(chat, id, attachment, bytes, readPart);
  // Passes the sealed header on with its packet, so that the message leaves in the box that was
  // shared.
  await stableEnvelope(chat, packet, header);
  // Looked up again inside the queue, because two imports of one job can both get past the first
  // check while they wait for storage.
  await chat.serial(async () => {
    if (!findMessage(chat.messages, message)) await chat.commit([message]);
  });
  // Not awaited, and a failure is dropped: the share counts as taken over once it is stored,
  // whether or not it can leave now.
  chat.retry(id).catch(() => {});
}

function requireOwnJob({ identity, peer, pairGeneration }: ChatCore, { owner, target }: PersonalShareJob): void {
  const isOwn =
    owner === identity.publicKey && target.kind === 'peer' && target.id === peer && target.epoch === pairGeneration;
  if (!isOwn) {
    throw new Error('Контакт удалён. Обновите список контактов. Для общения нужно новое приглашение.');
  }
}

function readMessage(
  { mode }: ChatCore,
  { id, time }: PersonalShareJob,
  packet: ReturnType<typeof openOwnShare>,
): { message: ChatMessage; attachment?: Attachment | undefined } {
  // The message below takes its id and time from the job, so both must be what was sealed.
  if (!isMessagePacket(packet) || packet.id !== id || packet.time !== time || packet.mode !== mode)
    throw new Error(WRONG_CONTENT);
  const { type, content } = parsePacketContent(packet);
  if (type !== 'text' && type !== 'attachment') throw new Error(WRONG_CONTENT);
  const { statusStory, profileCover, location, sharedContact } = content;
  if (statusStory || profileCover || location || sharedContact) throw new Error(WRONG_CONTENT);
  return {
    message: { id, from: 'me', ...content, time, status: 'pending' },
    attachment: type === 'attachment' ? content.attachment : undefined,
  };
}

async function storeFile(
  chat: ChatCore,
  id: string,
  attachment: Attachment,
  bytes: Uint8Array | undefined,
  readPart: SealedPartReader,
): Promise<void> {
  if (!bytes) throw new Error('Файл отсутствует на этом устройстве.');
  // The whole file is stored before its sealed parts, so a part that the reader doesn't have can
  // still be made from it.
  await saveAttachment(chat.identity, chat.peer, id, attachment, bytes);
  for (let index = 0; index < attachment.parts; index++) {
    const sealed = await readPart(index);
    // The chat may have been closed while the part was read.
    chat.assertOpen();
    if (!sealed) continue;
    // Opened only as a check: it throws if the part belongs to another file, before anything is
    // written under this part's key. The result is not needed.
    openSealedPart({ chat, id, attachment }, index, sealed);
    const { nonce, ciphertext } = sealed;
    await attachmentBlobs.set(sealedPartKey(chat, id, index), JSON.stringify({ nonce, ciphertext }));
  }
}
