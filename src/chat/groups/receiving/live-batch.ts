import { groupId, groupKey } from '@/model/messages/groups/group-record';
import { changedMessages } from '@/model/messages/local/chat-history';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import { groupNotificationId } from '../conversation/notification-id';
import type { GroupInboxAck, GroupInboxRow } from '../hub/hub-records';
import { isNews } from './kept-for-review';

const MOST_REJECTED = 100;

/** Rows are in the history now: tells people of those that are news, and adds to `acks` what the server may hear of. Gives what has failed. */
export async function announceRows(
  chat: GroupCore,
  items: readonly GroupInboxRow[],
  newsOf: (message: GroupMessage) => News | undefined,
  acks: GroupInboxAck[],
): Promise<unknown> {
  const { hub, summary } = chat;
  const names = items.map(({ groupId, sender, id }) => groupNotificationId(groupId, { author: sender, id }));
  let failure: unknown;
  await hub.storage.processed(hub.identity, ...names).catch((other: unknown) => {
    failure = other;
  });
  chat.assertOpen();
  if (!hub.mayReceive) return failure;
  const announced = new Set<string>();
  for (const item of items) {
    const message = messageOf(chat, item);
    // What wasn't noted comes again. It is announced now: by then it is no news.
    if (failure === undefined) acks.push(ackOf(item, message));
    const news = message && !message.deleted && newsOf(message);
    if (!news) continue;
    if (news === 'in the history') hub.promoteGroup(summary.id, chat.epoch).catch(() => {});
    const key = groupMessageKey(message);
    if (announced.has(key) || message.from === 'me' || message.readAt || message.localSeenAt) continue;
    if (chat.applied?.muted || chat.isSilentActivity(message)) continue;
    announced.add(key);
    hub.hooks.received?.(summary, message);
  }
  return failure;
}

/** The group became secure after these were taken in, and before the server heard of it. */
export async function acknowledgeKnown(
  chat: GroupCore,
  items: readonly GroupInboxRow[],
  acks: GroupInboxAck[],
): Promise<void> {
  for (const item of items) {
    if ((await isNews(chat, item)) === false) acks.push(ackOf(item, messageOf(chat, item)));
  }
}

function ackOf({ groupId, sender, id }: GroupInboxRow, message: GroupMessage | undefined): GroupInboxAck {
  return { groupId, sender, id, ...(message?.mediaDownload && { headerOnly: true }) };
}

/** Notes a row that makes no sense: it is never asked for again. */
export async function rejectRow(chat: GroupCore, item: GroupInboxRow, acks: GroupInboxAck[]): Promise<void> {
  const { sender, id } = item;
  await chat.serial(() => noteRejected(chat, item));
  chat.assertOpen();
  acks.push({ groupId: chat.summary.id, sender, id, rejected: true });
}

/** Writes down, once, that this was refused. */
export async function noteRejected(chat: GroupCore, { sender, id }: GroupInboxRow): Promise<void> {
  if (!groupKey(sender) || !groupId(id)) return;
  const time = Date.now();
  await chat.change(record => {
    const others = (record.rejected ?? []).filter(entry => entry.sender !== sender || entry.id !== id);
    return { ...record, rejected: [...others, { sender, id, time }].slice(-MOST_REJECTED) };
  });
}

/** The message that came with a row. */
export function messageOf(chat: GroupCore, { sender, id, kind }: GroupInboxRow): GroupMessage | undefined {
  if (kind === 'receipt' || kind === 'reaction') return undefined;
  // A batch has the newest messages, or nearly so.
  return chat.messages.findLast(({ author, remote }) => remote?.wireId === id && author === sender);
}

/** What a row's message is to the user: new, or new and in the history already, whose page was faster than the row. */
type News = 'new' | 'in the history';

/** `before` is the list without the batch. With `knownKeys` what wasn't there at the start is new. */
export function newsAfter(
  chat: GroupCore,
  before: readonly GroupMessage[],
  knownKeys: ReadonlySet<string> | undefined,
): (message: GroupMessage) => News | undefined {
  if (knownKeys) return message => (knownKeys.has(groupMessageKey(message)) ? undefined : 'in the history');
  if (!chat.hub.historyBootstrapped) return () => undefined;
  const replaced = new Map(changedMessages(chat.messages, before).map(message => [groupMessageKey(message), message]));
  const changed = new Set(changedMessages(before, chat.messages).map(groupMessageKey));
  return message => {
    const key = groupMessageKey(message);
    const known = replaced.get(key);
    if (!changed.has(key)) return undefined;
    if (!known) return 'new';
    // Whoever has taken a row in tells its author, or is still fetching the file.
    return known.deliveryReceiptSent || known.mediaDownload ? undefined : 'in the history';
  };
}
