import { isExactRecord, isHex, isIntegerWithin } from '@/basics/record-checks';
import { isSameRecord, type ProfileRecords } from '@/secure/protocol/journals/profile-records';
import { demandStory } from '@/secure/protocol/records/stories';
import { storiesKey } from './lanes';

/** Own messages that were statuses. `rows` are those that are being noted. */
type PublicationJournal = {
  readonly v: 3;
  readonly seen: number;
  readonly rows: readonly { readonly room: string; readonly id: string }[];
};

const MOST_SEEN = 100_000;
const MOST_ROWS = 1000;

/** Notes for good that the own message `id` of `room` was a status. */
export async function recordPublication(
  records: ProfileRecords,
  owner: string,
  room: string,
  id: string,
): Promise<void> {
  const receipt = { v: 3, owner, room, id };
  const receiptKey = publicationKey(owner, room, id);
  const isNoted = (held: unknown) => {
    demandStory(held === undefined || isSameRecord(held, receipt));
    return held !== undefined;
  };
  const count = () =>
    records.change(
      storiesKey(owner, 'publication-counter'),
      parseJournal,
      (journal, held): PublicationJournal => {
        const listed = journal.rows.find(row => row.room === room && row.id === id);
        if (isNoted(held)) return listed ? { ...journal, rows: journal.rows.filter(row => row !== listed) } : journal;
        if (listed) return journal;
        if (journal.seen >= MOST_SEEN || journal.rows.length >= MOST_ROWS) {
          throw new Error('Журнал публикаций историй заполнен. Данные сохранены в защищённой очереди.');
        }
        return { v: 3, seen: journal.seen + 1, rows: [...journal.rows, { room, id }] };
      },
      receiptKey,
    );
  await count();
  await records.change<unknown>(
    receiptKey,
    held => held,
    held => (isNoted(held) ? held : receipt),
  );
  await count();
}

export async function isPublication(
  records: ProfileRecords,
  owner: string,
  room: string,
  id: string,
): Promise<boolean> {
  return records.read(publicationKey(owner, room, id), held => {
    demandStory(held === undefined || isSameRecord(held, { v: 3, owner, room, id }));
    return held !== undefined;
  });
}

function publicationKey(owner: string, room: string, id: string): string {
  return storiesKey(owner, `publication:${room}:${id}`);
}

function parseJournal(value: unknown): PublicationJournal {
  if (value === undefined) return { v: 3, seen: 0, rows: [] };
  const isSound =
    isExactRecord(value, ['v', 'seen', 'rows']) &&
    value.v === 3 &&
    isIntegerWithin(value.seen, 0, MOST_SEEN) &&
    Array.isArray(value.rows) &&
    value.rows.length <= MOST_ROWS &&
    value.rows.every(row => isExactRecord(row, ['room', 'id']) && isHex(row.room, 64) && isHex(row.id, 32));
  if (!isSound) throw new Error('Повреждён журнал публикаций историй.');
  return value as PublicationJournal;
}
