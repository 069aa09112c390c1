import { isIdentifier, isRecord } from '@/basics/record-checks';
import {
  type Group,
  type GroupSecureLifecycle,
  memberEpoch,
  parseGroup,
  parseGroupSecureLifecycle,
} from '@/model/messages/groups/group-record';
import { sameRecord } from '@/model/messages/history-lists';
import type { SecureLifecycleStatus } from '@/native/secure-engine/records';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';

/** A group as this device stores it. */
export type StoredGroup = Group & {
  /** Memberships that are over, and of which something may still lie on the device. */
  endedEpochs?: readonly string[];
};

/** What the secure protocol says of groups, by id. Ordinary ones are not in it. */
export type LifecycleStatuses = ReadonlyMap<string, SecureLifecycleStatus>;

export type DirectoryVersions = {
  readonly ownKey: string;
  readonly stored: readonly StoredGroup[];
  readonly current: readonly StoredGroup[];
  /** The list that is to be taken in. */
  readonly given: readonly Group[];
  readonly statuses: LifecycleStatuses;
  /** The membership for which a chat is open, by group. */
  readonly openEpochs: ReadonlyMap<string, string>;
};

/** `known` has records of the same groups: what they share needn't be checked again. */
export function parseDirectory(value: unknown, known: readonly Group[] = []): StoredGroup[] {
  if (value === undefined) return [];
  if (!Array.isArray(value)) throw new Error('Неверные данные общих чатов.');
  return value.map(group => parseKnown(group, known));
}

function parseKnown(value: unknown, known: readonly Group[]): StoredGroup {
  return parseGroup(value, isRecord(value) ? known.find(({ id }) => id === value.id) : undefined);
}

/** A group of the server's list. What only this device says of groups, no server can. */
export function parseListedGroup(value: unknown, known: readonly Group[] = []): Group {
  const { secureLifecycle, endedEpochs, muted, ...group } = parseKnown(value, known);
  // All the rest of the app takes such an id for none.
  if (!isIdentifier(group.id, 32)) throw new Error('Неверные данные общего чата.');
  return group;
}

/**
 * All groups that this device has ever known, each as its newest version says: a list without a group doesn't end that
 * group. A secure group stays as the secure protocol has it, whatever the server says.
 */
export function mergeDirectory(versions: DirectoryVersions): StoredGroup[] {
  const { ownKey, stored, current, given, statuses } = versions;
  const overrides = lifecycleOverrides(versions);
  const merged = new Map<string, StoredGroup>();
  for (const version of [...stored, ...current, ...given]) {
    const { id } = version;
    let next = withLifecycle(version, lifecycleOf(version, statuses));
    const override = overrides.get(id);
    if (override) {
      const isSettled = (override.secureLifecycle?.state ?? 'active') !== 'active';
      const agrees = version.state === 'active' && memberEpoch(version, ownKey) === memberEpoch(override, ownKey);
      if (isSettled || !agrees) next = override;
    }
    const known = merged.get(id);
    if (known?.purpose && next.purpose && !sameRecord(known.purpose, next.purpose)) {
      throw new Error('Назначение обсуждения изменилось.');
    }
    merged.set(id, known ? newerVersion(known, next, ownKey) : next);
  }
  return [...merged.values()].map(group => withEndedEpochs(group, versions));
}

/** The groups as screens get them: one that says the same as before is the same object. */
export function publishedGroups(merged: readonly StoredGroup[], current: readonly Group[]): Group[] {
  const known = new Map(current.map(group => [group.id, group]));
  return merged.map(({ endedEpochs, ...group }) => {
    const before = known.get(group.id);
    return before && sameRecord({ ...before, muted: group.muted }, group) ? before : group;
  });
}

function newerVersion(known: StoredGroup, next: StoredGroup, ownKey: string): StoredGroup {
  const { purpose = next.purpose, muted = next.muted, endedEpochs } = known;
  const hasNews = next.secureLifecycle && !sameRecord(next.secureLifecycle, known.secureLifecycle);
  if (next.revision > known.revision || hasNews) {
    return {
      ...next,
      ...(purpose && { purpose }),
      ...(muted !== undefined && { muted }),
      ...(endedEpochs && { endedEpochs }),
    };
  }
  const { membershipNotices } = next;
  const isSameMembership =
    next.revision === known.revision &&
    next.state === 'active' &&
    known.state === 'active' &&
    memberEpoch(next, ownKey) === memberEpoch(known, ownKey);
  // People come and go without a new revision.
  const hasNotices = membershipNotices && !sameRecord(membershipNotices, known.membershipNotices);
  return isSameMembership && hasNotices ? { ...known, membershipNotices } : known;
}

/** How secure groups are to be shown where the server's list says something else. */
function lifecycleOverrides(versions: DirectoryVersions): Map<string, StoredGroup> {
  const { ownKey, stored, current, given, statuses } = versions;
  const overrides = new Map<string, StoredGroup>();
  const listed = new Map(given.map(group => [group.id, group]));
  for (const group of [...stored, ...current]) {
    const { id, secureLifecycle } = group;
    const epoch = memberEpoch(group, ownKey);
    if (epoch === undefined) continue;
    if (secureLifecycle && secureLifecycle.room !== roomOf(id)) {
      throw new Error('История общего чата относится к другому защищённому контексту.');
    }
    const lifecycle = lifecycleOf(group, statuses);
    const news = listed.get(id);
    if (lifecycle && lifecycle.state !== 'active') {
      const { pendingMembers, membershipNotices, ...rest } = group;
      const state = lifecycle.state === 'closed' ? 'deleted' : lifecycle.state === 'left' ? 'left' : 'active';
      const revision = Math.max(group.revision, news?.revision ?? 0);
      overrides.set(id, { ...rest, revision, state, pendingMembers: [], secureLifecycle: lifecycle });
    } else if (lifecycle && group.state === 'active' && news) {
      if (news.state !== 'active' || memberEpoch(news, ownKey) !== epoch) {
        overrides.set(id, withLifecycle(group, lifecycle));
      }
    }
  }
  return overrides;
}

function lifecycleOf({ id, secureLifecycle }: Group, statuses: LifecycleStatuses): GroupSecureLifecycle | undefined {
  const status = statuses.get(id);
  if (status) return parseGroupSecureLifecycle({ room: roomOf(id), ...status });
  return secureLifecycle?.state === 'active' ? undefined : secureLifecycle;
}

function withLifecycle(group: StoredGroup, lifecycle: GroupSecureLifecycle | undefined): StoredGroup {
  const { secureLifecycle, ...rest } = group;
  return lifecycle ? { ...rest, secureLifecycle: lifecycle } : rest;
}

function roomOf(groupId: string): string {
  return secureConversationId({ kind: 'group', groupId });
}

/** Whether the chat that is open for `epoch` goes on with this version of its group. */
export function continues(group: Group, epoch: string, ownKey: string): boolean {
  return memberEpoch(group, ownKey) === epoch && (group.state === 'active' || group.secureLifecycle !== undefined);
}

/** Notes, in one write with the news, what then has to be erased: a killed app must not forget it. */
function withEndedEpochs(
  group: StoredGroup,
  { ownKey, openEpochs, current, statuses }: DirectoryVersions,
): StoredGroup {
  const epoch = openEpochs.get(group.id);
  if (epoch === undefined || continues(group, epoch, ownKey)) return group;
  const isSecure =
    statuses.has(group.id) || current.some(({ id, secureLifecycle }) => id === group.id && secureLifecycle);
  if (isSecure || group.endedEpochs?.includes(epoch)) return group;
  return { ...group, endedEpochs: [...(group.endedEpochs ?? []), epoch] };
}
