import { sharedTime } from '@/basics/shared-time';
import { createSingleFlight } from '@/basics/single-flight';
import { groupMessageKey } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';
import { deletionSnapshots } from './deletion-snapshots';
import type { GroupHub } from './group-hub';
import type { GroupInboxAck, GroupInboxPass, GroupInboxRow } from './hub-records';
import { noteFailure, type RunningPass } from './running-pass';

/** A chat takes so many rows at once. */
const BATCH = 8;

/** What waits at the server for all groups of the profile. */
export class LiveInbox {
  /** The server has an inbox for all groups, and the chats are there that take it in. */
  isReady = false;
  /** The number of the last wake. */
  private lastWake = 0;
  private readonly acknowledging = new Set<string>();
  private readonly passes = createSingleFlight<GroupInboxPass>();

  constructor(private readonly hub: GroupHub) {}

  /** The server says that something has come. Many calls during one pass cause one more. */
  async receivePending(): Promise<void> {
    const { hub } = this;
    const mayReceive = () => !hub.closed && hub.mayReceive;
    if (!mayReceive() || !this.isReady || hub.protocol !== 2) return;
    const wake = ++this.lastWake;
    let pass = await this.receiveLiveInbox();
    if (pass.wake < wake && mayReceive()) pass = await this.receiveLiveInbox();
    const failure = pass.failure ?? (await pass.ack);
    hub.assertOpen();
    hub.emit();
    if (failure !== undefined) throw failure;
  }

  /** Takes in what waits at the server. Whoever calls meanwhile gets the same pass. */
  receiveLiveInbox(): Promise<GroupInboxPass> {
    // On a later turn: the pass is known before it begins.
    return this.passes('', () => Promise.resolve().then(() => this.receiveAll()));
  }

  /** Tells the server what was taken. It never fails: it gives the failure. */
  async sendInboxAcknowledgements(items: readonly GroupInboxAck[]): Promise<unknown> {
    if (!items.length || !this.hub.mayReceive) return undefined;
    const keys = items.map(inboxAckKey);
    for (const key of keys) this.acknowledging.add(key);
    try {
      await this.hub.api.groupRequest('/api/groups/history/ack', { items });
      return undefined;
    } catch (failure) {
      return failure;
    } finally {
      for (const key of keys) this.acknowledging.delete(key);
    }
  }

  private async receiveAll(): Promise<GroupInboxPass> {
    const { hub, lastWake: wake } = this;
    const acknowledging = new Set(this.acknowledging);
    const pass: RunningPass = { hub, deletionChecks: new Map(), acks: [] };
    const snapshots = deletionSnapshots(pass);
    const items = await snapshots.readInbox();
    const known = keysBefore(hub);
    const rows = new Map<GroupConversation, GroupInboxRow[]>();
    let needsDirectory = false;
    for (const item of items) {
      // What is over leaves the inbox by itself.
      if (acknowledging.has(inboxAckKey(item)) || (item.expiresAt as number) <= sharedTime()) continue;
      const chat = hub.conversations.get(item.groupId);
      if (!chat || item.recipientEpoch !== chat.epoch || (item.revision as number) > chat.summary.revision) {
        needsDirectory = true;
      } else if (!chat.readOnly) {
        rows.set(chat, [...(rows.get(chat) ?? []), item]);
      }
    }
    const later = snapshots.readOthers();
    await Promise.all(
      [...rows].map(async ([chat, batch]) => {
        if (snapshots.isLater(chat)) await later;
        await receiveRows(pass, chat, batch, known.get(chat));
      }),
    );
    await later;
    await receiveAgain(pass, snapshots.readInbox, rows, known);
    await Promise.allSettled(pass.deletionChecks.values());
    hub.assertOpen();
    const { deletionChecks, failure, acks } = pass;
    return { wake, deletionChecks, failure, needsDirectory, ack: this.sendInboxAcknowledgements(acks) };
  }
}

function inboxAckKey({ groupId, sender, id }: Pick<GroupInboxRow, 'groupId' | 'sender' | 'id'>): string {
  return `${groupId}:${sender}:${id}`;
}

/** Rows that made no sense may have been spoilt on their way. Those that come again just the same are refused. */
async function receiveAgain(
  pass: RunningPass,
  readInbox: () => Promise<readonly GroupInboxRow[]>,
  rows: ReadonlyMap<GroupConversation, readonly GroupInboxRow[]>,
  known: ReadonlyMap<GroupConversation, ReadonlySet<string>>,
): Promise<void> {
  const doubtful = [...rows].filter(([chat]) => !chat.closed && chat.inbox.hasDoubts);
  if (!doubtful.length) return;
  const taken = new Set(pass.acks.map(inboxAckKey));
  // When they can't be read now, the next pass does it.
  const items = await readInbox().catch(() => []);
  for (const [chat, before] of doubtful) {
    const left = new Set(before.map(inboxAckKey).filter(key => !taken.has(key)));
    const batch = items.filter(item => left.has(inboxAckKey(item)));
    await chat.inbox.lookAgain(async () => {
      if (batch.length) await receiveRows(pass, chat, batch, known.get(chat));
    });
  }
}

/** The messages that chats held before a pass, where all that comes counts as new. */
function keysBefore(hub: GroupHub): Map<GroupConversation, ReadonlySet<string>> {
  const known = new Map<GroupConversation, ReadonlySet<string>>();
  if (!hub.hooks.notifyPendingOnBootstrap) return known;
  for (const chat of hub.conversations.values()) {
    if (hub.historyBootstrapped && chat.archive.isKnown) continue;
    known.set(chat, new Set(chat.messages.map(groupMessageKey)));
  }
  return known;
}

async function receiveRows(
  pass: RunningPass,
  chat: GroupConversation,
  rows: readonly GroupInboxRow[],
  known: ReadonlySet<string> | undefined,
): Promise<void> {
  const { hub, deletionChecks, acks } = pass;
  if (chat.damage !== undefined) await chat.load().catch(() => {});
  if (chat.damage !== undefined) {
    // In the inbox they would take the place of others for ever. The chat finds them in the server's history once it can be read.
    for (const { groupId, sender, id } of rows) acks.push({ groupId, sender, id, headerOnly: true });
    return;
  }
  const check = deletionChecks.get(chat) ?? chat.deletionLog.syncDeletions();
  deletionChecks.set(chat, check);
  try {
    await check;
  } catch (failure) {
    // What may be deleted must not be shown. The rows come again.
    return noteFailure(pass, chat, failure);
  }
  const receive = async (batch: readonly GroupInboxRow[]) => {
    const failure = await chat.inbox.receiveArchiveBatch(batch, known, acks);
    if (failure !== undefined) noteFailure(pass, chat, failure);
  };
  for (let at = 0; at < rows.length; at += BATCH) {
    const batch = rows.slice(at, at + BATCH);
    try {
      await receive(batch);
    } catch (failure) {
      noteFailure(pass, chat, failure);
      if (batch.length === 1 || hub.closed) continue;
      const taken = new Set(acks.map(inboxAckKey));
      for (const row of batch) {
        if (taken.has(inboxAckKey(row))) continue;
        await receive([row]).catch(single => noteFailure(pass, chat, single));
      }
    }
  }
}
