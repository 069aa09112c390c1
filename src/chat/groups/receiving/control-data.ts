import type { UnknownRecord } from '@/basics/record-checks';
import { groupId, groupKey } from '@/model/messages/groups/group-record';
import { isReaction, type ReactionValue } from '@/model/messages/reactions';

/** So many messages a receipt or deletion may name. */
export const MOST_IN_CONTROL = 100;

type Named = { targetAuthor: string; ids: string[] };

export function namesMessages(data: UnknownRecord): data is UnknownRecord & Named {
  const { targetAuthor, ids } = data;
  return groupKey(targetAuthor) && Array.isArray(ids) && ids.length <= MOST_IN_CONTROL && ids.every(groupId);
}

export function isReceiptData(data: UnknownRecord): data is UnknownRecord & Named & { stage: 'delivered' | 'read' } {
  return namesMessages(data) && (data.stage === 'delivered' || data.stage === 'read');
}

export function isReactionData(
  data: UnknownRecord,
): data is UnknownRecord & { targetAuthor: string; targetId: string; emoji: ReactionValue } {
  return groupKey(data.targetAuthor) && groupId(data.targetId) && isReaction(data.emoji);
}
