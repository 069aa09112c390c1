import type { Identity } from '@/core/crypto/identity';
import type { Group } from '@/model/messages/groups/group-record';
import type { GroupMessage, MessageRef } from '@/model/messages/message-records';
import type { SecureChatTarget } from '@/secure/protocol/chat/target';
import type { GroupHub } from '../hub/group-hub';
import type { wireOperations } from '../sending/wire';
import type { GroupControl, GroupHistoryRecord } from './history-record';
import type { GroupWorkIndex } from './work-index';

/** What the parts of a `GroupConversation` know of it. Hub, group and epoch are there as soon as the chat is made, not before. */
export type GroupCore = {
  readonly hub: GroupHub;
  readonly summary: Group;
  readonly epoch: string;
  readonly publicKey: string;
  readonly historyKey: string;
  readonly blobPrefix: string;
  readonly secureTarget: SecureChatTarget;
  readonly mediaIdentity: Identity;
  readonly closed: boolean;
  readonly readOnly: boolean;
  readonly visible: boolean;
  readonly messages: readonly GroupMessage[];
  /** Receipts, reactions and deletions that wait to leave. */
  readonly controls: readonly GroupControl[];
  /** The record that is shown. */
  readonly applied?: GroupHistoryRecord | undefined;
  /** By author and id: the files that the user removed from this device. */
  readonly removedMediaKeys: ReadonlySet<string>;

  /** Tells people what went wrong. */
  say(text: string): void;

  assertOpen(): void;
  assertSending(signal?: AbortSignal): void;
  /** `assertOpen`, for work on files: it ends with the profile that it was begun for. */
  assertMediaProfile(): void;
  messageOf(ref: MessageRef): GroupMessage | undefined;
  pendingWork(): GroupWorkIndex;
  isSilentActivity(message: GroupMessage): boolean;

  readonly packetWire: OmitThisParameter<(typeof wireOperations)['packetWire']>;

  serial<Result>(step: () => Promise<Result> | Result): Promise<Result>;
  storedRecord(): Promise<GroupHistoryRecord>;
  change(
    update: (record: GroupHistoryRecord) => GroupHistoryRecord,
    afterWrite?: () => void,
    detectNew?: boolean,
  ): Promise<void>;
  commit(
    messages: readonly GroupMessage[],
    controls?: readonly GroupControl[],
    afterWrite?: () => void,
    detectNew?: boolean,
  ): Promise<void>;
};
