import { vi } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { makeIdentity } from '@/core/crypto/identity';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { open, type PeerPacket, type PeerPacketType, seal } from '@/core/crypto/sealed-packets';
import type { ChatMessage } from '@/model/messages/message-records';
import { randomBytes } from '@/platform/random';
import type { InboxEnvelope } from '../reception/inbox';
import { Conversation } from './conversation';
import type { ConversationHooks } from './hooks';

export { idOf };

/** Somebody at the other end, who seals and opens as their app would. */
export function newFriend() {
  const identity = makeIdentity(randomBytes);
  return {
    key: identity.publicKey,
    envelope(packet: PeerPacket): InboxEnvelope {
      const kind = ['offer', 'answer', 'hangup', 'ringing', 'missed', 'media', 'ice'].includes(packet.type);
      return {
        sender: packet.from,
        id: packet.id,
        kind: kind ? 'signal' : 'message',
        ...seal(packet, identity, randomBytes),
      };
    },
    packet(to: string, type: PeerPacketType, data: PeerPacket['data'], id = idOf(1)): PeerPacket {
      return { v: 1, id, from: identity.publicKey, to, mode: 'vps-relay', time: Date.now(), type, data };
    },
    open: (box: { nonce: string; ciphertext: string }, sender: string) => open(box, identity, sender),
  };
}

export type Friend = ReturnType<typeof newFriend>;

/** The chat of the signed-in profile with a friend, as the hub makes it. `shown` has what the user saw last. */
export async function newChat(friend: Friend = newFriend(), hooks: Partial<ConversationHooks> = {}) {
  const identity = await getIdentity();
  const shown = { messages: [] as readonly ChatMessage[], errors: [] as string[], status: '' };
  const chat = new Conversation(identity, friend.key, 'vps-relay', {
    mayAsk: async () => {},
    messages: messages => {
      shown.messages = messages;
    },
    status: text => {
      shown.status = text;
    },
    error: text => {
      shown.errors.push(text);
    },
    call: vi.fn(),
    offer: vi.fn(),
    audioBlocked: vi.fn(),
    missed: vi.fn(),
    untold: vi.fn(),
    reserveIncoming: async () => 'ok',
    socialReceived: vi.fn(),
    canReadIncomingText: () => false,
    canReceiveMessage: () => true,
    processed: vi.fn(),
    mediaSeal: async packet => seal(packet, identity, randomBytes),
    mediaOpen: async box => open(box, identity, friend.key),
    mediaV2: () => undefined,
    ...hooks,
  });
  return { chat, friend, shown, identity };
}

export function text(number: number, more: Partial<ChatMessage> = {}): ChatMessage {
  return { id: idOf(number), from: 'me', text: `Text ${number}`, status: 'sent', time: number, ...more };
}
