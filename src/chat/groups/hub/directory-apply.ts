import type { Identity } from '@/core/crypto/identity';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { type Group, memberEpoch } from '@/model/messages/groups/group-record';
import { sameRecord } from '@/model/messages/history-lists';
import { secureGroupLifecycleStatuses } from '@/secure/protocol/chat/group-status';
import { type GroupActivityOrder, parseGroupActivityOrder, sortGroupsByActivity } from '../activity/activity-order';
import { eraseMembership } from '../conversation/erasing';
import { errorText } from '../conversation/errors';
import { GroupConversation } from '../conversation/group-conversation';
import { changeRecord, openRecord } from '../storage/sealed-record';
import { continues, mergeDirectory, parseDirectory, publishedGroups, type StoredGroup } from './directory-merge';
import type { GroupHub } from './group-hub';

/** The last list that was taken in, with what came of it. */
export type AppliedDirectory = {
  readonly input: readonly Group[];
  readonly output: readonly Group[];
  readonly identity: Identity;
  /** The stored list, and the storage's count of changes at which it was so. */
  readonly text: string | null;
  readonly revision: number;
};

export const directoryApplyOperations = {
  /** Runs `step` when every earlier one has settled, whatever became of it. */
  serializeDirectory<Result>(this: GroupHub, step: () => Promise<Result>): Promise<Result> {
    return this.applying.run('', step);
  },

  /** Takes a list of groups in, and opens and closes their chats. */
  apply(this: GroupHub, groups: readonly Group[]): Promise<void> {
    return this.serializeDirectory(() => this.applyCurrent(groups));
  },

  /** Looks anew at what the secure protocol says of the groups. */
  reconcileDirectory(this: GroupHub): Promise<void> {
    return this.serializeDirectory(() => this.applyCurrent(this.groups));
  },

  /** `apply` for a step that runs on the chain already. */
  async applyCurrent(this: GroupHub, input: readonly Group[]): Promise<void> {
    this.assertOpen();
    await readActivityOrder(this);
    const identity = { ...this.identity };
    const { storage, directoryKey, publicKey } = this;
    if (await isApplied(this, input)) return;

    const stored = parseDirectory(await openRecord(await storage.get(directoryKey), identity), input);
    this.assertOpen();
    const ids = new Set([...stored, ...this.groups].map(({ id }) => id));
    const statuses = await secureGroupLifecycleStatuses(publicKey, [...ids]);
    this.assertOpen();

    let merged: StoredGroup[] = [];
    const text = await changeRecord(storage, directoryKey, identity, value => {
      this.assertOpen();
      merged = mergeDirectory({
        ownKey: publicKey,
        stored: parseDirectory(value, stored),
        current: this.groups,
        given: input.map(({ secureLifecycle, ...group }) => group),
        statuses,
        openEpochs: new Map([...this.conversations.values()].map(({ summary, epoch }) => [summary.id, epoch])),
      });
      return value !== undefined && sameRecord(value, merged) ? value : merged;
    });
    const revision = storage.revision(directoryKey);
    const published = publishedGroups(merged, this.groups);
    const closed = await openChats(this, published);
    this.groups = sortGroupsByActivity(published, this.activityOrder, publicKey);
    this.appliedDirectory = { input, output: this.groups, identity, text, revision };
    this.emit();
    if (merged.some(({ endedEpochs }) => endedEpochs)) await eraseEnded(this, merged, closed);
  },

  /** An order that can't be read counts as none. */
  decodeActivity(this: GroupHub, text: string | null): GroupActivityOrder {
    if (text === null) return [];
    try {
      return parseGroupActivityOrder(decryptLocal(text, this.identity));
    } catch {
      return [];
    }
  },
};

/** Reads the stored order, if it has changed, and puts the groups into it. */
async function readActivityOrder(hub: GroupHub): Promise<void> {
  const { storage, activityKey } = hub;
  const revision = storage.revision(activityKey);
  if (hub.activityRevision === revision) return;
  hub.activityOrder = hub.decodeActivity(await storage.get(activityKey));
  hub.activityRevision = revision;
  hub.assertOpen();
  hub.groups = sortGroupsByActivity(hub.groups, hub.activityOrder, hub.publicKey);
}

/** Whether the list came of the last merge, and nothing has changed since: most refreshes end here. */
async function isApplied(hub: GroupHub, input: readonly Group[]): Promise<boolean> {
  const { appliedDirectory: applied, groups, storage, directoryKey, publicKey, conversations } = hub;
  if (!applied || applied.output !== groups || (input !== groups && input !== applied.input)) return false;
  if (!hub.sameDirectoryIdentity(applied.identity)) return false;
  const isSettled = ({ id, secureLifecycle, muted }: Group) =>
    !secureLifecycle && muted === (conversations.get(id) ?? { muted }).muted;
  if (!groups.every(isSettled)) return false;
  const statuses = await secureGroupLifecycleStatuses(
    publicKey,
    groups.map(({ id }) => id),
  );
  hub.assertOpen();
  if (statuses.size) return false;
  return applied.revision === storage.revision(directoryKey) || applied.text === (await storage.get(directoryKey));
}

/** One chat for each group in which the profile is. Those of ended memberships close, and come back. */
async function openChats(hub: GroupHub, groups: readonly Group[]): Promise<GroupConversation[]> {
  const { conversations, publicKey } = hub;
  const closed: GroupConversation[] = [];
  for (const group of groups) {
    const open = conversations.get(group.id);
    if (open && !continues(group, open.epoch, publicKey)) {
      hub.wallpapers.delete(group.id);
      conversations.delete(group.id);
      open.close();
      closed.push(open);
    }
    const epoch = memberEpoch(group, publicKey);
    if (epoch !== undefined && continues(group, epoch, publicKey)) await openChat(hub, group, epoch);
  }
  return closed;
}

async function openChat(hub: GroupHub, group: Group, epoch: string): Promise<void> {
  const { conversations } = hub;
  const known = conversations.get(group.id);
  const chat = known ?? new GroupConversation(hub, group, epoch);
  chat.summary = group;
  try {
    // Damage in one chat is told there, and keeps no other from being opened.
    if (!known) await chat.load().catch(() => {});
    hub.assertOpen();
    conversations.set(group.id, chat);
    if (group.secureLifecycle) await chat.reconcileLifecycle(group.secureLifecycle);
  } catch (failure) {
    if (hub.closed) {
      chat.close();
      throw failure;
    }
    chat.error = errorText(failure);
  }
  group.muted = chat.muted;
}

/** Erases what is left of ended memberships, those of an earlier run that was cut short as well. */
async function eraseEnded(
  hub: GroupHub,
  merged: readonly StoredGroup[],
  closed: readonly GroupConversation[],
): Promise<void> {
  const { storage, directoryKey, identity } = hub;
  const erased = new Set<string>();
  try {
    for (const chat of closed) {
      await chat.operations.idle('');
      chat.messages = [];
      chat.controls = [];
    }
    for (const { id, endedEpochs = [] } of merged) {
      for (const epoch of endedEpochs) {
        if (hub.conversations.get(id)?.epoch !== epoch) await eraseMembership(hub, id, epoch);
        erased.add(`${id}:${epoch}`);
      }
    }
    await changeRecord(storage, directoryKey, identity, value => {
      hub.assertOpen();
      return parseDirectory(value, merged).map(({ endedEpochs = [], ...group }) => {
        const left = endedEpochs.filter(epoch => !erased.has(`${group.id}:${epoch}`));
        return left.length ? { ...group, endedEpochs: left } : group;
      });
    });
  } catch {
    // The note stays, and the next merge tries again.
    hub.appliedDirectory = undefined;
  }
}
