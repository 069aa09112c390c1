import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { VIDEO_MAX_BYTES } from '@/core/formats/attachment';
import { partCount } from '@/core/formats/attachment-limits';
import { groupId, groupKey } from '@/model/messages/groups/group-record';
import { retainLegacySecureMessage } from '@/secure/protocol/journals/legacy-inbox-review';
import { applyArchiveControls, unfinishedControls } from '../activity/archive-controls';
import { GroupProtocolError, LegacyGroupHistoryBlockedError } from '../conversation/errors';
import type { GroupCore } from '../conversation/group-core';
import type { GroupInboxRow } from '../hub/hub-records';
import { nameOf } from './archive-ingest';
import { type OpenedRow, openArchiveRow } from './archive-rows';

export const KEPT_FOR_REVIEW =
  'Старые входящие данные сохранены отдельно в зашифрованном архиве для восстановления. Они не добавлены в новую защищённую переписку.';

/**
 * The group has become a secure one, and rows of its archive may not get into the chat: those that are news are kept as they came, for
 * somebody to examine. The server keeps them, too: nobody tells it that they were taken. Gives whether there were any.
 */
export async function retainLegacyArchive(chat: GroupCore, items: readonly GroupInboxRow[]): Promise<boolean> {
  let hasNews = false;
  for (const item of items) {
    if (!(await isNews(chat, item))) continue;
    const file = checkedFile(item, chat);
    const scope = { kind: 'group', groupId: chat.summary.id, epoch: chat.epoch } as const;
    const held = file && { parts: file.parts, complete: false, boxes: [] };
    await retainLegacySecureMessage(chat.publicKey, scope, 'archive', item, held);
    hasNews = true;
  }
  return hasNews;
}

/** Whether a row says something that isn't known here; nothing for one that can't be read. */
export async function isNews(chat: GroupCore, item: GroupInboxRow): Promise<boolean | undefined> {
  const { messages, applied, publicKey } = chat;
  if (messages.some(({ author, remote }) => author === item.sender && remote?.wireId === item.id)) return false;
  let opened: OpenedRow | undefined;
  try {
    opened = await openArchiveRow(chat, item, false);
  } catch (failure) {
    if (failure instanceof GroupProtocolError) return undefined;
    throw failure;
  }
  if (!opened || !('control' in opened)) return opened !== undefined;
  // Receipts and reactions aren't among the messages.
  const controls = [opened.control];
  if (applied?.archiveControls?.some(control => nameOf(control) === nameOf(opened.control))) return false;
  const isFinished = !unfinishedControls(controls, messages, publicKey).length;
  return !isFinished || applyArchiveControls(messages, controls, publicKey) !== messages;
}

/** Fails for a row that isn't one of this membership. */
export function assertOwnRow(item: GroupInboxRow, { summary, publicKey, epoch }: GroupCore): void {
  const { recipient, recipientEpoch, id, sender } = item;
  const isOwn = item.groupId === summary.id && recipient === publicKey && recipientEpoch === epoch;
  if (!isOwn || !groupId(id) || !groupKey(sender)) throw new LegacyGroupHistoryBlockedError();
}

/** How many parts the file of such a row has. */
function checkedFile(item: GroupInboxRow, chat: GroupCore): { parts: number } | undefined {
  assertOwnRow(item, chat);
  const { file } = item;
  if (file === undefined) return undefined;
  const { bytes, parts } = isRecord(file) ? file : {};
  if (!isIntegerWithin(bytes, 0, VIDEO_MAX_BYTES) || parts !== partCount(bytes)) {
    throw new LegacyGroupHistoryBlockedError();
  }
  return { parts };
}
