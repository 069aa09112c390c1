import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { findGroupMessage, mergeGroupMessages } from '@/model/messages/groups/group-merge';
import { sameRecord } from '@/model/messages/history-lists';
import type { GroupMessage } from '@/model/messages/message-records';
import type { LegacyWriteContext } from '@/net/api/fence/legacy-write-context';
import { passesFence, prepareLegacyGroupArchive } from '@/net/api/fence/legacy-write-fence';
import { applyArchiveControls, unfinishedControls } from '../activity/archive-controls';
import { GroupProtocolError } from '../conversation/errors';
import type { GroupCore } from '../conversation/group-core';
import { defaultCursor, type GroupArchiveControl, type GroupHistoryRecord } from '../conversation/history-record';
import { eraseLeftovers } from '../deletion/leftovers';
import type { GroupInboxRow } from '../hub/hub-records';
import { mediaPrefix, writeBlob } from '../sending/blob-space';
import { removeWaitingWire } from '../sending/waiting-wires';
import { legacyGroupContext } from '../sending/wire';
import { openArchiveRow } from './archive-rows';
import { cursorAfter, type PageMode } from './history-page';

/** A reply of the server, and where its rows lie beside those that are known. */
type Page = { readonly reply: UnknownRecord; readonly mode: PageMode };

/**
 * Takes rows of the archive into the history: those of a page, or what waits in the inbox. Gives the rows that make no sense, with
 * what is wrong. Nothing means that none was taken: the group is secure by now.
 */
export async function ingestArchive(
  chat: GroupCore,
  items: readonly GroupInboxRow[],
  page?: Page,
): Promise<ReadonlyMap<GroupInboxRow, unknown> | undefined> {
  chat.assertOpen();
  const isLive = !page;
  const fence = await prepareFence(chat);
  const rejected = await chat.serial(async () => {
    if (!(await fence(legacyGroupContext(chat)))) return undefined;
    const opened = await openRows(chat, items, isLive);
    await chat.change(record => withRows(record, chat, opened, page), undefined, isLive);
    for (const message of opened.sent) await removeWaitingWire(chat, message, message.remote!.wireId);
    for (const message of opened.recorded) {
      const isHidden = findGroupMessage(chat.messages, message)?.deleted;
      if (isHidden) await chat.hub.storage.blobRemovePrefix(mediaPrefix(chat, message));
    }
    await eraseLeftovers(chat);
    return opened.rejected;
  });
  // The history that the server has of an ordinary group stays there, unread.
  if (!rejected && page && page.mode !== 'after') await chat.serial(() => chat.change(withoutOlder));
  return rejected;
}

/** Applies what the server hides since a deletion or clearing. */
export async function refreshVisibility(chat: GroupCore, reply: unknown): Promise<void> {
  if (!isRecord(reply) || reply.epoch !== chat.epoch) {
    throw new Error('Участник или версия общего чата изменились.');
  }
  await ingestArchive(chat, [], { reply, mode: 'after' });
}

type OpenedRows = {
  messages: GroupMessage[];
  controls: GroupArchiveControl[];
  /** Own ones that waited here to be sent, and are at the server. */
  sent: GroupMessage[];
  /** Those whose recording came along, and was stored. */
  recorded: GroupMessage[];
  /** Those that make no sense, with what is wrong. */
  rejected: Map<GroupInboxRow, unknown>;
};

/** Asked again inside the chat's line, where no server can be: whether the group still is an ordinary one. */
async function prepareFence(chat: GroupCore) {
  type Context = Extract<LegacyWriteContext, { kind: 'group' }>;
  const { publicKey, hub } = chat;
  const check = prepareLegacyGroupArchive(publicKey, legacyGroupContext(chat), hub.api.origin);
  const isOrdinary = await passesFence(check);
  return async (context: Context) => isOrdinary && passesFence((await check)(context));
}

async function openRows(chat: GroupCore, items: readonly GroupInboxRow[], isLive: boolean): Promise<OpenedRows> {
  const rows: OpenedRows = { messages: [], controls: [], sent: [], recorded: [], rejected: new Map() };
  for (const item of items) {
    const isOver = (item.expiresAt as number) <= sharedTime();
    if (isOver || chat.applied?.deletions?.some(({ sender, id }) => sender === item.sender && id === item.id)) continue;
    try {
      const opened = await openArchiveRow(chat, item, isLive);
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
      rows.rejected.set(item, failure);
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
  { publicKey }: GroupCore,
  { messages, controls }: OpenedRows,
  page: Page | undefined,
): GroupHistoryRecord {
  const history = page ? cursorAfter(record.history ?? defaultCursor(), page.reply, page.mode) : record.history;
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

/** Names a receipt or reaction: the server, or the secure protocol, may bring it again. */
export function nameOf({ secure, from, id, seq }: GroupArchiveControl): string {
  return secure ? `secure:${from}:${id}` : `legacy:${seq}`;
}
