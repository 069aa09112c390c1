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
  /** By the message or event itself: to write all keys of a long chat again takes longer than all else here. */
  let known = new Map<Message | Event, ChatRow<Message, Event>>();
  return (parts: ChatRowParts<Message, Event>): ChatRow<Message, Event>[] => {
    const { messages, events, selected, isSelecting, found, sendingOf } = parts;
    const albums = imageAlbumListProjection(messages, keyInChat, senderOf, isSelecting);
    const next: typeof known = new Map();
    const rows: ChatRow<Message, Event>[] = [];
    const day = dayFinder();
    const foundRow = found && (albums.headFor.get(found) ?? found);
    const keep = (of: Message | Event, row: ChatRow<Message, Event>) => {
      const old = known.get(of);
      const same = old && isSameRow(old, row) ? old : row;
      next.set(of, same);
      rows.push(same);
    };
    let told = 0;
    const keepEventsBefore = (time: number) => {
      for (let event = events[told]; event && event.time < time; event = events[++told]) {
        keep(event, { kind: 'event', key: keyOfEvent(event), time: event.time, event, isFirstOfDay: day(event.time) });
      }
    };
    for (const message of messages) {
      const key = known.get(message)?.key ?? keyInChat(message);
      if (albums.hidden.has(key)) continue;
      keepEventsBefore(message.time);
      keep(message, {
        kind: 'message',
        key,
        time: message.time,
        message,
        isFirstOfDay: day(message.time),
        album: albums.byHead.get(key),
        isSelected: selected.has(key),
        isFound: key === foundRow,
        ...(message.from === 'me' && message.status === 'pending' ? sendingOf(message.id) : atRest),
      });
    }
    keepEventsBefore(Number.POSITIVE_INFINITY);
    known = next;
    return rows;
  };
}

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

/** Spelled out: a long chat asks this for every row whenever anything in it changes. */
function isSameRow<Message, Event>(old: ChatRow<Message, Event>, row: ChatRow<Message, Event>): boolean {
  if (old.isFirstOfDay !== row.isFirstOfDay) return false;
  if (old.kind === 'event' || row.kind === 'event')
    return old.kind === 'event' && row.kind === 'event' && old.event === row.event;
  return (
    old.message === row.message &&
    old.isSelected === row.isSelected &&
    old.isFound === row.isFound &&
    old.isSending === row.isSending &&
    old.error === row.error &&
    (old.album === row.album || isSameAlbum(old.album, row.album))
  );
}

function isSameAlbum<Message>(old: readonly Message[] = [], album: readonly Message[] = []): boolean {
  return old.length === album.length && album.every((message, place) => message === old[place]);
}
