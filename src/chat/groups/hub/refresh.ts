/*
 * Brings a hub up to date in a fixed order: the list of groups, the stored chats, the secure
 * chats, then the inbox and the exchange of each chat. What fails within one chat is noted and the
 * rest goes on; the first such failure becomes the hub's error text while the hub still counts as
 * online. A failure that leaves no way to go on marks the hub offline and is thrown.
 */
import { synchronizeSecureChats } from '@/secure/protocol/chat/synchronizing';
import { errorText, GroupProtocolError } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import { removeGone } from '../members/removal';
import { receiveOlder, rejectMalformed } from '../receiving/older-inbox';
import type { GroupHub } from './group-hub';
import type { GroupInboxPass } from './hub-records';
import { parseInbox, takeFailureBack, tellFailure } from './running-pass';

/** The first of the failures that a refresh met and went on after. */
type Failures = { first?: unknown };

export const refreshOperations = {
  /** Brings all groups up to date. While a refresh runs, everybody gets that one. */
  refresh(this: GroupHub, syncVisible = false): Promise<void> {
    // A call that joins a running refresh has no say: its `syncVisible` is not looked at.
    if (!this.refreshing) {
      const forget = () => {
        this.refreshing = undefined;
      };
      // Starts on a later turn, so that `refreshing` is set before any of the work runs.
      const run = Promise.resolve().then(() => runRefresh(this, syncVisible));
      this.refreshing = run;
      run.then(forget, forget);
    }
    return this.refreshing;
  },
};

async function runRefresh(hub: GroupHub, syncVisible: boolean): Promise<void> {
  try {
    hub.assertOpen();
    const isEarly = hub.inbox.isReady && hub.protocol === 2 && hub.mayReceive;
    // Runs beside the sync of the list to save a wait. Its failure can be dropped, because without
    // an early pass another one is made later.
    const early = isEarly ? hub.inbox.receiveLiveInbox().catch(() => undefined) : undefined;
    const failures: Failures = {};
    await hub.syncGroups();
    note(failures, hub.directorySync.failure);
    // A copy, as loading a chat may apply a change that removes others from the map.
    for (const chat of [...hub.conversations.values()]) {
      await chat.load().catch(failure => noteFor(failures, chat, failure));
      hub.assertOpen();
    }
    await synchronizeSecureChats(hub.publicKey).catch(failure => note(failures, failure));
    await hub.reconcileDirectory();
    // A list that met a failure is no ground for removing chats.
    if (hub.directorySync.failure === undefined) await removeGone(hub);
    if (hub.protocol === 2) await refreshArchive(hub, failures, await early, syncVisible);
    else await refreshOlderInbox(hub, failures);
    hub.assertOpen();
    hub.online = true;
    hub.error = failures.first === undefined ? '' : errorText(failures.first);
    if (hub.protocol === 2) hub.historyBootstrapped = true;
  } catch (failure) {
    if (!hub.closed) {
      hub.online = false;
      hub.error = errorText(failure);
    }
    throw failure;
  } finally {
    hub.emit();
  }
}

function note(failures: Failures, failure: unknown): void {
  // Undefined leaves things as they are, so callers may hand over a failure without looking
  // whether there is one.
  failures.first ??= failure;
}

/** What can't be done in a group that was left meanwhile is no failure. */
function noteFor(failures: Failures, chat: GroupConversation, failure: unknown): void {
  if (chat.closed) return;
  tellFailure(chat, failure);
  note(failures, failure);
}

async function refreshArchive(
  hub: GroupHub,
  failures: Failures,
  early: GroupInboxPass | undefined,
  syncVisible: boolean,
): Promise<void> {
  hub.inbox.isReady = true;
  // An early pass that met rows unknown to the old list is repeated, now that the list is new.
  const pass = early && !early.needsDirectory ? early : await hub.inbox.receiveLiveInbox();
  note(failures, pass.failure);
  await Promise.all(
    [...hub.conversations.values()].map(async chat => {
      if (chat.readOnly || chat.damage !== undefined) return;
      try {
        // Uses the check that the pass has begun for this chat, if any, instead of asking twice.
        await (pass.deletionChecks.get(chat) ?? chat.deletionLog.syncDeletions());
        await chat.flush();
        await chat.archive.syncHistory(syncVisible && chat.visible);
        // After a failed pass the chat's text stays, as it may come from that very pass.
        if (pass.failure === undefined) takeFailureBack(chat);
      } catch (failure) {
        noteFor(failures, chat, failure);
      }
    }),
  );
  note(failures, await pass.ack);
}

/** For a server that has no archive: one message at a time. */
async function refreshOlderInbox(hub: GroupHub, failures: Failures): Promise<void> {
  for (const item of parseInbox(await hub.api.groupRequest('/api/groups/inbox'))) {
    hub.assertOpen();
    const chat = hub.conversations.get(item.groupId);
    if (!chat || chat.epoch !== item.recipientEpoch) continue;
    try {
      await receiveOlder(chat, item);
    } catch (failure) {
      const isRefused = failure instanceof GroupProtocolError;
      // Only a protocol error gets the message rejected. If the rejection fails too, its failure
      // is told in place of the first.
      const refusal = isRefused ? await rejectMalformed(chat, item).catch((other: unknown) => other) : undefined;
      noteFor(failures, chat, refusal ?? failure);
    }
  }
  for (const chat of hub.conversations.values()) {
    await chat.flush().catch(failure => noteFor(failures, chat, failure));
  }
}
