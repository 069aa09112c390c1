/*
 * Hands one sealed wire to the server by the road that is active at the moment of the call. On the
 * secure road `submitControl` wraps receipts, reactions and deletions into secure messages and
 * refuses everything else. On the ordinary road `requestOf` picks the endpoint and body by the
 * wire's format.
 */
import type { Attachment } from '@/core/formats/attachment';
import { sendSecureChat } from '@/secure/protocol/chat/sending';
import type { GroupCore } from '../conversation/group-core';
import { secureActive } from '../conversation/secure-road';
import { assertLegacyWritable } from './wire';
import type { GroupPacket, GroupSendReply, OrdinaryWire } from './wire-records';

/** Hands a sealed message or control to the server. `early`: its file is still being uploaded. */
export async function submit(
  chat: GroupCore,
  wire: GroupPacket,
  attachment?: Attachment,
  signal?: AbortSignal,
  early = false,
): Promise<GroupSendReply> {
  // Only a format 2 text or receipt without any file counts; both checks of the road below get
  // this answer.
  const isStaged =
    wire.format === 2 && (wire.kind === 'text' || wire.kind === 'receipt') && !wire.file && !attachment && !early;
  if (await secureActive(chat, isStaged)) {
    chat.assertSending(signal);
    return submitControl(chat, wire);
  }
  if (wire.format === 3) throw new Error('Защита общего чата недоступна.');
  await assertLegacyWritable(chat, isStaged);
  // Asked after the waits, during which sending may have been stopped.
  chat.assertSending(signal);
  const [path, body] = requestOf(chat, wire, attachment, early);
  return ((await chat.hub.api.groupRequest(path, body, signal)) ?? {}) as GroupSendReply;
}

/** What was sealed for an ordinary group is not sealed anew for whoever is in the secure one. */
async function submitControl(chat: GroupCore, wire: GroupPacket): Promise<GroupSendReply> {
  const { id, kind, time, messageId, senderEpoch } = wire;
  if (kind !== 'receipt' && kind !== 'reaction' && kind !== 'delete') {
    throw new Error('Старое сообщение не может быть повторно зашифровано для новых участников.');
  }
  // The wire's own ids come last, so they win over fields of the same name in `data`.
  const data = { ...wire.data, groupId: chat.summary.id, messageId, senderEpoch };
  if (await sendSecureChat(chat.publicKey, chat.secureTarget, id, { type: kind, time, data })) return { queued: true };
  throw new Error('Защита общего чата недоступна.');
}

function requestOf(chat: GroupCore, wire: OrdinaryWire, attachment: Attachment | undefined, early: boolean) {
  const { id, revision, kind, notify, deliveries } = wire;
  // `notify` is sent only when it is false; otherwise the key is missing.
  const head = { groupId: chat.summary.id, revision, id, kind, ...(notify === false && { notify }) };
  // Picks three fields, so anything else in a delivery stays on the device.
  const boxes = deliveries.map(({ recipient, nonce, ciphertext }) => ({ recipient, nonce, ciphertext }));
  if (wire.format === 2) {
    const { payload, file } = wire;
    const body = { ...head, payload, capsules: boxes, ...(file && { file }), ...(early && { early }) };
    return ['/api/groups/history/send', body] as const;
  }
  const file = attachment && { bytes: attachment.bytes, parts: attachment.parts };
  return ['/api/groups/send', { ...head, deliveries: boxes, ...(file && { file }) }] as const;
}
