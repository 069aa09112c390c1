import { isRecord } from '@/basics/record-checks';
import { type Group, groupId, isGroupActive, memberEpoch } from '@/model/messages/groups/group-record';

/** Groups by their last message, the latest first, each with the membership that it came in. */
export type GroupActivityOrder = readonly { readonly id: string; readonly epoch: string }[];

const MOST_GROUPS = 100_000;

/** An order that makes no sense counts as none: it only sorts. */
export function parseGroupActivityOrder(value: unknown): GroupActivityOrder {
  if (!Array.isArray(value) || value.length > MOST_GROUPS) return [];
  const order: { id: string; epoch: string }[] = [];
  const known = new Set<string>();
  for (const entry of value) {
    if (!isRecord(entry) || !groupId(entry.id) || !groupId(entry.epoch) || known.has(entry.id)) return [];
    known.add(entry.id);
    order.push({ id: entry.id, epoch: entry.epoch });
  }
  return order;
}

/** Puts the group first. The same list when it is, or when nothing new can come in it. */
export function promoteGroupActivity(order: GroupActivityOrder, group: Group, ownKey: string): GroupActivityOrder {
  const { id } = group;
  const epoch = memberEpoch(group, ownKey);
  const isFirst = order[0]?.id === id && order[0].epoch === epoch;
  if (!isGroupActive(group) || epoch === undefined || isFirst) return order;
  return [{ id, epoch }, ...order.filter(entry => entry.id !== id)];
}

/** Groups without a place in the order stay behind the others as they were. The same list when nothing moves. */
export function sortGroupsByActivity(
  groups: readonly Group[],
  order: GroupActivityOrder,
  ownKey: string,
): readonly Group[] {
  if (groups.length < 2 || !order.length) return groups;
  const places = new Map(order.map(({ id, epoch }, place) => [id, { epoch, place }]));
  const rank = (group: Group) => {
    const entry = places.get(group.id);
    return entry && entry.epoch === memberEpoch(group, ownKey) ? entry.place : order.length;
  };
  const ranked = groups.map(group => ({ group, rank: rank(group) })).sort((one, other) => one.rank - other.rank);
  return ranked.every(({ group }, place) => group === groups[place]) ? groups : ranked.map(({ group }) => group);
}
