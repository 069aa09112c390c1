/*
 * Keeps old statuses on this device, sealed, under one key per owner, author and story, with an
 * index that lists them. Retaining checks the item, seals a record of its known fields and lets
 * keepListed tie the record to its index row. A status that comes again leaves the first copy in
 * place. The index rules are shared with the service, which lists the same rows for recovery. The
 * two functions at the end use one migration for the device, made at first use.
 */
import { isExactRecord, isHex, isIntegerWithin, isRecord, isTextWithin } from '@/basics/record-checks';
import { deviceRecords } from '@/secure/protocol/journals/device-records';
import { keepListed, type ListRules, readList } from '@/secure/protocol/journals/listed-records';
import { ProfileRecords, type RecordSources } from '@/secure/protocol/journals/profile-records';
import { type ListedRow, type RecordList, readRecordList } from '@/secure/protocol/records/record-list';

export type LegacyStoryReviewRow = ListedRow & { readonly author: string; readonly id: string };

export type LegacyStoryReviewIndex = RecordList<LegacyStoryReviewRow>;

/** A status as its author sealed it for this profile. */
export type LegacyStoryItem = {
  readonly id: string;
  readonly createdAt: number;
  readonly expiresAt: number;
  readonly nonce: string;
  readonly ciphertext: string;
};

export type LegacyStoryReviewRecord = { readonly v: 3; readonly author: string; readonly item: LegacyStoryItem };

/** Ordinary statuses that come once all must be secure: they are kept as they came, and shown to nobody. */
export type LegacyStoryMigration = {
  retain(owner: string, author: string, item: unknown): Promise<void>;
  count(owner: string): Promise<number>;
};

/**
 * Counted in hex digits, so 30,000 stand for 15,000 bytes.
 */
const LONGEST_CIPHERTEXT = 30_000;
const CHANGED = { profile: 'Профиль изменился во время сохранения старой истории.' };

/**
 * The rest is either "index" or author and id. An author is 64 hex digits, so a story can't land
 * on the index.
 */
export const storyReviewKey = (owner: string, rest: string) => `roda.legacy-story-review.v3:${owner}:${rest}`;

/**
 * The limits hold for one owner's index: 1000 rows and 33,554,432 bytes, which is 32 × 1024 ×
 * 1024.
 */
export const storyReviewRules: ListRules<LegacyStoryReviewRow> = {
  parse(value) {
    const index = readRecordList(value, storyReviewRules, isRow);
    if (!index) throw damagedReview();
    return index;
  },
  // The same name ends the key of the story's record, so a row leads to its record and a repeated
  // story meets its own row.
  nameOf: ({ author, id }) => `${author}:${id}`,
  mostRows: 1000,
  mostBytes: 33_554_432,
  full: 'Архив проверки старых историй заполнен. Исходные данные на сервере не удалены.',
  lost: 'Не удалось сохранить старую историю.',
};

export function createLegacyStoryMigration(sources: RecordSources): LegacyStoryMigration {
  const open = (owner: string) => ProfileRecords.open(owner, sources, CHANGED);
  return {
    async retain(owner, author, item) {
      // Checked before any record is opened, so a malformed item leaves the device untouched.
      const record = recordOf(author, item);
      const records = await open(owner);
      const sealed = records.seal(record);
      const { id } = record.item;
      await keepListed(
        records,
        storyReviewKey(owner, 'index'),
        storyReviewRules,
        { author, id, bytes: sealed.length },
        async () => {
          // If a copy is already there, held and length are those of that copy, not of the one
          // just sealed. The row therefore has to take this length: the size given above may
          // belong to a different ciphertext.
          const { held, length } = await records.keep(storyReviewKey(owner, `${author}:${id}`), sealed);
          // What lies under the key must be this author's story before its row can count as ready.
          parseStoryReviewRecord(held, author, id);
          return length;
        },
      );
    },

    async count(owner) {
      const records = await open(owner);
      return records.read(
        storyReviewKey(owner, 'index'),
        held => readList(held, storyReviewRules).rows.filter(({ ready }) => ready).length,
      );
    },
  };
}

/**
 * Anything may come in, so the fields are tested in an order where each test can rely on the ones
 * before: the length of the ciphertext is read only once it is known to be text.
 */
function recordOf(author: string, item: unknown): LegacyStoryReviewRecord {
  const isSound =
    isHex(author, 64) &&
    isRecord(item) &&
    isHex(item.id, 32) &&
    Number.isSafeInteger(item.createdAt) &&
    Number.isSafeInteger(item.expiresAt) &&
    isHex(item.nonce, 48) &&
    isTextWithin(item.ciphertext, 0, LONGEST_CIPHERTEXT) &&
    isHex(item.ciphertext, item.ciphertext.length) &&
    item.ciphertext.length % 2 === 0;
  if (!isSound) throw new Error('Неверная старая история. Копия на сервере сохранена.');
  // Only these five fields are kept. Others that the server adds, such as protocol, are dropped
  // and don't make the item invalid.
  const { id, createdAt, expiresAt, nonce, ciphertext } = item as LegacyStoryItem;
  return { v: 3, author, item: { id, createdAt, expiresAt, nonce, ciphertext } };
}

/** The first copy of a status stays: it may differ from one that comes later. */
export function parseStoryReviewRecord(held: unknown, author: string, id: string): LegacyStoryReviewRecord {
  // Compares version, author and id with what the caller asked for, so a record that lies under
  // the wrong key counts as damage.
  const isSound =
    isRecord(held) && held.v === 3 && held.author === author && isRecord(held.item) && held.item.id === id;
  if (!isSound) throw damagedReview();
  return held as LegacyStoryReviewRecord;
}

function damagedReview(): Error {
  return new Error('Повреждён архив переноса историй.');
}

/**
 * Extra fields make a row invalid, and bytes starts at 1, since a sealed record can't be empty.
 */
function isRow(row: unknown): row is LegacyStoryReviewRow {
  return (
    isExactRecord(row, ['author', 'id', 'bytes', 'ready']) &&
    isHex(row.author, 64) &&
    isHex(row.id, 32) &&
    isIntegerWithin(row.bytes, 1) &&
    typeof row.ready === 'boolean'
  );
}

/**
 * Stays undefined until the first call, so loading the module alone doesn't ask for the device's
 * records. Afterwards keeping and counting share this one.
 */
let migration: LegacyStoryMigration | undefined;

function storyMigration(): LegacyStoryMigration {
  migration ??= createLegacyStoryMigration(deviceRecords('Профиль изменился.'));
  return migration;
}

export function retainLegacySecureStory(owner: string, author: string, item: unknown): Promise<void> {
  return storyMigration().retain(owner, author, item);
}

export function legacySecureStoryCount(owner: string): Promise<number> {
  return storyMigration().count(owner);
}
