import { isHex, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { MESSAGE_STATUSES, type MessageStatus } from './message-status';
import { parsePhotoPointComparisonCaption, parsePhotoPointPhotoCaption } from './photo-point';

/** The place of one photo among those that were sent together. */
export type AttachmentAlbum = {
  /** The same for all photos of the album: 32 hex. */
  id: string;
  index: number;
  count: number;
};

/** What a message must tell for the albums of a timeline to be found. */
export type AlbumMessage = {
  time: number;
  attachment?: { kind: string; album?: AttachmentAlbum; caption?: string };
  replyTo?: unknown;
  deleted?: unknown;
  secureFailure?: unknown;
  forwarded?: unknown;
  location?: unknown;
  sharedContact?: unknown;
};

export type ImageAlbumGrouping<Message> = {
  /** The messages of each album by album index, under the key of the message that heads it. */
  byHead: Map<string, Message[]>;
  /** The head of every message in an album, the head's own included. */
  headFor: Map<string, string>;
  /** Every message in an album but its head. */
  hidden: Set<string>;
};

const INVALID = 'Неверный альбом фотографий.';
export const MOST_IMAGES = 10;
const LONGEST_ALBUM_MS = 10 * 60_000;
/** What hasn't come by then is no longer waited for. */
const COMING_MS = 60_000;

const ROWS: readonly (readonly number[])[] = [
  [1],
  [2],
  [3],
  [2, 2],
  [2, 3],
  [3, 3],
  [2, 2, 3],
  [2, 3, 3],
  [3, 3, 3],
  [2, 2, 3, 3],
];

export function parseImageAlbum(value: unknown): AttachmentAlbum {
  if (
    !isRecord(value) ||
    !isHex(value.id, 32) ||
    !isIntegerWithin(value.count, 2, MOST_IMAGES) ||
    !isIntegerWithin(value.index, 0, value.count - 1)
  ) {
    throw new Error(INVALID);
  }
  return { id: value.id, index: value.index, count: value.count };
}

/** How many images stand in each row of the grid, from top to bottom. */
export function imageAlbumRows(images: number): readonly number[] {
  const rows = ROWS[images - 1];
  if (!rows) throw new Error(INVALID);
  return rows;
}

/** How many places the grid of an album has. Photos that may still be on their way keep theirs free: no other one moves then. */
export function imageAlbumPlaces(photos: readonly AlbumMessage[]): number {
  return comingLeft(photos) > 0 ? Math.max(photos.length, photos[0]?.attachment?.album?.count ?? 0) : photos.length;
}

/** How long an album still waits for photos that may be on their way. */
export function comingLeft(photos: readonly AlbumMessage[]): number {
  return COMING_MS - Math.abs(sharedTime() - Math.max(...photos.map(({ time }) => time)));
}

/** Finds the albums in a timeline. `keyOf` must give each message a key of its own. */
export function imageAlbumGroups<Message extends AlbumMessage>(
  messages: readonly Message[],
  keyOf: (message: Message) => string,
  senderOf: (message: Message) => string,
): ImageAlbumGrouping<Message> {
  const grouping: ImageAlbumGrouping<Message> = { byHead: new Map(), headFor: new Map(), hidden: new Set() };
  let run: { message: Message; album: AttachmentAlbum }[] = [];

  const close = () => {
    const members = run.sort((a, b) => a.album.index - b.album.index);
    run = [];
    const keys = members.map(({ message }) => keyOf(message));
    const indexes = new Set(members.map(({ album }) => album.index));
    if (
      imageAlbumPlaces(members.map(({ message }) => message)) < 2 ||
      indexes.size < members.length ||
      new Set(keys).size < members.length
    )
      return;
    let head = 0;
    members.forEach(({ message }, at) => {
      if (message.time >= members[head]!.message.time) head = at;
    });
    const headKey = keys[head]!;
    grouping.byHead.set(
      headKey,
      members.map(({ message }) => message),
    );
    for (const key of keys) {
      grouping.headFor.set(key, headKey);
      if (key !== headKey) grouping.hidden.add(key);
    }
  };

  for (const message of messages) {
    const album = albumOf(message);
    if (!album) {
      close();
      continue;
    }
    const first = run[0];
    // Always against the first message: an album doesn't creep on, photo by photo.
    if (
      first &&
      (album.id !== first.album.id ||
        album.count !== first.album.count ||
        run.length >= album.count ||
        senderOf(message) !== senderOf(first.message) ||
        Math.abs(message.time - first.message.time) > LONGEST_ALBUM_MS ||
        new Date(message.time).toDateString() !== new Date(first.message.time).toDateString() ||
        JSON.stringify(message.replyTo) !== JSON.stringify(first.message.replyTo))
    ) {
      close();
    }
    run.push({ message, album });
  }
  close();
  return grouping;
}

function albumOf(message: AlbumMessage): AttachmentAlbum | undefined {
  const { attachment } = message;
  if (attachment?.kind !== 'image' || !attachment.album) return undefined;
  const standsAlone =
    message.deleted ||
    message.secureFailure ||
    message.forwarded ||
    message.location ||
    message.sharedContact ||
    parsePhotoPointPhotoCaption(attachment.caption) ||
    parsePhotoPointComparisonCaption(attachment.caption);
  return standsAlone ? undefined : attachment.album;
}

/** An album has come as far as its last photo, and is read when all of its photos are. */
export function albumMessageStatus(messages: readonly { status: string; readAt?: number }[]): {
  status: MessageStatus;
  readAt?: number;
} {
  const ranks = messages
    .map(({ status }) => MESSAGE_STATUSES.indexOf(status as MessageStatus))
    .filter(rank => rank >= 0);
  const status = MESSAGE_STATUSES[Math.min(...ranks, MESSAGE_STATUSES.length - 1)]!;
  const read = messages.flatMap(({ readAt }) => (readAt === undefined ? [] : [readAt]));
  return read.length > 0 && read.length === messages.length ? { status, readAt: Math.max(...read) } : { status };
}
