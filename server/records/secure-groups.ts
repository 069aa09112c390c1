import type { SecureChatContext, SecurePolicy } from '@/native/secure-engine/records';
import type { Server } from '../ground/server';
import { administratorsOnly, countChange, endMemberships, findMember, type GroupEnd, listMembers } from './groups';

/** Whoever leads a room leads its group, too: founding one must not be a way to that. */
export function requireRoles(server: Server, context: SecureChatContext, policy: SecurePolicy): void {
  if (context.kind !== 'group') return;
  for (const [account, role] of rolesIn(policy)) {
    if (role === 'admin' && !findMember(server, context.groupId, account)?.isAdmin) throw administratorsOnly();
  }
}

/**
 * Who belongs to a secure group is decided by those who have its keys. The list that everybody sees of it follows. `end` is how it
 * ends for those who are out now.
 */
export function followPolicy(
  server: Server,
  context: SecureChatContext,
  before: SecurePolicy,
  next: SecurePolicy,
  end: GroupEnd,
): void {
  if (context.kind !== 'group') return;
  const { groupId } = context;
  const [was, is] = [before, next].map(rolesIn) as [Roles, Roles];
  const present = [...was.keys()].flatMap(account => findMember(server, groupId, account) ?? []);
  const changed = present.filter(({ person }) => is.has(person) && is.get(person) !== was.get(person));
  for (const { membership, person } of changed) {
    server
      .sql('UPDATE group_members SET is_admin = ? WHERE membership = ?')
      .run(is.get(person) === 'admin' ? 1 : 0, membership);
  }
  if (changed.length > 0) countChange(server, groupId, 'settings');
  const gone = present.filter(({ person }) => !is.has(person));
  if (gone.length > 0) endMemberships(server, groupId, gone, end);
}

export function followClosing(server: Server, context: SecureChatContext): void {
  if (context.kind !== 'group') return;
  const members = listMembers(server, context.groupId);
  if (members.length > 0) endMemberships(server, context.groupId, members, 'deleted');
}

type Roles = Map<string, 'admin' | 'member'>;

function rolesIn({ members, administrators }: SecurePolicy): Roles {
  const leading = new Set(
    members.filter(({ device }) => administrators.includes(device)).map(({ account }) => account),
  );
  return new Map(members.map(({ account }) => [account, leading.has(account) ? 'admin' : 'member']));
}
