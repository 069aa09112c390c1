import { encodeUtf8 } from '@/core/crypto/codecs';
import { groupId, groupKey } from '@/model/messages/groups/group-record';
import { changedMessages } from '@/model/messages/local/chat-history';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import { confirmDelivery } from '../changes/receipts';
import type { GroupCore } from '../conversation/group-core';
import { groupNotificationId } from '../conversation/notification-id';
import type { IncomingFiles } from '../files/incoming-files';
import type { GroupInboxAck, GroupInboxRow } from '../hub/hub-records';
import type { GroupArchive } from './archive';
import { ingestArchive } from './archive-ingest';
import { isNews, KEPT_FOR_REVIEW, retainLegacyArchive } from './kept-for-review';

const MOST_REJECTED = 100;

/** What a row's message is to the user: new, or new and in the history already, whose page was faster than the row. */
type News = 'new' | 'in the history';

/** What waits for the chat in the server's inbox. */
export class GroupInbox {
  /** Digests of rows that made no sense, and are looked at once more. */
  private readonly doubtful = new Set<string>();

  constructor(
    private readonly chat: GroupCore,
    private readonly archive: GroupArchive,
    private readonly incomingFiles: IncomingFiles,
  ) {}

  /**
   * Takes rows into the history, and adds to `acks` what the server may hear of. With `knownKeys` each message that isn't among them
   * is new. Gives the first failure.
   */
  async receiveArchiveBatch(
    items: readonly GroupInboxRow[],
    knownKeys: ReadonlySet<string> | undefined,
    acks: GroupInboxAck[],
  ): Promise<unknown> {
    const { chat } = this;
    const { hub, messages: before } = chat;
    if (!hub.mayReceive) return undefined;
    const rejected = await ingestArchive(chat, items);
    if (!rejected) {
      if (await retainLegacyArchive(chat, items)) this.archive.say(KEPT_FOR_REVIEW);
      await acknowledgeKnown(chat, items, acks);
      hub.emit();
      return undefined;
    }
    this.incomingFiles.startPendingMedia();
    const taken = items.filter(item => !rejected.has(item));
    const messages = taken.flatMap(item => messageOf(chat, item) ?? []);
    await confirmDelivery(chat, messages);
    const [refusal] = rejected.values();
    chat.assertOpen();
    if (!hub.mayReceive) return refusal;
    const failure = await this.announce(taken, newsAfter(chat, before, knownKeys), acks);
    for (const item of rejected.keys()) {
      chat.assertOpen();
      if (!hub.mayReceive) break;
      // One that can't be refused now comes again.
      await this.doubt(item, acks).catch(() => {});
    }
    return refusal ?? failure;
  }

  get hasDoubts(): boolean {
    return this.doubtful.size > 0;
  }

  /** `receive` takes in once more what made no sense. What doesn't come again just the same was spoilt on its way. */
  async lookAgain(receive: () => Promise<void>): Promise<void> {
    const doubted = [...this.doubtful];
    await receive();
    for (const digest of doubted) this.doubtful.delete(digest);
  }

  /** Tells people of those rows that are news. Gives what has failed. */
  private async announce(
    items: readonly GroupInboxRow[],
    newsOf: (message: GroupMessage) => News | undefined,
    acks: GroupInboxAck[],
  ): Promise<unknown> {
    const { chat } = this;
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

  /** The reply may have been spoilt on its way: what was sent like that comes again just the same, and is refused then. */
  private async doubt(item: GroupInboxRow, acks: GroupInboxAck[]): Promise<void> {
    const { chat, doubtful } = this;
    const { sender, id } = item;
    const digest = await chat.hub.storage.digest(encodeUtf8(JSON.stringify(item)));
    if (!doubtful.delete(digest)) {
      doubtful.add(digest);
      return;
    }
    await chat.serial(() => noteRejected(chat, item));
    chat.assertOpen();
    acks.push({ groupId: chat.summary.id, sender, id, rejected: true });
  }
}

/** The group became secure after these were taken in, and before the server heard of it. */
async function acknowledgeKnown(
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

/** Writes down, once, that a row was refused: it is never asked for again. */
export async function noteRejected(chat: GroupCore, { sender, id }: GroupInboxRow): Promise<void> {
  if (!groupKey(sender) || !groupId(id)) return;
  const time = Date.now();
  await chat.change(record => {
    const others = (record.rejected ?? []).filter(entry => entry.sender !== sender || entry.id !== id);
    return { ...record, rejected: [...others, { sender, id, time }].slice(-MOST_REJECTED) };
  });
}

/** The message that came with a row. */
function messageOf(chat: GroupCore, { sender, id, kind }: GroupInboxRow): GroupMessage | undefined {
  if (kind === 'receipt' || kind === 'reaction') return undefined;
  // A batch has the newest messages, or nearly so.
  return chat.messages.findLast(({ author, remote }) => remote?.wireId === id && author === sender);
}

/** `before` is the list without the batch. With `knownKeys` what wasn't there at the start is new. */
function newsAfter(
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
