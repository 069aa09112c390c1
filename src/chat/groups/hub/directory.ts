import { createSerialQueue } from '@/basics/serial-queue';
import type { Identity } from '@/core/crypto/identity';
import { groupsKey } from '@/core/crypto/profile/stored-keys';
import { type Group, memberEpoch } from '@/model/messages/groups/group-record';
import { sameRecord } from '@/model/messages/history-lists';
import { secureGroupLifecycleStatuses } from '@/secure/protocol/chat/group-status';
import { eraseMembership } from '../conversation/erase-membership';
import { errorText } from '../conversation/errors';
import { GroupConversation } from '../conversation/group-conversation';
import { changeRecord, openRecord } from '../storage/sealed-record';
import { continues, mergeDirectory, parseDirectory, publishedGroups, type StoredGroup } from './directory-merge';
import type { GroupHub } from './group-hub';

/** The last list that was taken in, with what came of it. */
type AppliedDirectory = {
  readonly input: readonly Group[];
  readonly output: readonly Group[];
  readonly identity: Identity;
  /** The stored list, and the storage's count of changes at which it was so. */
  readonly text: string | null;
  readonly revision: number;
};

/** The list of groups as it is stored and shown. It changes in one step after the other. */
export class GroupDirectory {
  /** Where the list is stored. */
  readonly key: string;
  private readonly steps = createSerialQueue();
  private applied: AppliedDirectory | undefined;

  constructor(private readonly hub: GroupHub) {
    this.key = groupsKey(hub.publicKey);
  }

  /** Runs `step` when every earlier one has settled, whatever became of it. */
  serialize<Result>(step: () => Promise<Result>): Promise<Result> {
    return this.steps.run('', step);
  }

  /** The groups stand in another order, and are the same: the next merge has as little to do as before. */
  reorder(groups: readonly Group[]): void {
    const { hub, applied } = this;
    if (applied?.output === hub.groups) this.applied = { ...applied, output: groups };
    hub.groups = groups;
  }

  close(): void {
    this.applied = undefined;
  }

  /** Takes a list of groups in, and opens and closes their chats. Only for a step of `serialize`: all others call `apply` of the hub. */
  async applyNow(input: readonly Group[]): Promise<void> {
    const { hub, key } = this;
    hub.assertOpen();
    if (await hub.order.read()) {
      hub.assertOpen();
      hub.groups = hub.order.sort(hub.groups);
    }
    const identity = { ...hub.identity };
    const { storage, publicKey } = hub;
    if (await this.isApplied(input)) return;

    const stored = parseDirectory(await openRecord(await storage.get(key), identity), input);
    hub.assertOpen();
    const ids = new Set([...stored, ...hub.groups].map(({ id }) => id));
    const statuses = await secureGroupLifecycleStatuses(publicKey, [...ids]);
    hub.assertOpen();

    let merged: StoredGroup[] = [];
    const text = await changeRecord(storage, key, identity, value => {
      hub.assertOpen();
      merged = mergeDirectory({
        ownKey: publicKey,
        stored: parseDirectory(value, stored),
        current: hub.groups,
        given: input.map(({ secureLifecycle, ...group }) => group),
        statuses,
        openEpochs: new Map([...hub.conversations.values()].map(({ summary, epoch }) => [summary.id, epoch])),
      });
      return value !== undefined && sameRecord(value, merged) ? value : merged;
    });
    const revision = storage.revision(key);
    const published = publishedGroups(merged, hub.groups);
    const closed = await openChats(hub, published);
    hub.groups = hub.order.sort(published);
    this.applied = { input, output: hub.groups, identity, text, revision };
    hub.emit();
    if (merged.some(({ endedEpochs }) => endedEpochs)) await this.eraseEnded(merged, closed);
  }

  /** Whether the list came of the last merge, and nothing has changed since: most refreshes end here. */
  private async isApplied(input: readonly Group[]): Promise<boolean> {
    const { applied, hub, key } = this;
    const { groups, storage, publicKey, conversations } = hub;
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
    return applied.revision === storage.revision(key) || applied.text === (await storage.get(key));
  }

  /** Erases what is left of ended memberships, those of an earlier run that was cut short as well. */
  private async eraseEnded(merged: readonly StoredGroup[], closed: readonly GroupConversation[]): Promise<void> {
    const { hub, key } = this;
    const { storage, identity } = hub;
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
      await changeRecord(storage, key, identity, value => {
        hub.assertOpen();
        return parseDirectory(value, merged).map(({ endedEpochs = [], ...group }) => {
          const left = endedEpochs.filter(epoch => !erased.has(`${group.id}:${epoch}`));
          return left.length ? { ...group, endedEpochs: left } : group;
        });
      });
    } catch {
      // The note stays, and the next merge tries again.
      this.applied = undefined;
    }
  }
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
    chat.say(errorText(failure));
  }
  group.muted = chat.muted;
}
