/*
 * Uploads the file of an older group wire separately for each recipient, one delivery after the
 * other. For each of them a start request tells whether the file is delivered, refused or partly
 * there, and the remaining parts are posted singly. A sealed part is kept in the blob store under
 * the wire, the recipient and the index, so a later attempt finds it again. The bytes of all
 * recipients add up in one total, from which the progress is derived.
 */
import { isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { type PeerPacket, type SealedBox, seal } from '@/core/crypto/sealed-packets';
import { parseAttachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES, videoUploadMetadata } from '@/core/formats/attachment-limits';
import type { GroupMessage } from '@/model/messages/message-records';
import type { ReelSendHandle } from '../../media/transfer/send-progress';
import type { GroupCore } from '../conversation/group-core';
import { electBlob, filePart, readBlob } from '../sending/blob-space';
import { assertLegacyWritable } from '../sending/wire';
import type { LegacyGroupWire } from '../sending/wire-records';

/** What the server says of a file that begins for one recipient. */
type LegacyFileStartReply = {
  /**
   * These three are only tested for being truthy, so their type doesn't matter.
   */
  delivered?: unknown;
  canceled?: unknown;
  rejected?: unknown;
  /** The parts that it has already. */
  uploaded?: unknown;
};

/** Older servers keep a file once for each recipient. */
export async function uploadForEach(
  chat: GroupCore,
  wire: LegacyGroupWire,
  message: GroupMessage,
  signal: AbortSignal,
  progress?: ReelSendHandle,
): Promise<void> {
  const { bytes } = parseAttachment(message.attachment);
  const { deliveries } = wire;
  // The sum runs over all copies and is divided by their number. With two recipients and a file of
  // 1000 bytes, one finished copy shows as 500, and both as 1000.
  let total = 0;
  const acknowledge = (more: number) => {
    total += more;
    progress?.update(Math.floor(total / deliveries.length));
  };
  for (const delivery of deliveries) {
    const isGiven = await uploadFor(chat, wire, message, delivery, signal, acknowledge);
    // In this case uploadFor returns before it acknowledges any part, so the full size isn't
    // counted twice. A refusal marks the progress as failed, but the loop goes on with the next
    // recipient.
    if (isGiven === 'delivered') acknowledge(bytes);
    else if (isGiven === 'refused') progress?.fail();
  }
}

/** Its parts are sealed once, and sent again as they are. */
async function uploadFor(
  chat: GroupCore,
  wire: LegacyGroupWire,
  message: GroupMessage,
  { recipient, epoch, nonce, ciphertext }: LegacyGroupWire['deliveries'][number],
  signal: AbortSignal,
  acknowledge: (bytes: number) => void,
): Promise<'delivered' | 'refused' | undefined> {
  const { hub, summary, blobPrefix } = chat;
  const attachment = parseAttachment(message.attachment);
  const { bytes, parts, kind, roundVideo } = attachment;
  const file = { groupId: summary.id, id: wire.id, recipient };
  // Both requests go through here, so the right to write is asked anew for each part, and the
  // right to send is tested before and after the request.
  const post = async (step: 'start' | 'part', body: object): Promise<unknown> => {
    await assertLegacyWritable(chat);
    chat.assertSending(signal);
    const reply = await hub.api.groupRequest(`/api/groups/files/${step}`, { ...file, ...body }, signal);
    chat.assertSending(signal);
    return reply;
  };
  // The nonce and ciphertext are those of the delivery itself; each part later brings its own.
  const head = { revision: wire.revision, bytes, parts, nonce, ciphertext };
  const reply = await post('start', { ...head, ...videoUploadMetadata(kind, roundVideo) });
  const { delivered, canceled, rejected, uploaded }: LegacyFileStartReply = isRecord(reply) ? reply : {};
  if (delivered) return 'delivered';
  if (canceled || rejected) return 'refused';
  // Without a list it would be unknown which parts to skip, so the upload fails here instead of
  // sending all of them again.
  if (!Array.isArray(uploaded)) throw wrongReply();

  const sizeOf = (index: number) => Math.min(FILE_PART_BYTES, bytes - index * FILE_PART_BYTES);
  const indexes = Array.from({ length: parts }, (_, index) => index);
  // What arrived in an earlier attempt is counted first, so the progress goes on from there.
  for (const index of indexes) if (uploaded.includes(index)) acknowledge(sizeOf(index));
  for (const index of indexes.filter(part => !uploaded.includes(part))) {
    // The recipient is in the key because each one gets a box of their own for the same part.
    const key = `${blobPrefix}wire:${wire.id}:${recipient}:${index}`;
    let box = (await readBlob(chat, key, signal)) as SealedBox | undefined;
    if (!box) {
      const base64 = await filePart(chat, message, attachment, index, signal);
      const { revision, messageId, senderEpoch, time } = wire;
      // The epochs, the revision and the time come from the wire and its delivery, not from the
      // present state of the chat.
      const origin = { groupId: summary.id, revision, messageId, senderEpoch, recipientEpoch: epoch };
      const place = { from: chat.publicKey, to: recipient, mode: 'vps-relay', time } as const;
      const packet: PeerPacket = { v: 1, id: wire.id, ...place, type: 'file-part', data: { ...origin, index, base64 } };
      // The elected box is the one to send, and it may differ from the one just sealed if another
      // was stored first.
      box = await electBlob(chat, key, seal(packet, hub.identity, hub.random));
    }
    await post('part', { part: index, nonce: box.nonce, ciphertext: box.ciphertext });
    // This stands after the post, so a part whose request fails is not counted.
    acknowledge(sizeOf(index));
  }
  return undefined;
}
