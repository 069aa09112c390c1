/*
 * Loads a stored file, uploads it for a secure chat and then sends the message packet with the
 * upload's result added to its data. The checkpoint pinned to the item goes to both the upload and
 * the send. The chat is asked before the upload, after it and after the send whether sending may
 * go on.
 */
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { parseAttachment } from '@/core/formats/attachment';
import { videoUploadMetadata } from '@/core/formats/attachment-limits';
import { loadAttachment } from '@/core/storage/media/attachment-store';
import { uploadSecureFile } from '@/secure/protocol/chat/media-upload';
import { prepareSecureChat, sendSecureChat } from '@/secure/protocol/chat/sending';
import type { ReelSendHandle } from '../../../media/transfer/send-progress';
import type { ChatCore } from '../../conversation/chat-core';
import type { UploadedItem } from './file-upload';

/** Uploads the file of an own message or envelope of a secure chat, and then sends its packet with the key of the file. */
export async function uploadSecurely(
  chat: ChatCore,
  { id, attachment, secureCheckpoint: pinned }: UploadedItem,
  packet: PeerPacket,
  signal: AbortSignal | undefined,
  published: (() => void) | undefined,
  progress: ReelSendHandle | undefined,
): Promise<void> {
  const { identity, peer, secureTarget, server } = chat;
  const owner = identity.publicKey;
  // Without a pinned checkpoint nothing is prepared, and the item ends in the same error as when
  // preparation gives nothing.
  const present = pinned && (await prepareSecureChat(owner, secureTarget));
  if (!present) throw new Error('Старое ожидающее вложение нужно отправить заново после проверки защиты.');
  if (!server) throw new Error('Сначала подключите VPS. Файл остался на устройстве.');
  const { type, time, data } = packet;
  const { meta, bytes } = await loadAttachment(identity, peer, 'me', id, parseAttachment(attachment));
  // A status story or profile cover goes up without the video metadata, and the send is told that
  // it is one.
  const isPublication = data.statusStory !== undefined || data.profileCover !== undefined;
  chat.assertSending(signal);
  const secureMedia = await uploadSecureFile(server, identity, id, bytes, pinned, present, {
    ...(!isPublication && videoUploadMetadata(meta.kind, meta.roundVideo)),
    acknowledged: count => progress?.update(count),
    signal,
  });
  chat.assertSending(signal);
  progress?.publishing();
  // `secureMedia` comes last, so it replaces a field of that name in the packet's data.
  const message = { type, time, data: { ...data, secureMedia } };
  if (!(await sendSecureChat(owner, secureTarget, id, message, !isPublication, pinned))) {
    throw new Error('Защита чата изменилась. Файл не отправлен.');
  }
  chat.assertSending(signal);
  // Reached only when the send returned true and the chat may still send; an earlier failure
  // leaves the callback uncalled.
  published?.();
}
