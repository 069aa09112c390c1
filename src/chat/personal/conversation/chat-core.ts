import type { Identity } from '@/core/crypto/identity';
import type { PeerPacket, PeerPacketType } from '@/core/crypto/sealed-packets';
import type { ConnectionMode } from '@/core/formats/connection-mode';
import type { ServerClient } from '@/net/api/client/server-client';
import type { ConversationHooks } from './hooks';

/** What the parts of a `Conversation` know of it. */
export type ChatCore = {
  readonly identity: Identity;
  readonly peer: string;
  readonly mode: ConnectionMode;
  readonly hooks: ConversationHooks;
  /** Set while the chat is connected. */
  readonly server?: ServerClient;
  readonly closed: boolean;
  packet(type: PeerPacketType, data: PeerPacket['data'], id?: string): PeerPacket;
  transmit(packet: PeerPacket, signal?: AbortSignal): Promise<void>;
};
