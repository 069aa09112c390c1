import { sameStart } from '@/basics/grown-list';
import type { ImageAlbumGrouping } from '@/core/formats/image-album';
import { type AnyMessage, keyInChat } from '@/model/messages/message-records';
import { imageAlbumListProjection } from './album-folding';

export type MessageRow<Message> = {
  kind: 'message';
  key: string;
  time: number;
  message: Message;
  /** The first row of its day. */
  isFirstOfDay: boolean;
  /** The photos that stand in this row together. */
  album: readonly Message[] | undefined;
  isSelected: boolean;
  /** The search has led here. */
  isFound: boolean;
  /** Of an own message that still has to leave. */
  isSending: boolean;
  error: string | undefined;
};

/** What stands among the messages without being one: a call, or somebody who left. */
export type EventRow<Event> = { kind: 'event'; key: string; time: number; event: Event; isFirstOfDay: boolean };
export type ChatRow<Message, Event> = MessageRow<Message> | EventRow<Event>;

/** As many characters are about a third of a line. */
const TEXT_STEP = 12;

/** Rows of one kind are about as high. A row may come to be of another kind. */
export function kindOfRow(row: ChatRow<AnyMessage, unknown>): string {
  if (row.kind === 'event') return `event ${row.isFirstOfDay}`;
  const { isFirstOfDay, album, message } = row;
  const { attachment, voice, text, replyTo } = message;
  const hasReactions = 'reactions' in message && !!message.reactions;
  const body = album
    ? `album ${album.length}`
    : (attachment?.kind ?? (voice ? 'voice' : Math.ceil(text.length / TEXT_STEP)));
  return `${body} ${isFirstOfDay} ${!!replyTo} ${hasReactions}`;
}

export type ChatRowParts<Message, Event> = {
  /** In their order. */
  messages: readonly Message[];
  /** In theirs, oldest first. */
  events: readonly Event[];
  /** By the keys of the messages. */
  selected: ReadonlySet<string>;
  isSelecting: boolean;
  found: string | undefined;
  /** What the chat says of own messages that are on their way. */
  sendingOf: (id: string) => Pick<MessageRow<Message>, 'isSending' | 'error'>;
};

const atRest = { isSending: false, error: undefined };

/** Makes the rows of one chat, oldest first. A row stays the same object until something of it changes. */
export function createChatRows<Message extends AnyMessage, Event extends { time: number }>(
  keyOfEvent: (event: Event) => string,
) {
  // By the message or event itself: to write all keys of a long chat again would take longer than all else here.
  const knownMessages = new WeakMap<Message, MessageRow<Message>>();
  const knownEvents = new WeakMap<Event, EventRow<Event>>();
  let last: BuiltRows<Message, Event> | undefined;
  return (parts: ChatRowParts<Message, Event>): ChatRow<Message, Event>[] => {
    const { messages, events, selected, isSelecting, found, sendingOf } = parts;
    const start = last ? firstToBuild(last, parts) : 0;
    const albums = start ? last!.albums : imageAlbumListProjection(messages, keyInChat, senderOf, isSelecting);
    const rows = start ? rowsUpTo(knownMessages.get(messages[start - 1]!)!, last!.rows) : [];
    const foundRow = found && (albums.headFor.get(found) ?? found);
    const day = dayFinder();
    if (start) day(rows.at(-1)!.time);
    const lastEvent = rows.findLast(row => row.kind === 'event')?.event;
    let told = lastEvent ? events.indexOf(lastEvent) + 1 : 0;
    const keepEventsBefore = (time: number) => {
      for (let event = events[told]; event && event.time < time; event = events[++told]) {
        const isFirstOfDay = day(event.time);
        let row = knownEvents.get(event);
        if (row?.isFirstOfDay !== isFirstOfDay) {
          row = { kind: 'event', key: keyOfEvent(event), time: event.time, event, isFirstOfDay };
          knownEvents.set(event, row);
        }
        rows.push(row);
      }
    };
    for (const message of start ? messages.slice(start) : messages) {
      const old = knownMessages.get(message);
      const key = old?.key ?? keyInChat(message);
      if (albums.hidden.has(key)) continue;
      keepEventsBefore(message.time);
      const isFirstOfDay = day(message.time);
      const album = albums.byHead.get(key);
      const isSelected = selected.has(key);
      const isFound = key === foundRow;
      const { isSending, error } =
        message.from === 'me' && message.status === 'pending' ? sendingOf(message.id) : atRest;
      // Nearly all rows of a long chat stay as they are: none of them is made only to be compared.
      if (
        old?.isFirstOfDay === isFirstOfDay &&
        old.isSelected === isSelected &&
        old.isFound === isFound &&
        old.isSending === isSending &&
        old.error === error &&
        (old.album === album || isSameAlbum(old.album, album))
      ) {
        rows.push(old);
        continue;
      }
      const { time } = message;
      const row = {
        kind: 'message',
        key,
        time,
        message,
        isFirstOfDay,
        album,
        isSelected,
        isFound,
        isSending,
        error,
      } as const;
      knownMessages.set(message, row);
      rows.push(row);
    }
    keepEventsBefore(Number.POSITIVE_INFINITY);
    last = { parts, albums, rows };
    return rows;
  };
}

type BuiltRows<Message, Event> = {
  parts: ChatRowParts<Message, Event>;
  albums: ImageAlbumGrouping<Message>;
  rows: readonly ChatRow<Message, Event>[];
};

/** The rows of all messages before this one are those of last time. Mostly only the newest messages are others. */
function firstToBuild<Message extends AnyMessage, Event>(
  { parts: before }: BuiltRows<Message, Event>,
  parts: ChatRowParts<Message, Event>,
): number {
  const { messages, events, selected, isSelecting, found, sendingOf } = parts;
  const hasSameEvents = sameStart(before.events, events) === Math.max(before.events.length, events.length);
  const isSameView = before.selected === selected && before.isSelecting === isSelecting && before.found === found;
  if (!hasSameEvents || !isSameView) return 0;
  let start = sameStart(before.messages, messages);
  // One photo more or less can change its whole album.
  if ([before.messages, messages].some(list => list.slice(start).some(isInAlbum))) return 0;
  if (before.sendingOf !== sendingOf) {
    const leaving = messages.findIndex(({ from, status }) => from === 'me' && status === 'pending');
    if (leaving >= 0) start = Math.min(start, leaving);
  }
  while (start && isInAlbum(messages[start - 1]!)) start--;
  return start;
}

const isInAlbum = ({ attachment }: AnyMessage) => attachment?.album !== undefined;

const rowsUpTo = <Row>(last: Row, rows: readonly Row[]) => rows.slice(0, rows.lastIndexOf(last) + 1);

/** The row in which a message stands, by its key: that of a folded photo is its album's. */
export function rowKeyOf(rows: readonly ChatRow<AnyMessage, unknown>[], message: string): string {
  const holdsIt = (row: ChatRow<AnyMessage, unknown>) =>
    row.kind === 'message' && row.album?.some(each => keyInChat(each) === message);
  return rows.find(holdsIt)?.key ?? message;
}

const senderOf = (message: AnyMessage) => ('author' in message ? message.author : message.from);

/** Tells of each time whether its day is another than that of the time before. */
function dayFinder() {
  let start = 0;
  let end = 0;
  return (time: number) => {
    if (time >= start && time < end) return false;
    start = new Date(time).setHours(0, 0, 0, 0);
    end = new Date(time).setHours(24, 0, 0, 0);
    return true;
  };
}

function isSameAlbum<Message>(old: readonly Message[] = [], album: readonly Message[] = []): boolean {
  return old.length === album.length && album.every((message, place) => message === old[place]);
}
