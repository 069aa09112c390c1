import { isRecord } from '@/basics/record-checks';
import type { PeerPacket, SealedBox } from '@/core/crypto/sealed-packets';
import { attachmentLabel } from '@/core/formats/attachment';
import { markStreamedVideo } from '@/core/storage/media/streamed-video-marks';
import { promoteContact } from '@/model/contacts/contact-order';
import { findMessage } from '@/model/messages/history-merge';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { ChatMessage } from '@/model/messages/message-records';
import { MEDIA_V2_PHONE_REQUIRED, mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import type { ServerClient } from '@/net/api/client/server-client';
import type { Conversation } from '../../personal/conversation/conversation';
import { pairMediaV2OpenControl, parseMediaV2OpenControl } from '../transfer/sealed-headers';
import { type PairJournal, pairReceiver, startReceiving } from './receive-video';
import { incomingCard, isAwaited, isComplete, tellProcessed } from './video-card';

/** Of one chat at a time. */
export const MOST_RECEIVES = 2;

export const pairVideoOperations = {
  /**
   * Takes the header of a video that its sender may still be encoding: shows the message at once, and fetches the video behind
   * it. True when nothing is left to do for the header. Until then it stays at the server and comes again.
   */
  async receivePairMediaV2Open(this: Conversation, packet: PeerPacket, envelope: SealedBox): Promise<boolean> {
    const runtime = this.hooks.mediaV2();
    const { server } = this;
    if (!server) throw new Error('Сервер потокового видео недоступен.');
    const journal = readHeader(this, server, packet, envelope);
    const { id } = journal;
    const isNew = await keepHeader(this, journal);
    const card = incomingCard(this, id);
    // The user has deleted it: a header that nobody takes would come again for ever.
    if (!card) return true;
    this.scheduleMediaV2OpenReconciliation(server, 0);
    if (isNew) {
      promoteContact(this.peer, this.identity.publicKey).catch(() => {});
      void tellProcessed(this, id);
    }
    if (card.mediaV2Unavailable) return false;
    if (!runtime) {
      await noteMissingRuntime(this, id);
      return false;
    }
    if (isComplete(card)) {
      await this.assertReceivedCopy(card);
      const { peer, identity } = this;
      const { checkpoint } = journal;
      const address = { sender: peer, recipient: identity.publicKey, id, checkpoint, signal: this.historySignal() };
      const receiver = pairReceiver(this, runtime, journal);
      await this.acknowledgeFinalMediaV2(id, () => receiver.acknowledge(address));
      return true;
    }

    const mayStart = () =>
      !this.closed &&
      this.server === server &&
      !this.mediaV2Receives.has(id) &&
      this.mediaV2Receives.size < MOST_RECEIVES;
    if (this.mediaV2Waiting.has(id) || !mayStart()) return false;
    await this.changeMessage({ id, from: 'peer' }, ({ mediaV2NativeOnly: _, ...waiting }) =>
      isAwaited(waiting) && waiting.mediaDownload === 'failed' ? { ...waiting, mediaDownload: 'pending' } : undefined,
    );
    const awaited = incomingCard(this, id);
    if (awaited && isAwaited(awaited) && mayStart()) startReceiving(this, runtime, server, journal);
    return false;
  },
};

/** What the header says, checked against the chat. */
function readHeader(
  chat: Conversation,
  { origin }: ServerClient,
  packet: PeerPacket,
  { nonce, ciphertext }: SealedBox,
): PairJournal {
  const { identity, peer, mode } = chat;
  const owner = identity.publicKey;
  const { manifest } = parseMediaV2OpenControl(pairMediaV2OpenControl(packet));
  const { id, checkpoint, name, reservedBytes } = manifest;
  const isOfThisChat =
    checkpoint.protocol === 'pair-v2' &&
    checkpoint.epoch === chat.mediaV2PairEpoch() &&
    id === packet.id &&
    manifest.sender === peer &&
    manifest.recipient === owner;
  if (!isOfThisChat) throw new Error('Карточка потокового видео относится к другой беседе.');
  const { attachment } = packet.data;
  const caption = isRecord(attachment) && typeof attachment.caption === 'string' ? attachment.caption : '';
  return {
    v: 1,
    kind: 'pair',
    id,
    owner,
    peer,
    mode,
    origin,
    time: packet.time,
    checkpoint,
    manifest,
    attachment: mediaV2ProvisionalAttachment({ name, reservedBytes, caption }),
    options: parseMessageOptions(packet.data, [owner, peer]),
    box: { nonce, ciphertext },
  };
}

/** The journal first: a message without it could never be completed. True when the message is new. */
function keepHeader(chat: Conversation, journal: PairJournal): Promise<boolean> {
  const { id, time, attachment, manifest, options } = journal;
  const { sourceBytes, reservedBytes, maxSegments, durationMs, segmentDurationMs } = manifest;
  return chat.serialize(async () => {
    const held = findMessage(chat.messages, { id, from: 'peer' });
    if (held?.deleted) return false;
    if (held) {
      const { mediaV2 } = held;
      const isSame =
        mediaV2?.sourceBytes === sourceBytes &&
        mediaV2.durationMs === durationMs &&
        held.attachment?.name === attachment.name;
      if (!isSame) throw new Error('Описание потокового видео изменилось.');
      if (!isComplete(held)) await chat.saveMediaV2ReceiveJournal(journal);
      return false;
    }
    await markStreamedVideo(chat.identity, chat.peer, 'peer', id);
    await chat.saveMediaV2ReceiveJournal(journal);
    const card: ChatMessage = {
      id,
      from: 'peer',
      text: attachmentLabel(attachment),
      attachment,
      ...options,
      mediaV2: { v: 2, state: 'open', sourceBytes, reservedBytes, maxSegments, durationMs, segmentDurationMs },
      mediaDownload: 'pending',
      time,
      receivedAt: Date.now(),
      status: 'delivered',
    };
    await chat.commit([card]);
    return incomingCard(chat, id) !== undefined;
  });
}

/** This device can't play it; said once. */
async function noteMissingRuntime(chat: Conversation, id: string): Promise<void> {
  await chat.changeMessage({ id, from: 'peer' }, card =>
    card.mediaV2?.state === 'open' && !card.mediaV2NativeOnly
      ? { ...card, mediaDownload: 'failed', mediaV2NativeOnly: true }
      : undefined,
  );
  if (chat.unsupportedMediaV2.has(id)) return;
  chat.unsupportedMediaV2.add(id);
  chat.hooks.error(MEDIA_V2_PHONE_REQUIRED);
}
