import type { UnknownRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import type { GroupWire, GroupWireKind } from '@/model/messages/groups/group-wire';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import type { GroupHistoryRecord } from '../conversation/history-record';

export type GroupControlKind = 'receipt' | 'reaction' | 'delete';

type WireHead = {
  /** The name of this wire; a message that is sealed anew gets a new one. */
  id: string;
  revision: number;
  senderEpoch: string;
  messageId: string;
  time: number;
  data: UnknownRecord;
};

/** A receipt, reaction or deletion as the secure protocol carries it. */
export type SecureGroupControl = WireHead & { format: 3; kind: GroupControlKind; deliveries: readonly never[] };

/** A message sealed for each recipient by itself, for servers that know no other form. */
export type LegacyGroupWire = WireHead & {
  format?: undefined;
  kind: GroupWireKind;
  deliveries: readonly (SealedBox & { recipient: string; epoch: string })[];
  notify?: false;
};

/** A message, receipt or reaction as an ordinary group carries it. */
export type OrdinaryWire = GroupWire | LegacyGroupWire;

export type GroupPacket = SecureGroupControl | OrdinaryWire;

/** What the server says of a message that it has taken. The secure protocol only says that it queued it. */
export type GroupSendReply = {
  queued?: true;
  seq?: number;
  createdAt?: number;
  expiresAt?: number;
  /** Everybody has it. */
  delivered?: boolean;
  /** Somebody couldn't read it. */
  rejected?: boolean;
  canceled?: boolean;
};

/** Under which name and key the parts of a video leave before the message is written. */
export type GroupVideoReservation = { readonly id: string; readonly key: string; readonly revision: number };

/** Shared by the writes of one operation, so that each history is looked at once for all of them. */
export type BlobGuard = {
  checked?: { record: GroupHistoryRecord; author: string; id: string; identity: Identity };
  /** The message whose file is being copied from memory. */
  sourceRow?: GroupMessage;
};

/** The video that was just saved: its upload takes the parts from here. At most one for each hub. */
export type OutgoingVideoPartReuse = {
  readonly chat: GroupCore;
  readonly id: string;
  readonly digest: string;
  readonly bytes: Uint8Array;
  /** SHA-256 of each part as it was stored. */
  readonly hashes: (string | undefined)[];
  wire?: GroupWire;
};
