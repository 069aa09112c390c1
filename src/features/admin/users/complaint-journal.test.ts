/*
 * Checks the role an account has in a complaint, and how the journal model joins pages and exports
 * them. A fake client hands out two prepared pages and records the filters it was asked with.
 */
import { expect, test } from 'vitest';
import type { ServerClient } from '@/net/api/client/server-client';
import type { ModerationFilter, ModerationJournalItem } from '@/net/api/records/moderation';
import type { ModerationPartialExport } from '../moderation/partial-export';
import { AdminUserReportsModel, type JournalAccount, journalRole } from './complaint-journal-model';

const anna = { publicKey: 'a', accountId: 'anna' };
const boris = { publicKey: 'b', accountId: 'boris' };
/**
 * Every entry has the same id, so entries without a usable seq differ by their reporter alone.
 */
const entry = (seq: number | undefined, reporter: JournalAccount = anna, target: JournalAccount = boris) =>
  ({ id: 'same', seq, reporter, target }) as unknown as ModerationJournalItem;

// Where Anna complains about herself, author wins over subject. The last account has no id, so its
// key is compared instead.
test.each<[role: string | undefined, item: ModerationJournalItem, account: JournalAccount]>([
  ['author', entry(1), anna],
  ['subject', entry(1), boris],
  ['author', entry(1, anna, anna), anna],
  // A new device of the same account, and another account on an old device.
  ['subject', entry(1), { publicKey: 'new', accountId: 'boris' }],
  [undefined, entry(1), { publicKey: 'b', accountId: 'vera' }],
  ['subject', entry(1), { publicKey: 'b' }],
])('%s', (role, item, account) => {
  expect(journalRole(item, account)).toBe(role);
});

test('all pages are of one moment, and the export says what is missing', async () => {
  const asked: ModerationFilter[] = [];
  // The second page repeats Anna's entry without a seq, and its seq of 0 doesn't count as one
  // either. Its until differs from the first, to show which is kept.
  const pages = [
    { until: '9', exportedAt: 1, nextCursor: 'x', items: [entry(2), entry(undefined)] },
    { until: '12', exportedAt: 2, nextCursor: 'y', items: [entry(undefined), entry(0, boris)] },
  ];
  const client = {
    adminMe: async () => ({ admin: true }),
    adminModerationJournal: async (filter: ModerationFilter) => {
      asked.push(filter);
      return { format: 'rivu-moderation-journal-v1', retentionDays: 30, ...pages.shift()! };
    },
  } as unknown as ServerClient;
  const model = new AdminUserReportsModel(client, anna);
  await model.load();
  await model.load(true);
  expect(asked).toEqual([
    { user: 'a', limit: 50 },
    { user: 'a', limit: 50, after: 'x', until: '9' },
  ]);
  let exported: ModerationPartialExport | undefined;
  await model.exportVisible(async document => {
    exported = document;
  });
  // Four entries came and three remain: seq 2, Anna's without a seq, which came twice, and
  // Boris's. The time and until are those of the first page, the cursor that of the second.
  expect(exported).toMatchObject({
    source: 'user-journal',
    serverExportedAt: 1,
    until: '9',
    selection: { user: 'a' },
    partial: true,
    nextCursor: 'y',
    loadedCount: 3,
  });
});
