import { areDistinct, isExactRecord, isIdentifier, isIntegerWithin } from '@/basics/record-checks';
import type { SecureMember, SecurePolicy } from './records';

const MOST_DEVICES_OF_ONE = 10;

export function readMember(value: unknown): SecureMember | undefined {
  if (
    !isExactRecord(value, ['account', 'device', 'signatureKey']) ||
    !isIdentifier(value.account, 64) ||
    !isIdentifier(value.device, 32) ||
    !isIdentifier(value.signatureKey, 64)
  ) {
    return undefined;
  }
  return { account: value.account, device: value.device, signatureKey: value.signatureKey };
}

/** The policy with its members and administrators in their one order; nothing when one of its rules is broken. */
export function readPolicy(value: unknown): SecurePolicy | undefined {
  if (
    !isExactRecord(value, ['conversation', 'members', 'administrators', 'revision']) ||
    !isIdentifier(value.conversation, 64) ||
    !isIntegerWithin(value.revision, 1) ||
    !Array.isArray(value.members) ||
    !Array.isArray(value.administrators)
  ) {
    return undefined;
  }
  const members = value.members.map(readMember).filter(member => member !== undefined);
  const devices = members.map(member => member.device);
  const administrators = [...value.administrators];
  const devicesOf = new Map<string, number>();
  for (const { account } of members) devicesOf.set(account, (devicesOf.get(account) ?? 0) + 1);
  if (
    members.length < value.members.length ||
    !areDistinct(devices) ||
    !areDistinct(members.map(member => member.signatureKey)) ||
    administrators.length === 0 ||
    !areDistinct(administrators) ||
    !administrators.every(device => devices.includes(device)) ||
    Math.max(...devicesOf.values()) > MOST_DEVICES_OF_ONE
  ) {
    return undefined;
  }
  return {
    conversation: value.conversation,
    members: members.sort((one, other) => (one.device < other.device ? -1 : 1)),
    administrators: administrators.sort(),
    revision: value.revision,
  };
}

export function isSameMember(one: SecureMember, other: SecureMember): boolean {
  return one.account === other.account && one.device === other.device && one.signatureKey === other.signatureKey;
}

export function isSamePolicy(one: SecurePolicy, other: SecurePolicy): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}

export function withoutAccounts(policy: SecurePolicy, accounts: readonly string[]): SecurePolicy {
  const members = policy.members.filter(member => !accounts.includes(member.account));
  const administrators = policy.administrators.filter(device => members.some(member => member.device === device));
  return { ...policy, members, administrators, revision: policy.revision + 1 };
}

/**
 * Only an administrator changes who belongs to a room, stays in it, and leaves the devices of the others as they are. A change lets
 * devices in or takes some out: one whose place is filled in the same step wouldn't learn that it is out.
 */
export function isAllowedChange(previous: SecurePolicy, next: SecurePolicy, actor: SecureMember): boolean {
  const before = new Map(previous.members.map(member => [member.device, member]));
  const staying = next.members.filter(member => before.has(member.device));
  return (
    next.conversation === previous.conversation &&
    next.revision === previous.revision + 1 &&
    previous.administrators.includes(actor.device) &&
    staying.some(member => isSameMember(member, actor)) &&
    staying.every(member => isSameMember(member, before.get(member.device)!)) &&
    (staying.length === next.members.length || staying.length === previous.members.length)
  );
}

/** An administrator may close a room, and whoever has nobody else in it. */
export function mayClose(policy: SecurePolicy, { account, device }: Pick<SecureMember, 'account' | 'device'>): boolean {
  return policy.administrators.includes(device) || isAlone(policy, account);
}

export function isAlone(policy: SecurePolicy, account: string): boolean {
  return policy.members.every(member => member.account === account);
}
