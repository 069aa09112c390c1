/*
 * Replaces a sealed part that is too long by a shorter box with the same content, kept under a key
 * of its own. The old box is opened and compared with the file, then an existing compact copy is
 * taken or a new one is sealed, tested and elected. Between the waits the code tests again that
 * the message is there, its wire still waits and the source box is unchanged. If that fails once
 * storing has begun, the compact copy is dropped unless somebody may still need it.
 */
import { isExactRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { decryptLocal } from '@/core/crypto/local-sealing';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { type Attachment, parseAttachment, parseFilePart } from '@/core/formats/attachment';
import type { GroupWire } from '@/model/messages/groups/group-wire';
import type { GroupMessage } from '@/model/messages/message-records';
import { LONGEST_PART } from '../../media/transfer/part-exchange';
import type { GroupCore } from '../conversation/group-core';
import { electBlob, filePart, readBlob } from '../sending/blob-space';
import type { SendingChat } from '../sending/sending-chat';
import { findOwnMessage } from '../sending/waiting-messages';
import { isWaitingWire } from '../sending/waiting-wires';
import { assertLegacyWritable } from '../sending/wire';
import { archivePartOf, isArchivePartOf } from './archive-part';

const DAMAGED = 'Повреждённый фрагмент файла.';

/** A part that is sealed anew, and what it must still belong to when it is done. */
type Repair = {
  readonly chat: SendingChat;
  readonly wire: GroupWire;
  readonly message: GroupMessage;
  /**
   * Parsed once by fileOf; its size and digest are what the message on show is compared with
   * later.
   */
  readonly attachment: Attachment;
  readonly index: number;
  readonly signal: AbortSignal | undefined;
};

/**
 * A part that an older version sealed too large for the server, sealed again. The first one stays as it is: whoever works
 * at the same part finds the same.
 */
export async function compactLegacySharedPart(
  chat: SendingChat,
  wire: GroupWire,
  message: GroupMessage,
  index: number,
  sealed: SealedBox,
  signal?: AbortSignal,
): Promise<SealedBox> {
  // A box of permitted length is given back at once, without any of the checks below.
  if (sealed.ciphertext.length <= LONGEST_PART) return sealed;
  const attachment = fileOf(chat, wire, message);
  const repair: Repair = { chat, wire, message, attachment, index, signal };
  await requireAvailable(repair);
  const base64 = await openPart(repair, sealed);
  // The base64 from the old box must equal that of the stored file part, so a damaged box is not
  // sealed again as if it were whole.
  const isWhole = (await filePart(chat, message, attachment, index, signal)) === base64;
  // This stands before the verdict, so that a message deleted during the read is reported as gone
  // and not as damaged.
  await requireAvailable(repair);
  if (!isWhole) throw new Error(DAMAGED);

  const keyOf = (kind: string) => `${chat.blobPrefix}wire:${wire.id}:${kind}:${index}`;
  // The box passed in must still be the one stored for this part. Nonce and ciphertext are both
  // compared, and a missing box fails as well.
  const requireSource = async () => {
    const source = (await readBlob(chat, keyOf('shared'), signal)) as SealedBox | undefined;
    await requireAvailable(repair);
    if (source?.nonce !== sealed.nonce || source.ciphertext !== sealed.ciphertext) {
      throw new Error('Исходный фрагмент файла изменился.');
    }
  };
  const compactKey = keyOf('shared-compact');
  await requireSource();
  // A copy from an earlier call is used again, after the same tests as a new one. A retry thus
  // sends the same nonce and ciphertext.
  const known = (await readBlob(chat, compactKey, signal)) as SealedBox | undefined;
  if (known) {
    await requireSource();
    return checkCompact(repair, known, base64);
  }
  const { storage, random } = chat.hub;
  const content = archivePartOf(chat, wire, index, base64);
  // The new box is tested before it is stored, so one that is still too long or doesn't open again
  // is not written.
  const compact = await checkCompact(
    repair,
    await storage.payloadSeal(content, wire.payloadKey, random, signal),
    base64,
  );
  // Failures before this point have stored nothing, so only from here on is there something to
  // drop.
  try {
    await requireAvailable(repair);
    const elected = await electBlob(chat, compactKey, compact);
    await requireSource();
    // The elected box may be somebody else's, so it is tested like the own one.
    return await checkCompact(repair, elected, base64);
  } catch (failure) {
    // A failure while dropping is swallowed, so that the caller sees the first one.
    await dropCompact(repair, compactKey, compact).catch(() => {});
    throw failure;
  }
}

function fileOf({ epoch, publicKey }: GroupCore, wire: GroupWire, message: GroupMessage): Attachment {
  const { file, payloadKey, messageId, senderEpoch } = wire;
  // Only the sender's own message may be repaired, and the wire must have been made for it, in the
  // chat's present epoch.
  const isOwn = message.from === 'me' && message.author === publicKey && message.id === messageId;
  if (wire.format !== 2 || !payloadKey || !file || !isOwn || senderEpoch !== epoch || !message.attachment) {
    throw wrongReply();
  }
  const attachment = parseAttachment(message.attachment);
  // The wire and the attachment describe the file separately; their sizes and part counts have to
  // agree before parts are cut by them.
  if (attachment.bytes !== file.bytes || attachment.parts !== file.parts) throw new Error(DAMAGED);
  return attachment;
}

function requireOwner({ chat, signal }: Repair): void {
  chat.assertSending(signal);
  chat.assertMediaProfile();
}

async function requireAvailable(repair: Repair): Promise<void> {
  const { chat, wire, message, attachment } = repair;
  requireOwner(repair);
  // The message passed in may be out of date by now, so the one on show is looked up each time.
  const shown = findOwnMessage(chat, message.id);
  const isShown =
    shown &&
    !shown.deleted &&
    !shown.serverDeleted &&
    shown.time === message.time &&
    shown.attachment?.bytes === attachment.bytes &&
    shown.attachment.digest === attachment.digest;
  if (!isShown) throw new Error('Медиа больше недоступно.');
  // The stored record is asked too, because a deletion may stand there that the message on show
  // doesn't have.
  if (await isRemoved(repair)) throw new Error('Сообщение удалено.');
  await assertLegacyWritable(chat);
  const isCurrent = await isWaitingWire(chat, wire, chat.mediaIdentity);
  // The waits above may have outlived the right to send, which is reported before a changed queue.
  requireOwner(repair);
  if (!isCurrent) throw new Error('Очередь отправки изменилась.');
}

async function isRemoved({ chat, wire, message }: Repair): Promise<boolean> {
  const { messages, deletions = [] } = await chat.storedRecord();
  const ids = [message.id, wire.id];
  // A deletion marker counts only if it bears the own key as its sender. It may name the message
  // or its wire, so both ids are tried.
  return (
    deletions.some(marker => marker.sender === chat.publicKey && ids.includes(marker.id)) ||
    messages.some(({ from, id, remote, deleted, serverDeleted }) => {
      return from === 'me' && (deleted || serverDeleted) && (id === message.id || remote?.wireId === wire.id);
    })
  );
}

async function openPart({ chat, wire, attachment, index, signal }: Repair, sealed: SealedBox): Promise<string> {
  if (!isExactRecord(sealed, ['nonce', 'ciphertext'])) throw new Error(DAMAGED);
  const content = await chat.hub.storage.payloadOpen(sealed, wire.payloadKey, signal);
  // The exact fields and the test for group and wire come first; the expected index is then handed
  // to parseFilePart along with the content.
  const isOfFile =
    isExactRecord(content, ['v', 'groupId', 'wireId', 'index', 'base64']) && isArchivePartOf(chat, wire.id, content);
  if (!isOfFile) throw new Error('Фрагмент относится к другому файлу.');
  return parseFilePart(content, attachment, index);
}

async function checkCompact(repair: Repair, compact: SealedBox, base64: string): Promise<SealedBox> {
  // The length is tested first, so a box that is too long isn't opened at all.
  const isSound = compact.ciphertext.length <= LONGEST_PART && (await openPart(repair, compact)) === base64;
  if (!isSound) throw new Error(DAMAGED);
  return compact;
}

/** Nothing may stay of a message that went meanwhile. The part of somebody who still sends it does. */
async function dropCompact(repair: Repair, key: string, compact: SealedBox): Promise<void> {
  const { chat, wire } = repair;
  const { storage } = chat.hub;
  // If the record can't be read, the message counts as removed and the copy goes without further
  // questions.
  const isGone = await isRemoved(repair).catch(() => true);
  if (!isGone) {
    // A wire that still waits will want this copy in its next attempt, so it stays.
    if (await isWaitingWire(chat, wire, chat.mediaIdentity)) return;
    const text = await storage.blobGet(key);
    // With the wire no longer waiting, only the own copy is removed. Another nonce means that
    // somebody else's box won the election.
    if (text === null || (decryptLocal(text, chat.mediaIdentity) as SealedBox).nonce !== compact.nonce) return;
  }
  await storage.blobRemove(key);
}
