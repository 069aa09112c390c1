/*
 * Keeps the statuses of one profile in a lane, which is an index of rows and a record for each
 * status under a key of its own. Storing lists the row and keeps the record; removing marks the
 * row, deletes the record and drops the row. A row that isn't `ready` therefore stands for work
 * that broke off, and whoever reads the rows has to look at that flag.
 */
import { keepListed, type ListRules, readList } from '@/secure/protocol/journals/listed-records';
import type { ProfileRecords } from '@/secure/protocol/journals/profile-records';
import { SecureStoryRejectedError } from '@/secure/protocol/records/stories';
import {
  nameOfStory,
  parseSecureStoryIndex,
  type SecureStoryIndex,
  type SecureStoryIndexRow,
  type StoryLaneName,
  storiesKey,
  storyLimits,
} from './records';

export const STORIES_CHANGED = { profile: 'Профиль изменился во время сохранения истории.' };

/** The statuses of one profile in one of the lanes. */
export class StoryLane {
  readonly #rules: ListRules<SecureStoryIndexRow>;
  readonly #index: string;

  constructor(
    readonly records: ProfileRecords,
    owner: string,
    lane: StoryLaneName,
  ) {
    this.#index = storiesKey(owner, lane);
    this.#rules = {
      ...storyLimits[lane],
      parse: value => parseSecureStoryIndex(value, lane),
      // A different end or sealed length is enough to refuse a status that is listed already.
      // Records of equal length are left to `check` in `store`.
      compare(listed, row) {
        if (listed.expires === row.expires && listed.bytes === row.bytes) return;
        if (lane === 'received') throw new SecureStoryRejectedError();
        throw new Error('История уже сохранена с другими данными.');
      },
      full: 'Архив историй заполнен. Дождитесь окончания срока историй.',
      lost: 'История удалена во время сохранения.',
    };
  }

  #key(row: Pick<SecureStoryIndexRow, 'author' | 'id'>): string {
    return `${this.#index}:${nameOfStory(row)}`;
  }

  async rows(): Promise<readonly SecureStoryIndexRow[]> {
    return (await this.records.read(this.#index, held => readList(held, this.#rules))).rows;
  }

  /** What is kept of a status first stays; `check` fails when it is something else. */
  async store(
    row: Pick<SecureStoryIndexRow, 'author' | 'id' | 'expires'>,
    record: unknown,
    check: (held: unknown) => void,
  ): Promise<void> {
    // Sealed first because the row states its length. `keep` may give back an earlier record, so
    // `check` looks at that one, and its length is what the callback returns.
    const sealed = this.records.seal(record);
    await keepListed(this.records, this.#index, this.#rules, { ...row, bytes: sealed.length }, async () => {
      const { held, length } = await this.records.keep(this.#key(row), sealed);
      check(held);
      return length;
    });
  }

  async read(row: Pick<SecureStoryIndexRow, 'author' | 'id'>): Promise<unknown> {
    return (await this.records.get(this.#key(row)))?.held;
  }

  /** A removal that breaks off leaves rows that aren't ready, as a broken off `store` does. */
  async remove(rows: readonly Pick<SecureStoryIndexRow, 'author' | 'id'>[]): Promise<void> {
    const gone = new Set(rows.map(nameOfStory));
    const isGone = (row: SecureStoryIndexRow) => gone.has(nameOfStory(row));
    // Marked, deleted, unlisted, in this order: if the row went first, a break would leave a
    // record that no row names.
    await this.#changeRows(listed => listed.map(row => (isGone(row) ? { ...row, ready: false } : row)));
    for (const row of rows) await this.records.remove(this.#key(row));
    await this.#changeRows(listed => listed.filter(row => !isGone(row)));
  }

  /**
   * `update` gets the rows as they are read for this change, so it has to build on those and not
   * on a list read earlier.
   */
  #changeRows(update: (rows: readonly SecureStoryIndexRow[]) => readonly SecureStoryIndexRow[]): Promise<void> {
    return this.records.change(
      this.#index,
      held => readList(held, this.#rules),
      (index): SecureStoryIndex => ({ v: 3, rows: update(index.rows) }),
    );
  }

  async removeExpired(now: number): Promise<void> {
    // An end equal to `now` counts as over.
    const expired = (await this.rows()).filter(({ expires }) => expires <= now);
    if (expired.length > 0) await this.remove(expired);
  }
}
