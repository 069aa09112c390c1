import type { CallLogEntry } from '@/calls/state/call-log-entry';
import { type ChatMessage, historyKey } from '@/model/messages/message-records';
import { imageAlbumListProjection } from '../timeline/album-folding';

export type MessageRow = {
  kind: 'message';
  key: string;
  time: number;
  message: ChatMessage;
  /** The first row of its day. */
  isFirstOfDay: boolean;
  /** The photos that stand in this row together. */
  album: readonly ChatMessage[] | undefined;
  isSelected: boolean;
  /** The search has led here. */
  isFound: boolean;
  /** Of an own message that still has to leave. */
  isSending: boolean;
  error: string | undefined;
};
export type CallRow = { kind: 'call'; key: string; time: number; log: CallLogEntry; isFirstOfDay: boolean };
export type TimelineRow = MessageRow | CallRow;

export type TimelineParts = {
  /** In their order. */
  messages: readonly ChatMessage[];
  calls: readonly CallLogEntry[];
  /** By `historyKey`. */
  selected: ReadonlySet<string>;
  isSelecting: boolean;
  found: string | undefined;
  /** What the chat says of own messages that are on their way. */
  sendingOf: (id: string) => Pick<MessageRow, 'isSending' | 'error'>;
};

const atRest = { isSending: false, error: undefined };

/** Makes the rows of one chat, oldest first. A row stays the same object until something of it changes. */
export function createTimelineRows() {
  let known = new Map<string, TimelineRow>();
  return ({ messages, calls, selected, isSelecting, found, sendingOf }: TimelineParts): TimelineRow[] => {
    const albums = imageAlbumListProjection(messages, historyKey, ({ from }) => from, isSelecting);
    const next = new Map<string, TimelineRow>();
    const rows: TimelineRow[] = [];
    const day = dayFinder();
    const foundRow = found && (albums.headFor.get(found) ?? found);
    const keep = (row: TimelineRow) => {
      const old = known.get(row.key);
      const same = old && isSameRow(old, row) ? old : row;
      next.set(row.key, same);
      rows.push(same);
    };
    // Newest last, as the messages are.
    const waiting = [...calls].reverse();
    const keepCallsBefore = (time: number) => {
      while (waiting.length && waiting[0]!.time < time) {
        const log = waiting.shift()!;
        keep({ kind: 'call', key: `call:${log.id}`, time: log.time, log, isFirstOfDay: day(log.time) });
      }
    };
    for (const message of messages) {
      const key = historyKey(message);
      if (albums.hidden.has(key)) continue;
      keepCallsBefore(message.time);
      keep({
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
    keepCallsBefore(Number.POSITIVE_INFINITY);
    known = next;
    return rows;
  };
}

/** The row in which a message stands, by its `historyKey`: that of a folded photo is its album's. */
export function rowKeyOf(rows: readonly TimelineRow[], message: string): string {
  const holdsIt = (row: TimelineRow) => row.kind === 'message' && row.album?.some(each => historyKey(each) === message);
  return rows.find(holdsIt)?.key ?? message;
}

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
function isSameRow(old: TimelineRow, row: TimelineRow): boolean {
  if (old.isFirstOfDay !== row.isFirstOfDay) return false;
  if (old.kind === 'call' || row.kind === 'call')
    return old.kind === 'call' && row.kind === 'call' && old.log === row.log;
  return (
    old.message === row.message &&
    old.isSelected === row.isSelected &&
    old.isFound === row.isFound &&
    old.isSending === row.isSending &&
    old.error === row.error &&
    (old.album === row.album || isSameAlbum(old.album, row.album))
  );
}

function isSameAlbum(old: readonly ChatMessage[] = [], album: readonly ChatMessage[] = []): boolean {
  return old.length === album.length && album.every((message, place) => message === old[place]);
}
