/*
 * Takes rows from the inbox of an older server: it opens the sealed box, checks that it belongs to
 * this chat and agrees with its row, and applies the receipt, reaction or content inside. The
 * server is told last, once the change is stored, so a failure on the way leaves the row to come
 * again. Rows that can never be taken go through `rejectMalformed`, which notes the refusal before
 * acknowledging it. Taking and refusing both run inside `chat.serial`. Where the fence doesn't let
 * the older form pass, the row is set aside instead, without an acknowledgement.
 */
import { isIntegerWithin, isTextWithin } from '@/basics/record-checks';
import { open, type PeerPacket, type SealedBox } from '@/core/crypto/sealed-packets';
import { attachmentLabel, parseAttachment, parseFilePart } from '@/core/formats/attachment';
import { shownName } from '@/core/formats/plain-name';
import { parseVoice, parseVoiceMetadata, type VoiceMessage } from '@/core/formats/voice-message';
import { timeInChat } from '@/model/messages/arrival-time';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { groupMessageOptions, parseGroupMessages } from '@/model/messages/groups/group-messages';
import { groupId, groupKey } from '@/model/messages/groups/group-record';
import { parseTextMessage } from '@/model/messages/message-options';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import { passesFence, prepareLegacyGroupArchive } from '@/net/api/fence/legacy-write-fence';
import { retainLegacySecureMessage } from '@/secure/protocol/journals/legacy-inbox-review';
import { receiptFor } from '../changes/receipts';
import { GroupProtocolError, protocol } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import type { GroupInboxAck, GroupInboxRow } from '../hub/hub-records';
import { mediaPrefix, readBlob, writeBlob } from '../sending/blob-space';
import { legacyGroupContext } from '../sending/wire';
import { VOICE_LABEL } from './archive-rows';
import { noteRejected } from './inbox';
import { assertOwnRow, KEPT_FOR_REVIEW } from './kept-for-review';
import { receiveReaction, receiveReceipt } from './received-controls';

/** Takes a row of a server without an archive: it forgets a message as soon as that was taken. */
export async function receiveOlder(chat: GroupConversation, item: GroupInboxRow): Promise<void> {
  // Asked here and again before the acknowledgement, because it can change while the row is being
  // taken.
  if (!chat.hub.mayReceive) return;
  if (!(await isOrdinary(chat))) return setAside(chat, item);
  await chat.serial(async () => {
    const packet = decrypt(chat, item);
    // The row's `kind` lies outside the sealed data, so it has to agree with the type inside
    // before that type chooses the handler.
    if (packet.type !== item.kind) throw new GroupProtocolError('Неверный тип сообщения общего чата.');
    if (packet.type === 'receipt') await receiveReceipt(chat, packet);
    else if (packet.type === 'reaction') await receiveReaction(chat, packet);
    else await receiveContent(chat, item, packet);
    // Looked at again after the awaits above, so that a chat closed meanwhile acknowledges
    // nothing.
    chat.assertOpen();
    if (chat.hub.mayReceive) await acknowledge(chat, item);
  });
}

/**
 * Opens a box and ties it to this chat. The box is the row itself unless `body` is given:
 * `fetchPart` passes the server's reply there, so a file part must carry the same id, revision and
 * epochs as the row of its message.
 */
function decrypt(chat: GroupCore, item: GroupInboxRow, body: SealedBox = item as unknown as SealedBox): PeerPacket {
  const { hub, summary, publicKey, epoch } = chat;
  const { sender, id, revision, senderEpoch } = item;
  // The clear fields are compared first, so a row for another chat, recipient or epoch is turned
  // away unopened.
  const isOfChat = item.groupId === summary.id && item.recipient === publicKey && item.recipientEpoch === epoch;
  if (!isOfChat || !groupId(id)) throw new GroupProtocolError('Сообщение относится к другому общему чату.');
  const packet = protocol(() => open(body, hub.identity, sender));
  const { data } = packet;
  // What the sender sealed must equal the clear values beside it, otherwise a box could pass under
  // the id, revision or epoch of another row. `senderEpoch` and `messageId` are also checked for
  // their form, as `readContent` uses them as strings.
  const isSameOrigin =
    packet.id === id &&
    packet.mode === 'vps-relay' &&
    data.groupId === summary.id &&
    data.revision === revision &&
    data.recipientEpoch === epoch &&
    groupId(senderEpoch) &&
    data.senderEpoch === senderEpoch &&
    groupId(data.messageId);
  if (!isSameOrigin) throw new GroupProtocolError('Участник или версия общего чата изменились.');
  return packet;
}

/**
 * Refuses a row for good. The note is stored before the acknowledgement, so a failure between the
 * two makes the row come again rather than vanish without a trace. A row without a well-formed id
 * and sender is passed over, with neither note nor acknowledgement.
 */
export async function rejectMalformed(chat: GroupCore, item: GroupInboxRow): Promise<void> {
  const { sender, id } = item;
  if (!groupId(id) || !groupKey(sender)) return;
  await chat.serial(async () => {
    await noteRejected(chat, item);
    await acknowledge(chat, item, { rejected: true });
  });
}

function isOrdinary(chat: GroupCore): Promise<boolean> {
  return passesFence(prepareLegacyGroupArchive(chat.publicKey, legacyGroupContext(chat), chat.hub.api.origin));
}

/** The group has become a secure one: the message is kept for somebody to examine, and stays with the server. */
async function setAside(chat: GroupCore, item: GroupInboxRow): Promise<void> {
  const { publicKey, summary, epoch } = chat;
  assertOwnRow(item, chat);
  // Kept before the notice is given, so a failed write is not announced as kept.
  await retainLegacySecureMessage(publicKey, { kind: 'group', groupId: summary.id, epoch }, 'live', item);
  chat.say(KEPT_FOR_REVIEW);
  chat.hub.emit();
}

/**
 * Without an `outcome` the row counts as taken.
 */
async function acknowledge(
  { hub, summary }: GroupCore,
  { sender, id }: GroupInboxRow,
  outcome: Pick<GroupInboxAck, 'rejected'> = {},
): Promise<void> {
  await hub.api.groupRequest('/api/groups/ack', { items: [{ groupId: summary.id, sender, id, ...outcome }] });
}

/**
 * Stores a text, voice message or file. Media is written before the message is committed, so that
 * a stored message doesn't point to a file that never came.
 */
async function receiveContent(chat: GroupConversation, item: GroupInboxRow, packet: PeerPacket): Promise<void> {
  const { hub, summary, publicKey } = chat;
  const { from: author, data } = packet;
  const id = data.messageId as string;
  // A message that is here already needs only its acknowledgement, which `receiveOlder` sends
  // next. This is the case when an earlier acknowledgement got lost.
  if (findGroupMessage(chat.messages, { author, id })) return;
  const { message, recording } = protocol(() => readContent(chat, item, packet));
  const prefix = mediaPrefix(chat, message);
  // A recording that is among the removed media is not written back, though its message is still
  // stored.
  if (recording && !chat.removedMediaKeys.has(groupMessageKey(message))) {
    await writeBlob(chat, `${prefix}voice`, recording);
  }
  if (message.attachment) await fetchFile(chat, item, message);

  const receipt = await receiptFor(chat, message, 'delivered');
  // A row that can't be stored must not come again for ever.
  protocol(() => parseGroupMessages([message], publicKey));
  // Message and receipt go into one commit. Stored apart, a stop between them could leave the
  // author without a receipt, as the check for a known message would skip the row next time.
  await chat.commit([message], [receipt], undefined, true);
  // The stored message decides, not the one just built: if it is deleted, the blobs written above
  // go again, and if it has been read, there is no alert.
  const stored = findGroupMessage(chat.messages, message);
  if (stored?.deleted) return hub.storage.blobRemovePrefix(prefix);
  if (stored && !stored.readAt && !chat.muted && !chat.isSilentActivity(stored)) hub.hooks.received?.(summary, stored);
}

/**
 * Only builds the message and writes nothing, so content that can't be parsed fails before any
 * media is stored. A recording is returned beside the message, which keeps just its metadata.
 */
function readContent(
  { summary }: GroupCore,
  { senderName, senderColorIndex }: GroupInboxRow,
  { from: author, time, type, data }: PeerPacket,
): { message: GroupMessage; recording?: VoiceMessage } {
  const member = summary.members.find(({ publicKey }) => publicKey === author);
  // The name and colour in the row serve for an author who is not in the member list. If that name
  // is unusable too, the first 12 characters of the key are shown.
  const name = (isTextWithin(senderName, 1, 80) && shownName(senderName)) || author.slice(0, 12);
  const colour = isIntegerWithin(senderColorIndex, 0) ? senderColorIndex : 0;
  // The options from the sender's data are spread first, so they can't replace the fields set
  // after them, such as `author` or `status`.
  const message: GroupMessage = {
    ...groupMessageOptions(data),
    id: data.messageId as string,
    author,
    senderEpoch: data.senderEpoch as string,
    authorName: member?.name ?? name,
    authorColorIndex: member?.colorIndex ?? colour,
    from: 'peer',
    time: timeInChat(time),
    status: 'delivered',
    text: '',
  };
  if (type === 'text') return { message: { ...message, text: parseTextMessage(data).text } };
  if (type === 'voice') {
    const recording = parseVoice(data.voice);
    return { message: { ...message, text: VOICE_LABEL, voice: parseVoiceMetadata(recording) }, recording };
  }
  // Receipts and reactions never get this far; a `file-part` does, and is refused because it can't
  // stand alone.
  if (type !== 'attachment') throw new Error('Неподдерживаемое сообщение общего чата.');
  const attachment = parseAttachment(data.attachment);
  return { message: { ...message, text: attachmentLabel(attachment), attachment } };
}

/** Fetches the file of a message before the message is stored. After a failure nothing is left of it. */
async function fetchFile(chat: GroupConversation, item: GroupInboxRow, message: GroupMessage): Promise<void> {
  const prefix = mediaPrefix(chat, message);
  try {
    for (let index = 0; index < message.attachment!.parts; index++) await fetchPart(chat, item, message, index);
    await chat.attachmentData(message);
  } catch (failure) {
    await chat.hub.storage.blobRemovePrefix(prefix);
    // Damage is recognised by the exact text of the error. If that text changed where it is
    // thrown, a damaged file would no longer be refused and its row would stay unacknowledged.
    // Other failures pass unchanged, as the server or the storage may recover.
    const isDamaged = failure instanceof Error && failure.message === 'Контрольная сумма файла не совпадает.';
    throw isDamaged ? new GroupProtocolError(failure.message) : failure;
  }
}

async function fetchPart(chat: GroupCore, item: GroupInboxRow, message: GroupMessage, index: number): Promise<void> {
  const { hub, summary, epoch } = chat;
  const attachment = message.attachment!;
  const key = `${mediaPrefix(chat, message)}part:${index}`;
  chat.assertOpen();
  const stored = await readBlob(chat, key);
  // A caught failure clears the whole prefix, so a part found here can be left from a fetch that
  // was cut off. It is checked against the attachment and not requested again.
  if (stored !== undefined) {
    parseFilePart(stored, attachment, index);
    return;
  }
  const { sender, id } = item;
  const query = new URLSearchParams({ groupId: summary.id, epoch, sender, id, part: String(index) });
  const reply = await hub.api.groupRequest(`/api/groups/files/part?${query}`);
  const { type, data } = decrypt(chat, item, reply as SealedBox);
  if (type !== 'file-part' || data.messageId !== message.id) {
    throw new GroupProtocolError('Фрагмент относится к другому файлу.');
  }
  // Parsed before it is written, so a part that doesn't fit the attachment and index is not
  // stored.
  await writeBlob(chat, key, { index, base64: protocol(() => parseFilePart(data, attachment, index)) });
}
