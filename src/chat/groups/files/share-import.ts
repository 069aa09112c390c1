import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { encodeMediaBase64, unhex } from '@/core/crypto/codecs';
import { open, type SealedBox } from '@/core/crypto/sealed-packets';
import { type Attachment, attachmentLabel, parseAttachment, parseFilePart } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { groupMessageOptions } from '@/model/messages/groups/group-messages';
import { type GroupCapsule, type GroupWire, openGroupPayload } from '@/model/messages/groups/group-wire';
import { parseTextMessage } from '@/model/messages/message-options';
import type { GroupMessage } from '@/model/messages/message-records';
import type { SealedPartReader } from '../../media/transfer/part-exchange';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import { assertOriginalAudience, audienceOf } from '../sending/audience';
import { electBlob, mediaPrefix, writeBlob } from '../sending/blob-space';
import { newMessage } from '../sending/send-message';
import { findOwnMessage, isWaiting } from '../sending/waiting-messages';
import { waitingWireKey } from '../sending/waiting-wires';
import { assertLegacyWritable } from '../sending/wire';
import { isArchivePartOf } from '../upload/archive-part';

/** What another app has shared into the group: the system's share sheet has sealed it already. */
export type GroupShareJob = {
  readonly owner: string;
  /** Of the message that it becomes. */
  readonly id: string;
  readonly wireId: string;
  readonly time: number;
  readonly target: {
    readonly kind: string;
    readonly id: string;
    readonly revision?: number;
    readonly members?: readonly { readonly publicKey: string; readonly epoch: string }[];
  };
  readonly header: SealedBox;
  readonly payloadKey?: string;
  readonly capsules?: readonly (SealedBox & { readonly recipient: string })[];
  /** The message was announced before its file was complete. */
  readonly progressive?: 1;
  /** The share sheet has sent it all. */
  readonly complete?: boolean;
};

const WRONG_CONTENT = 'Неверное содержимое конверта.';
const DAMAGED = 'Повреждённое содержимое общего чата.';

/** What the share sheet has sealed, opened and checked. */
type Share = {
  readonly message: GroupMessage;
  readonly wire: GroupWire;
};

/** Takes something shared from another app over as an own message, once, and sends it. */
export async function importSystemShare(
  chat: GroupConversation,
  job: GroupShareJob,
  bytes: Uint8Array | undefined,
  readSharedPart: SealedPartReader,
): Promise<void> {
  chat.assertOpen();
  const { id, owner, target, payloadKey, capsules, complete } = job;
  const isOwn = owner === chat.publicKey && target.kind === 'group' && target.id === chat.summary.id;
  if (!isOwn || !payloadKey || !capsules) throw new Error(WRONG_CONTENT);
  if (epochOf(job, chat.publicKey) !== chat.epoch) throw new Error('Вы больше не участвуете в этом общем чате.');
  if (complete) return chat.archive.syncHistory(true);

  const known = findOwnMessage(chat, id);
  if (known && !awaitsShare(known, job)) return;
  await assertLegacyWritable(chat, true);
  const share = await openShare(chat, { ...job, payloadKey, capsules });
  if (known) requireSameShare(known, share);
  assertOriginalAudience(chat, share.message);
  if (share.message.attachment) await storeFile(chat, share, share.message.attachment, bytes, readSharedPart);
  await chat.serial(() => keepMessage(chat, share, job));
  const held = findOwnMessage(chat, id);
  if (held && isWaiting(held) && !held.remote) chat.retry(id).catch(() => {});
}
function epochOf({ target }: GroupShareJob, member: string): string | undefined {
  return target.members?.find(({ publicKey }) => publicKey === member)?.epoch;
}

/** The message was announced when its file was still being uploaded, and nothing more has come of it. */
function awaitsShare({ deleted, serverDeleted, remote }: GroupMessage, { progressive }: GroupShareJob): boolean {
  return Boolean(progressive && !deleted && !serverDeleted && remote?.format === 2 && remote.file?.pending);
}

function requireSameShare({ remote, attachment }: GroupMessage, { message, wire }: Share): void {
  const isSame =
    remote?.wireId === wire.id &&
    remote.payloadKey === wire.payloadKey &&
    remote.revision === wire.revision &&
    attachment?.digest === message.attachment?.digest;
  if (!isSame) throw new Error('Системная отправка относится к другому вложению.');
}

async function openShare(
  chat: GroupCore,
  job: GroupShareJob & Required<Pick<GroupShareJob, 'payloadKey' | 'capsules'>>,
): Promise<Share> {
  const { hub, publicKey, epoch, summary } = chat;
  const { id, wireId, time, header, payloadKey, capsules, target } = job;
  const own = capsules.find(({ recipient }) => recipient === publicKey);
  if (!own) throw new Error(WRONG_CONTENT);
  const packet = open(own, hub.identity, publicKey);
  const payload = openGroupPayload(header, payloadKey);
  const isOfJob =
    isRecord(payload) &&
    packet.id === wireId &&
    packet.data.payloadKey === payloadKey &&
    packet.data.payloadDigest === (await hub.storage.digest(unhex(header.nonce + header.ciphertext))) &&
    payload.sender === publicKey &&
    payload.senderEpoch === epoch &&
    payload.groupId === summary.id &&
    payload.messageId === id &&
    payload.wireId === wireId &&
    payload.time === time &&
    payload.revision === target.revision &&
    (payload.kind === 'text' || payload.kind === 'attachment') &&
    isRecord(payload.data);
  if (!isOfJob) throw new Error(DAMAGED);

  const data = payload.data as UnknownRecord;
  const kind = payload.kind as 'text' | 'attachment';
  const attachment = kind === 'attachment' ? parseAttachment(data.attachment) : undefined;
  const text = attachment ? attachmentLabel(attachment) : parseTextMessage(data).text;
  const content = { ...groupMessageOptions(data), ...(attachment && { attachment }), text };
  const message = newMessage(chat, content, { id, time, ...audienceOf({ members: target.members ?? [] }, publicKey) });
  const deliveries = capsules.map(({ recipient, nonce, ciphertext }): GroupCapsule => {
    const recipientEpoch = epochOf(job, recipient);
    if (recipientEpoch === undefined) throw new Error(DAMAGED);
    return { recipient, epoch: recipientEpoch, nonce, ciphertext };
  });
  const wire: GroupWire = {
    format: 2,
    id: wireId,
    revision: payload.revision as number,
    senderEpoch: epoch,
    kind,
    messageId: id,
    time,
    data,
    payload: { nonce: header.nonce, ciphertext: header.ciphertext },
    payloadKey,
    deliveries,
    ...(attachment && { file: { bytes: attachment.bytes, parts: attachment.parts } }),
  };
  return { message, wire };
}

/** The clear parts, and those that are sealed already: they leave as they are. */
async function storeFile(
  chat: GroupCore,
  { message, wire }: Share,
  attachment: Attachment,
  bytes: Uint8Array | undefined,
  readSharedPart: SealedPartReader,
): Promise<void> {
  const { storage } = chat.hub;
  if (bytes?.length !== attachment.bytes || (await storage.digest(bytes)) !== attachment.digest) {
    throw new Error('Размер или контрольная сумма файла не совпадает.');
  }
  const prefix = mediaPrefix(chat, message);
  for (let index = 0; index < attachment.parts; index++) {
    chat.assertOpen();
    const part = bytes.subarray(index * FILE_PART_BYTES, (index + 1) * FILE_PART_BYTES);
    await writeBlob(chat, `${prefix}part:${index}`, { index, base64: encodeMediaBase64(part) });
    const sealed = await readSharedPart(index);
    if (!sealed) continue;
    const content = await storage.payloadOpen(sealed, wire.payloadKey);
    if (!isArchivePartOf(chat, wire.id, content)) throw new Error('Повреждённый фрагмент файла.');
    parseFilePart(content, attachment, index);
    const { nonce, ciphertext } = sealed;
    await writeBlob(chat, `${chat.blobPrefix}wire:${wire.id}:shared:${index}`, { nonce, ciphertext });
  }
}

async function keepMessage(chat: GroupCore, share: Share, job: GroupShareJob): Promise<void> {
  const { message, wire } = share;
  const known = findOwnMessage(chat, message.id);
  if (known && !awaitsShare(known, job)) return;
  if (known) requireSameShare(known, share);
  const elected = await electBlob(chat, waitingWireKey(chat, message.id), wire);
  const sealedAs = ({ id, payloadKey, payload, deliveries }: GroupWire) =>
    JSON.stringify([id, payloadKey, payload?.nonce, payload?.ciphertext, deliveries]);
  if (sealedAs(elected) !== sealedAs(wire)) throw new Error('Очередь отправки изменилась.');
  if (!known) return chat.commit([message], [], undefined, true);
  await chat.change(record => ({
    ...record,
    messages: record.messages.map(held =>
      held.id === message.id && held.author === message.author && awaitsShare(held, job) ? message : held,
    ),
  }));
}
