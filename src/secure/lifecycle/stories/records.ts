import { isExactRecord, isHex, isIntegerWithin } from '@/basics/record-checks';
import type { StoryManifest } from '@/core/crypto/story-packets';
import {
  type ListedRow,
  type ListLimits,
  type RecordList,
  readRecordList,
} from '@/secure/protocol/records/record-list';
import { demandStory, parseSecureStoryManifest } from '@/secure/protocol/records/stories';

/** What came, and own statuses that are on their way out. */
export type StoryLaneName = 'received' | 'drafts';

export type SecureStoryIndexRow = ListedRow & {
  readonly author: string;
  readonly id: string;
  readonly expires: number;
};

export type SecureStoryIndex = RecordList<SecureStoryIndexRow>;

/** A status with its key, which the server doesn't have. Own ones are the same on every way: they have no room. */
export type ReceivedSecureStory = {
  readonly v: 3;
  readonly author: string;
  readonly senderDevice: string;
  readonly room: string;
  readonly own: boolean;
  readonly manifest: StoryManifest;
};

/** Own messages that were statuses. `rows` are those that are being noted. */
export type PublicationJournal = {
  readonly v: 3;
  readonly seen: number;
  readonly rows: readonly { readonly room: string; readonly id: string }[];
};

export const MOST_PUBLICATIONS = 100_000;
export const MOST_UNFINISHED_PUBLICATIONS = 1000;

/** `rest` is a lane, behind which a status follows as `:author:id`, or a note of own publications. */
export const storiesKey = (owner: string, rest: string) => `roda.secure-stories.v3:${owner}:${rest}`;

export const nameOfStory = ({ author, id }: Pick<SecureStoryIndexRow, 'author' | 'id'>) => `${author}:${id}`;

const limits = (mostRows: number): ListLimits<SecureStoryIndexRow> => {
  return { nameOf: nameOfStory, mostRows, mostBytes: 33_554_432 };
};
export const storyLimits = { received: limits(2000), drafts: limits(15) };

export function parseSecureStoryIndex(value: unknown, lane: StoryLaneName): SecureStoryIndex {
  const index = readRecordList(value, storyLimits[lane], isRow);
  if (!index) throw new Error('Повреждён архив историй.');
  return index;
}

function isRow(row: unknown): row is SecureStoryIndexRow {
  return (
    isExactRecord(row, ['author', 'id', 'expires', 'bytes', 'ready']) &&
    isHex(row.author, 64) &&
    isHex(row.id, 32) &&
    Number.isSafeInteger(row.expires) &&
    isIntegerWithin(row.bytes, 1) &&
    typeof row.ready === 'boolean'
  );
}

/** What `owner` keeps of the status `id` of `author`. */
export function parseReceivedSecureStory(
  value: unknown,
  owner: string,
  { author, id }: Pick<SecureStoryIndexRow, 'author' | 'id'>,
): ReceivedSecureStory {
  demandStory(isExactRecord(value, ['v', 'author', 'senderDevice', 'room', 'own', 'manifest']) && value.v === 3);
  const { senderDevice, room, own } = value;
  const isFromRoom = isHex(room, 64) && isHex(senderDevice, 32);
  demandStory(value.author === author && own === (author === owner));
  demandStory(own ? room === '' && senderDevice === '' : isFromRoom);
  const manifest = parseSecureStoryManifest(value.manifest, Number.POSITIVE_INFINITY);
  demandStory(manifest.story.id === id);
  return { ...value, manifest } as ReceivedSecureStory;
}

export function parsePublicationJournal(value: unknown): PublicationJournal {
  const isSound =
    isExactRecord(value, ['v', 'seen', 'rows']) &&
    value.v === 3 &&
    isIntegerWithin(value.seen, 0, MOST_PUBLICATIONS) &&
    Array.isArray(value.rows) &&
    value.rows.length <= MOST_UNFINISHED_PUBLICATIONS &&
    value.rows.every(row => isExactRecord(row, ['room', 'id']) && isHex(row.room, 64) && isHex(row.id, 32));
  if (!isSound) throw new Error('Повреждён журнал публикаций историй.');
  return value as PublicationJournal;
}
