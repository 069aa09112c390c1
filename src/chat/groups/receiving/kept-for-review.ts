import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { VIDEO_MAX_BYTES } from '@/core/formats/attachment';
import { partCount } from '@/core/formats/attachment-limits';
import { groupId, groupKey } from '@/model/messages/groups/group-record';
import { LegacyGroupHistoryBlockedError } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupInboxRow } from '../hub/hub-records';

export const KEPT_FOR_REVIEW =
  'Старые входящие данные сохранены отдельно в зашифрованном архиве для восстановления. Они не добавлены в новую защищённую переписку.';

/** Fails for a row that isn't one of this membership. */
export function assertOwnRow(item: GroupInboxRow, { summary, publicKey, epoch }: GroupConversation): void {
  const { recipient, recipientEpoch, id, sender } = item;
  const isOwn = item.groupId === summary.id && recipient === publicKey && recipientEpoch === epoch;
  if (!isOwn || !groupId(id) || !groupKey(sender)) throw new LegacyGroupHistoryBlockedError();
}

/** How many parts the file of such a row has. */
export function checkedFile(item: GroupInboxRow, chat: GroupConversation): { parts: number } | undefined {
  assertOwnRow(item, chat);
  const { file } = item;
  if (file === undefined) return undefined;
  const { bytes, parts } = isRecord(file) ? file : {};
  if (!isIntegerWithin(bytes, 0, VIDEO_MAX_BYTES) || parts !== partCount(bytes)) {
    throw new LegacyGroupHistoryBlockedError();
  }
  return { parts };
}
