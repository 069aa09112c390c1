/*
 * Notes own publications with a receipt for each and a journal that counts them and lists those
 * whose receipt is still to be written. Noting goes through the journal, the receipt and the
 * journal again, so a break between these steps is made good by calling it once more.
 */
import { isSameRecord, type ProfileRecords } from '@/secure/protocol/journals/profile-records';
import { demandStory } from '@/secure/protocol/records/stories';
import {
  MOST_PUBLICATIONS,
  MOST_UNFINISHED_PUBLICATIONS,
  type PublicationJournal,
  parsePublicationJournal,
  storiesKey,
} from './records';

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
      (held): PublicationJournal => (held === undefined ? { v: 3, seen: 0, rows: [] } : parsePublicationJournal(held)),
      (journal, held): PublicationJournal => {
        const listed = journal.rows.find(row => row.room === room && row.id === id);
        if (isNoted(held)) return listed ? { ...journal, rows: journal.rows.filter(row => row !== listed) } : journal;
        // Listed without a receipt: an earlier call broke off after counting it, so it isn't
        // counted twice.
        if (listed) return journal;
        if (journal.seen >= MOST_PUBLICATIONS || journal.rows.length >= MOST_UNFINISHED_PUBLICATIONS) {
          throw new Error('Журнал публикаций историй заполнен. Данные сохранены в защищённой очереди.');
        }
        return { v: 3, seen: journal.seen + 1, rows: [...journal.rows, { room, id }] };
      },
      receiptKey,
    );
  // The first count lists the publication, the second unlists it once the receipt is there. From
  // `seen` 4 and no rows the journal goes to 5 and one row, then to 5 and none.
  await count();
  await records.note(receiptKey, receipt, isNoted);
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
