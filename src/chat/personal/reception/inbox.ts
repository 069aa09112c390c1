import { open, type PeerPacket, type SealedBox } from '@/core/crypto/sealed-packets';
import { findSocialLetter } from '@/model/letters/letter-store';
import { findMessage } from '@/model/messages/history-merge';
import type { ServerClient } from '@/net/api/client/server-client';
import { assertLegacyReception, LegacyWriteBlockedError, passesFence } from '@/net/api/fence/legacy-write-fence';
import { retainLegacySecureMessage } from '@/secure/protocol/journals/legacy-inbox-review';
import { isTakenCandidate } from '../calls/call-signals';
import type { ConversationCalls } from '../calls/conversation-calls';
import type { ChatCore } from '../conversation/chat-core';
import { isMessagePacket } from '../transport/packet-kinds';
import type { DeliveryReceipts } from './delivery-receipts';
import { isDeletedHere } from './receive-message';
import type { ReceptionOptions } from './receive-packet';

/** One item of the server's inbox. */
export type InboxEnvelope = SealedBox & {
  readonly sender: string;
  readonly id: string;
  readonly kind: 'message' | 'signal';
};

type DeliveryOptions = {
  /** Offers to acknowledge a call candidate later. True when it is taken; `isCurrent` tells whether that still makes sense. */
  deferAck?: (isCurrent: () => boolean) => boolean;
  /** The user is waiting: what comes after the message is stored must not hold up the next one. */
  fastAck?: boolean;
};

/** What is longer is opened away from the script thread. */
const LONGEST_SHORT_CIPHERTEXT = 32_768;
const MOST_FAST_ACKS = 4;

/** Opens what the server has for the chat, and tells it and the sender once that is taken in. */
export class ConversationInbox {
  private readonly late = new Set<string>();

  /** `takeIn` does what a packet says. False when it is to come again later. */
  constructor(
    private readonly chat: ChatCore,
    private readonly calls: ConversationCalls,
    private readonly receipts: DeliveryReceipts,
    private readonly takeIn: (packet: PeerPacket, options: ReceptionOptions) => Promise<boolean>,
  ) {}

  /** Envelopes of which the server is still to hear, while the user reads them already. */
  get unconfirmed(): ReadonlySet<string> {
    return this.late;
  }

  /** Takes an envelope of the peer in, and tells the server. One that fails, or has to wait, stays there and comes again. */
  async receive(envelope: InboxEnvelope, { deferAck, fastAck = false }: DeliveryOptions = {}): Promise<boolean> {
    const { chat, calls, late } = this;
    const { sender, id, kind } = envelope;
    const isMessage = kind === 'message';
    const { server, hooks } = chat;
    const { epoch } = calls;
    const isReceivable = () => !chat.closed && (!isMessage || hooks.canReceiveMessage());
    if (sender !== chat.peer || !isReceivable() || late.has(id)) return false;
    const scope = { kind: 'peer', peer: sender } as const;
    const isOrdinary = !isMessage || (await passesFence(assertLegacyReception(chat.identity.publicKey, scope)));
    const packet = await openEnvelope(chat, envelope);
    if (!isReceivable()) return false;
    chat.assertOpen();
    // What the two say in a group is sealed with the same key.
    const isOfGroup = packet.data.groupId !== undefined;
    if (packet.id !== id || isMessagePacket(packet) !== isMessage || isOfGroup) {
      throw new Error('Сервер вернул несовпадающие данные конверта.');
    }
    // What has come before the chat became secure, and only its file or the server's word is missing, belongs to it.
    if (!isOrdinary && !(await isHere(chat, packet))) return keepForReview(chat, envelope);

    const isFast = fastAck && server && isShownAtOnce(packet) && late.size < MOST_FAST_ACKS;
    const isDone = await this.takeIn(packet, { skipChatReceipt: isFast, fencePassed: isMessage, envelope });
    if (!isDone || !isReceivable()) return false;
    const isCurrent = () => !chat.closed && chat.server === server;
    if (isFast) {
      void this.confirmBehind(packet, server, () => isCurrent() && calls.epoch === epoch && isReceivable());
      return true;
    }
    if (isMessage || isCallToRemember(packet)) await hooks.processed(id);
    if (calls.epoch === epoch && isTakenCandidate(calls, packet) && isCurrent() && deferAck?.(isCurrent)) return true;
    if (isReceivable()) await chat.server?.ack(sender, id);
    return true;
  }

  /** Tells the sender and the server while nobody waits for it. After a failure the envelope comes again. */
  private async confirmBehind(packet: PeerPacket, server: ServerClient, mayGoOn: () => boolean): Promise<void> {
    const { chat, receipts, late } = this;
    const { from, id } = packet;
    if (late.has(id)) return;
    late.add(id);
    try {
      if (packet.type !== 'location' && mayGoOn()) await receipts.confirmMessage(packet, false);
      if (mayGoOn()) await chat.hooks.processed(id);
      if (mayGoOn()) await server.ack(from, id);
    } catch {
    } finally {
      late.delete(id);
    }
  }
}

/** Whether a message or letter is stored already, or was deleted here. */
async function isHere(chat: ChatCore, { id, type }: PeerPacket): Promise<boolean> {
  const { identity, peer, messages } = chat;
  const ref = { id, from: 'peer' } as const;
  if (type === 'social') return (await findSocialLetter(identity, { ...ref, peer })) !== undefined;
  const isContent = type === 'text' || type === 'voice' || type === 'attachment';
  return isContent && (findMessage(messages, ref) !== undefined || (await isDeletedHere(chat, ref)));
}

/** What comes in the ordinary way for a chat that is a secure one by now is kept apart, and fails. */
async function keepForReview(
  { identity, peer, pairGeneration: epoch }: ChatCore,
  envelope: InboxEnvelope,
): Promise<never> {
  const scope = { kind: 'peer', peer, ...(epoch && { epoch }) } as const;
  await retainLegacySecureMessage(identity.publicKey, scope, 'live', envelope);
  throw new LegacyWriteBlockedError();
}

async function openEnvelope(chat: ChatCore, envelope: InboxEnvelope): Promise<PeerPacket> {
  const { hooks, identity, peer } = chat;
  const isLong = envelope.kind === 'message' && envelope.ciphertext?.length > LONGEST_SHORT_CIPHERTEXT;
  return isLong ? hooks.mediaOpen(envelope, chat.historySignal()) : open(envelope, identity, peer);
}

function isShownAtOnce({ type, data }: PeerPacket): boolean {
  // Of somebody who moved for hours hundreds of positions may wait, and what they wrote behind these.
  return type === 'location' || ((type === 'text' || type === 'voice') && !data.statusStory && !data.profileCover);
}

/** Signals that leave a trace in the list of calls. */
function isCallToRemember({ type, data }: PeerPacket): boolean {
  return type === 'missed' || (type === 'offer' && data.voice === true);
}
