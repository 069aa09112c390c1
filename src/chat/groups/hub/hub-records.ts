import type { UnknownRecord } from '@/basics/record-checks';
import type { Group } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';

/** What the hub tells its owner, and asks of it. */
export type GroupHubHooks = {
  /** After every change that screens must see. */
  changed?(): void;
  /** A new message of somebody else that may alert the user. */
  received?(group: Group, message: GroupMessage): void;
  sent?(): void;
  /** False holds everything back that comes in. */
  canReceive?(): boolean;
  /** False stops the fetching of files. */
  canPollMedia?(): boolean;
  /** What waited before the first refresh counts as new, too. */
  notifyPendingOnBootstrap?: boolean;
  /** Takes a history that is stored as before for known. */
  reuseUnchangedLocalHistory?: boolean;
  /** Readers of a file may give up waiting for it. */
  cancelInactiveMedia?: boolean;
  /** Fails when the profile is no longer that of the hub. */
  guardProfile?(): void;
};

/** What the server can do, as it says. */
export type GroupServerPolicy = {
  protocol?: unknown;
  groupVideoStream?: unknown;
  progressiveFiles?: unknown;
  filePartReadBatch?: unknown;
  messageDeletion?: unknown;
  deliverySnapshot?: unknown;
  retentionDays?: unknown;
};

/** A row of the inbox as far as the hub reads it; the conversation checks the rest. */
export type GroupInboxRow = UnknownRecord & {
  readonly groupId: string;
  readonly sender: string;
  readonly id: string;
};

/** Tells the server that a row was taken. */
export type GroupInboxAck = {
  groupId: string;
  sender: string;
  id: string;
  /** Only the message is here, and its file still to come; or it waits in the server's history. */
  headerOnly?: true;
  /** The row was refused for good. */
  rejected?: true;
};

/** Up to where one chat knows the server's deletions. */
export type GroupDeliveryCursor = { groupId: string; epoch: string; after: number };

export type GroupInboxPass = {
  /** The wake that this pass answers. */
  readonly wake: number;
  /** The deletions that were asked for, by chat. */
  readonly deletionChecks: ReadonlyMap<GroupConversation, Promise<void>>;
  readonly failure?: unknown;
  /** A row named a group, membership or revision that isn't known here yet. */
  readonly needsDirectory: boolean;
  /** Settles, and never fails, when the server has heard what was taken: with the failure if there was one. */
  readonly ack?: Promise<unknown>;
};

export type GroupMessageNotice = {
  id: string;
  groupId: string;
  epoch: string;
  author: string;
  messageId: string;
  title: string;
};

export type WallpaperLoad = { readonly revision: number; readonly epoch: string; readonly value: Promise<string> };
