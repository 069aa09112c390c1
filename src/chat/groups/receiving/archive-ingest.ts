import type { UnknownRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { findGroupMessage, mergeGroupMessages } from '@/model/messages/groups/group-merge';
import { sameRecord } from '@/model/messages/history-lists';
import type { GroupMessage } from '@/model/messages/message-records';
import type { LegacyWriteContext } from '@/net/api/fence/legacy-write-context';
import { passesFence, prepareLegacyGroupArchive } from '@/net/api/fence/legacy-write-fence';
import { retainLegacySecureMessage } from '@/secure/protocol/journals/legacy-inbox-review';
import { applyArchiveControls, unfinishedControls } from '../activity/archive-controls';
import { errorText, GroupProtocolError } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import { defaultCursor, type GroupArchiveControl, type GroupHistoryRecord } from '../conversation/history-record';
import { eraseLeftovers } from '../deletion/leftovers';
import type { GroupInboxRow } from '../hub/hub-records';
import { mediaPrefix, writeBlob } from '../sending/blob-space';
import { removeWaitingWire } from '../sending/waiting-wires';
import { legacyGroupContext } from '../sending/wire';
import { type OpenedRow, openArchiveRow } from './archive-rows';
import { cursorAfter, type PageMode } from './history-cursor';
import { checkedFile, KEPT_FOR_REVIEW } from './kept-for-review';

export const archiveIngestOperations = {
  /** Takes rows of the archive into the history. "retained-incomplete": the group is secure by now, and they were set aside. */
  async ingestArchive(
    this: GroupConversation,
    items: readonly GroupInboxRow[],
    page?: UnknownRecord,
    mode: PageMode = 'after',
    live = false,
    rejections?: Map<GroupInboxRow, unknown>,
  ): Promise<'retained-incomplete' | undefined> {
    this.assertOpen();
    const fence = await prepareFence(this);
    const isTaken = await this.serial(async () => {
      if (!(await fence(legacyGroupContext(this)))) return false;
      const opened = await openRows(this, items, page !== undefined, live, rejections);
      await this.change(record => withRows(record, this, opened, page, mode), undefined, live);
      for (const message of opened.sent) await removeWaitingWire(this, message, message.remote!.wireId);
      for (const message of opened.recorded) {
        const isHidden = findGroupMessage(this.messages, message)?.deleted;
        if (isHidden) await this.hub.storage.blobRemovePrefix(mediaPrefix(this, message));
      }
      await eraseLeftovers(this);
      return true;
    });
    if (isTaken) return undefined;
    if (!page) return setAside(this, items);
    // The history that the server has of an ordinary group stays there, unread.
    if (mode !== 'after') await this.serial(() => this.change(withoutOlder));
    return 'retained-incomplete';
  },
};

/** Keeps a row as it came: the group has become a secure one, and it may not get into the chat. */
async function retainLegacyArchive(chat: GroupConversation, item: GroupInboxRow): Promise<void> {
  const file = checkedFile(item, chat);
  const scope = { kind: 'group', groupId: chat.summary.id, epoch: chat.epoch } as const;
  const held = file && { parts: file.parts, complete: false, boxes: [] };
  await retainLegacySecureMessage(chat.publicKey, scope, 'archive', item, held);
}

type OpenedRows = {
  messages: GroupMessage[];
  controls: GroupArchiveControl[];
  /** Own ones that waited here to be sent, and are at the server. */
  sent: GroupMessage[];
  /** Those whose recording came along, and was stored. */
  recorded: GroupMessage[];
};

/** Asked again inside the chat's line, where no server can be: whether the group still is an ordinary one. */
async function prepareFence(chat: GroupCore) {
  type Context = Extract<LegacyWriteContext, { kind: 'group' }>;
  const { publicKey, hub } = chat;
  const check = prepareLegacyGroupArchive(publicKey, legacyGroupContext(chat), hub.api.origin);
  const isOrdinary = await passesFence(check);
  return async (context: Context) => isOrdinary && passesFence((await check)(context));
}

/** What has come through the inbox is kept for somebody to examine. The server keeps it, too: nobody tells it that it was taken. */
async function setAside(chat: GroupConversation, items: readonly GroupInboxRow[]): Promise<'retained-incomplete'> {
  for (const item of items) {
    if (!(await isNews(chat, item))) continue;
    await retainLegacyArchive(chat, item);
    chat.historyError = KEPT_FOR_REVIEW;
  }
  return 'retained-incomplete';
}

/** Whether a row says something that isn't known here; nothing for one that can't be read. */
export async function isNews(chat: GroupConversation, item: GroupInboxRow): Promise<boolean | undefined> {
  const { messages, archiveControls, publicKey } = chat;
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
  if (archiveControls.some(control => nameOf(control) === nameOf(opened.control))) return false;
  const isFinished = !unfinishedControls(controls, messages, publicKey).length;
  return !isFinished || applyArchiveControls(messages, controls, publicKey) !== messages;
}

async function openRows(
  chat: GroupConversation,
  items: readonly GroupInboxRow[],
  isPage: boolean,
  live: boolean,
  rejections: Map<GroupInboxRow, unknown> | undefined,
): Promise<OpenedRows> {
  const rows: OpenedRows = { messages: [], controls: [], sent: [], recorded: [] };
  for (const item of items) {
    const isOver = (item.expiresAt as number) <= sharedTime();
    if (isOver || chat.deletions.some(({ sender, id }) => sender === item.sender && id === item.id)) continue;
    try {
      const opened = await openArchiveRow(chat, item, live);
      if (!opened) continue;
      if ('control' in opened) {
        rows.controls.push(opened.control);
        continue;
      }
      const { message, known, recording } = opened;
      if (recording) {
        rows.recorded.push(message);
        await writeBlob(chat, `${mediaPrefix(chat, message)}voice`, recording);
      }
      rows.messages.push(message);
      // The copy of a deleted one names what the server is still to delete.
      if (known?.from === 'me' && !known.deleted) rows.sent.push(message);
    } catch (failure) {
      if (!(failure instanceof GroupProtocolError)) throw failure;
      if (rejections) rejections.set(item, failure);
      else if (!isPage) throw failure;
      else if (item.kind !== 'receipt' && item.kind !== 'reaction') chat.historyError = errorText(failure);
    }
  }
  return rows;
}

function withoutOlder(record: GroupHistoryRecord): GroupHistoryRecord {
  return record.history?.hasOlder ? { ...record, history: { ...record.history, hasOlder: false } } : record;
}

/** What the history is with these rows in it. Messages that the server hides become tombstones when it is stored. */
function withRows(
  record: GroupHistoryRecord,
  { publicKey }: GroupConversation,
  { messages, controls }: OpenedRows,
  page: UnknownRecord | undefined,
  mode: PageMode,
): GroupHistoryRecord {
  const history = page ? cursorAfter(record.history ?? defaultCursor(), page, mode) : record.history;
  const stored = record.archiveControls ?? [];
  const known = new Map(stored.map(control => [nameOf(control), control]));
  for (const control of controls) known.set(nameOf(control), control);
  const isLeft = ({ secure, expiresAt, seq }: GroupArchiveControl) =>
    secure || (expiresAt > sharedTime() && seq > (history?.cutoff ?? 0));
  const left = [...known.values()].filter(isLeft).sort((one, other) => one.seq - other.seq);
  const merged = applyArchiveControls(mergeGroupMessages(record.messages, messages), left, publicKey);
  const archiveControls = unfinishedControls(left, merged, publicKey);
  return {
    ...record,
    messages: merged,
    ...(history && { history }),
    archiveControls: sameRecord(stored, archiveControls) ? stored : archiveControls,
  };
}

function nameOf({ secure, from, id, seq }: GroupArchiveControl): string {
  return secure ? `secure:${from}:${id}` : `legacy:${seq}`;
}
