/*
 * Holds back reactions and locations of the secure protocol and applies them later. Staging puts
 * the packet with its room and sending device on a waiting list of the chat; flushing reads that
 * list and hands its entries to `receivePacket` again. An entry leaves the list when it is
 * applied, when its content is refused, or when it is no valid action of this chat.
 */
import { isHex, isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import type { SecureSource } from './receive-packet';
import { receivePacket } from './receive-packet';
import { RefusedContentError } from './refused-content';
import { createWaitingList } from './waiting-list';

type StagedAction = SecureSource & { packet: PeerPacket };

const stagedActions = createWaitingList('secure-controls', {
  damaged: 'Повреждена очередь действий.',
  full: 'Очередь действий переполнена.',
});

/** Keeps a reaction or a location that came before its message. */
export async function stageSecureControl(
  chat: ChatCore,
  packet: PeerPacket,
  { room, senderDevice }: SecureSource,
): Promise<void> {
  // The id decides: a packet that comes twice is kept once, as it first came.
  await stagedActions.add(chat, { packet, room, senderDevice }, isActionOf(packet.id));
}

/** Tries again what is kept. What can never be applied goes. */
export async function flushSecureControls(chat: Conversation): Promise<void> {
  for (const entry of await stagedActions.read(chat)) {
    // One removal takes out all unfit entries, so for the next of them nothing is left to change.
    if (!isAction(entry, chat)) await stagedActions.remove(chat, other => !isAction(other, chat));
    else if (await isDone(chat, entry)) await stagedActions.remove(chat, isActionOf(entry.packet.id));
  }
}

async function isDone(chat: Conversation, { packet, room, senderDevice }: StagedAction): Promise<boolean> {
  try {
    // False leaves the entry on the list for a later flush.
    return await receivePacket(chat, packet, { source: { room, senderDevice } });
  } catch (failure) {
    // Counts as done, or it would be tried at every flush. Another failure ends the flush, and the
    // entry stays.
    if (failure instanceof RefusedContentError) return true;
    throw failure;
  }
}

function isActionOf(id: string): (entry: UnknownRecord) => boolean {
  return ({ packet }) => isRecord(packet) && packet.id === id;
}

function isAction(entry: UnknownRecord, { identity, peer }: ChatCore): entry is StagedAction {
  const { packet, room, senderDevice } = entry;
  return (
    isRecord(packet) &&
    packet.from === peer &&
    packet.to === identity.publicKey &&
    (packet.type === 'reaction' || packet.type === 'location') &&
    isRecord(packet.data) &&
    isHex(room, 64) &&
    isHex(senderDevice, 32)
  );
}
