import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { GroupWire } from '@/model/messages/groups/group-wire';
import type { GroupCore } from '../conversation/group-core';

/** What seals a part: the sealed text is the same for all members, who have the key from the message. */
export function archivePartOf(
  { summary }: GroupCore,
  { id: wireId }: Pick<GroupWire, 'id'>,
  index: number,
  base64: string,
) {
  return { v: 2, groupId: summary.id, wireId, index, base64 };
}

/** Whether an opened part was sealed for this file. */
export function isArchivePartOf(
  { summary }: GroupCore,
  wireId: string | undefined,
  content: unknown,
): content is UnknownRecord {
  return isRecord(content) && content.v === 2 && content.groupId === summary.id && content.wireId === wireId;
}
