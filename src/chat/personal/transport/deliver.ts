import { open, type PeerPacket, type SealedBox } from '@/core/crypto/sealed-packets';
import { findSocialLetter } from '@/model/letters/letter-store';
import { findMessage } from '@/model/messages/history-merge';
import type { ServerClient } from '@/net/api/client/server-client';
import { assertLegacyReception, LegacyWriteBlockedError, passesFence } from '@/net/api/fence/legacy-write-fence';
import { retainLegacySecureMessage } from '@/secure/protocol/journals/legacy-inbox-review';
import { isTakenCandidate } from '../calls/call-signals';
import type { Conversation } from '../conversation/conversation';
import { isDeletedHere } from '../reception/receive-message';
import { isMessagePacket } from './packet-kinds';

/** One item of the server's inbox. */
export type InboxEnvelope = SealedBox & {
  readonly sender: string;
  readonly id: string;
  readonly kind: 'message' | 'signal';
};

export type DeliveryOptions = {
  /** Offers to acknowledge a call candidate later. True when it is taken; `isCurrent` tells whether that still makes sense. */
  deferAck?: (isCurrent: () => boolean) => boolean;
  /** The user is waiting: what comes after the message is stored must not hold up the next one. */
  fastAck?: boolean;
};

/** What is longer is opened away from the script thread. */
const LONGEST_SHORT_CIPHERTEXT = 32_768;
const MOST_FAST_ACKS = 4;

export const deliverOperations = {
  /** Takes an envelope of the peer in, and tells the server. One that fails, or has to wait, stays there and comes again. */
  async deliver(
    this: Conversation,
    envelope: InboxEnvelope,
    { deferAck, fastAck = false }: DeliveryOptions = {},
  ): Promise<boolean> {
    const { sender, id, kind } = envelope;
    const isMessage = kind === 'message';
    const { calls, server, foregroundDeliveryAcks } = this;
    const { epoch } = calls;
    const isReceivable = () => !this.closed && (!isMessage || this.hooks.canReceiveMessage());
    if (sender !== this.peer || !isReceivable() || foregroundDeliveryAcks.has(id)) return false;
    const scope = { kind: 'peer', peer: sender } as const;
    const isOrdinary = !isMessage || (await passesFence(assertLegacyReception(this.identity.publicKey, scope)));
    const packet = await openEnvelope(this, envelope);
    if (!isReceivable()) return false;
    this.assertOpen();
    // What the two say in a group is sealed with the same key.
    const isOfGroup = packet.data.groupId !== undefined;
    if (packet.id !== id || isMessagePacket(packet) !== isMessage || isOfGroup) {
      throw new Error('Сервер вернул несовпадающие данные конверта.');
    }
    // What has come before the chat became secure, and only its file or the server's word is missing, belongs to it.
    if (!isOrdinary && !(await isHere(this, packet))) return keepForReview(this, envelope);

    const isFast = fastAck && server && isShownAtOnce(packet) && foregroundDeliveryAcks.size < MOST_FAST_ACKS;
    const isDone = await this.receive(packet, { skipChatReceipt: isFast, fencePassed: isMessage, envelope });
    if (!isDone || !isReceivable()) return false;
    const isCurrent = () => !this.closed && this.server === server;
    if (isFast) {
      void confirmBehind(this, packet, server, () => isCurrent() && calls.epoch === epoch && isReceivable());
      return true;
    }
    if (isMessage || isCallToRemember(packet)) await this.hooks.processed(id);
    if (calls.epoch === epoch && isTakenCandidate(calls, packet) && isCurrent() && deferAck?.(isCurrent)) return true;
    if (isReceivable()) await this.server?.ack(sender, id);
    return true;
  },
};

/** Whether a message or letter is stored already, or was deleted here. */
async function isHere(conversation: Conversation, { id, type }: PeerPacket): Promise<boolean> {
  const { identity, peer, messages } = conversation;
  const ref = { id, from: 'peer' } as const;
  if (type === 'social') return (await findSocialLetter(identity, { ...ref, peer })) !== undefined;
  const isContent = type === 'text' || type === 'voice' || type === 'attachment';
  return isContent && (findMessage(messages, ref) !== undefined || (await isDeletedHere(conversation, ref)));
}

/** What comes in the ordinary way for a chat that is a secure one by now is kept apart, and fails. */
async function keepForReview(
  { identity, peer, pairGeneration: epoch }: Conversation,
  envelope: InboxEnvelope,
): Promise<never> {
  const scope = { kind: 'peer', peer, ...(epoch && { epoch }) } as const;
  await retainLegacySecureMessage(identity.publicKey, scope, 'live', envelope);
  throw new LegacyWriteBlockedError();
}

async function openEnvelope(conversation: Conversation, envelope: InboxEnvelope): Promise<PeerPacket> {
  const { hooks, identity, peer } = conversation;
  const isLong = envelope.kind === 'message' && envelope.ciphertext?.length > LONGEST_SHORT_CIPHERTEXT;
  return isLong ? hooks.mediaOpen(envelope, conversation.historySignal()) : open(envelope, identity, peer);
}

function isShownAtOnce({ type, data }: PeerPacket): boolean {
  // Of somebody who moved for hours hundreds of positions may wait, and what they wrote behind these.
  return type === 'location' || ((type === 'text' || type === 'voice') && !data.statusStory && !data.profileCover);
}

/** Signals that leave a trace in the list of calls. */
function isCallToRemember({ type, data }: PeerPacket): boolean {
  return type === 'missed' || (type === 'offer' && data.voice === true);
}

/** Tells the sender and the server while nobody waits for it. After a failure the envelope comes again. */
async function confirmBehind(
  conversation: Conversation,
  packet: PeerPacket,
  server: ServerClient,
  mayGoOn: () => boolean,
): Promise<void> {
  const { from, id } = packet;
  const { hooks, foregroundDeliveryAcks } = conversation;
  if (foregroundDeliveryAcks.has(id)) return;
  foregroundDeliveryAcks.add(id);
  try {
    if (packet.type !== 'location' && mayGoOn()) await conversation.receipts.confirmShown(packet, false);
    if (mayGoOn()) await hooks.processed(id);
    if (mayGoOn()) await server.ack(from, id);
  } catch {
  } finally {
    foregroundDeliveryAcks.delete(id);
  }
}
