import { isHex, isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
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
  conversation: Conversation,
  packet: PeerPacket,
  { room, senderDevice }: SecureSource,
): Promise<void> {
  await stagedActions.add(conversation, { packet, room, senderDevice }, isActionOf(packet.id));
}

/** Tries again what is kept. What can never be applied goes. */
export async function flushSecureControls(conversation: Conversation): Promise<void> {
  for (const entry of await stagedActions.read(conversation)) {
    if (!isAction(entry, conversation))
      await stagedActions.remove(conversation, other => !isAction(other, conversation));
    else if (await isDone(conversation, entry)) await stagedActions.remove(conversation, isActionOf(entry.packet.id));
  }
}

async function isDone(conversation: Conversation, { packet, room, senderDevice }: StagedAction): Promise<boolean> {
  try {
    return await receivePacket(conversation, packet, { source: { room, senderDevice } });
  } catch (failure) {
    if (failure instanceof RefusedContentError) return true;
    throw failure;
  }
}

function isActionOf(id: string): (entry: UnknownRecord) => boolean {
  return ({ packet }) => isRecord(packet) && packet.id === id;
}

function isAction(entry: UnknownRecord, { identity, peer }: Conversation): entry is StagedAction {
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
