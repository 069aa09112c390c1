import type { Identity } from '@/core/crypto/identity';
import type { PeerPacket, PeerPacketType } from '@/core/crypto/sealed-packets';
import type { ConnectionMode } from '@/core/formats/connection-mode';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import type { ServerClient } from '@/net/api/client/server-client';
import type { SecureChatTarget } from '@/secure/protocol/chat/target';
import type { ConversationHooks } from './hooks';
import type { ConversationWorkIndex } from './work-index';

/** What the parts of a `Conversation` know of it. */
export type ChatCore = {
  readonly identity: Identity;
  readonly peer: string;
  readonly mode: ConnectionMode;
  readonly pairGeneration: string | undefined;
  readonly historyKey: string;
  readonly secureTarget: SecureChatTarget;
  readonly hooks: ConversationHooks;
  /** Set while the chat is connected. */
  readonly server?: ServerClient;
  readonly closed: boolean;
  readonly messages: readonly ChatMessage[];

  assertOpen(): void;
  assertSending(signal?: AbortSignal): void;
  historySignal(): AbortSignal;

  serial<Result>(operation: () => Promise<Result> | Result): Promise<Result>;
  commit(changed: readonly ChatMessage[], guard?: () => void): Promise<void>;
  changeMessage(ref: HistoryRef, change: (message: ChatMessage) => ChatMessage | undefined): Promise<void>;
  publishMessages(): void;
  pendingWork(): ConversationWorkIndex;

  packet(type: PeerPacketType, data: PeerPacket['data'], id?: string): PeerPacket;
  transmit(packet: PeerPacket, signal?: AbortSignal): Promise<void>;
  /** Sends an own message that waits, or joins the attempt that is running. */
  retry(id: string): Promise<void>;
};
