/*
 * Runs the model against a stub client whose answers come from `pages` and `report`, then reads
 * the published snapshot. Before each test the rights, the pages and the model are made anew and
 * the first page is loaded, so a test starts with reports 1 and 2 in the queue under the filter
 * `open`.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import type { ModerationFilter, ModerationReport, ModerationReview } from '@/net/api/records/moderation';
import { AdminModerationModel } from './moderation-model';
import type { ModerationPartialExport } from './partial-export';

/**
 * Holds just the fields these tests need; `changes` is laid over the defaults, so `report('1', {
 * status: 'resolved' })` is no longer open.
 */
const report = (id: string, changes = {}) => ({ id, status: 'open', ...changes }) as unknown as ModerationReport;

let isAdministrator: boolean;
/**
 * Keyed by the cursor a request carries as `after`. The first page is asked for without one and
 * stands under the empty key.
 */
let pages: { [after: string]: { items: ModerationReport[]; nextCursor: string | null } };
let model: AdminModerationModel;

const client = {
  adminMe: async () => ({ admin: isAdministrator }),
  adminModerationAlerts: async () => ({ items: [], threshold: 4, windowDays: 30 }),
  adminModerationReports: vi.fn(async ({ after }: ModerationFilter) => pages[after ?? '']!),
  adminModerationReport: vi.fn(async (id: string) => ({ report: report(id), submissions: [] })),
  // Gives the decision back as the saved report, which makes the draft equal to it afterwards.
  adminModerationReview: async ({ id, ...review }: ModerationReview) => ({ report: report(id, review) }),
};

beforeEach(async () => {
  isAdministrator = true;
  pages = {
    '': { items: [report('1'), report('2')], nextCursor: 'more' },
    more: { items: [report('2', { note: 'new' }), report('3')], nextCursor: null },
  };
  model = new AdminModerationModel(client as unknown as ServerClient);
  await model.load();
});

const state = () => model.getSnapshot();
const queue = () => state().page?.items.map(({ id }) => id);

// The second page brings report 2 again, with a note: it keeps its place and takes the newer
// state. The third call finds `nextCursor` null and asks for nothing.
test('the queue is read page by page, each report once', async () => {
  await model.load(true);
  await model.load(true);
  expect(queue()).toEqual(['1', '2', '3']);
  expect(state().page!.items[1]).toMatchObject({ note: 'new' });
});

test('a decided report leaves the queue that asks for others, and stays open', async () => {
  await model.select('1');
  model.editNote('a'.repeat(4001));
  model.editStatus('resolved');
  expect(model.dirty).toBe(true);
  await model.save();
  expect(queue()).toEqual(['2']);
  expect(state()).toMatchObject({ draftNote: 'a'.repeat(4000), draftStatus: 'resolved', notice: 'Решение сохранено.' });
  expect(model.dirty).toBe(false);
});

test('only what was asked for last is shown', async () => {
  let answerFirst = () => {};
  client.adminModerationReports.mockImplementationOnce(async () => {
    await new Promise<void>(resolve => {
      answerFirst = resolve;
    });
    return { items: [report('late')], nextCursor: null };
  });
  // Forgets the call made by `beforeEach`; with it still counted, the wait below would end at
  // once.
  client.adminModerationReports.mockClear();
  const first = model.load();
  await vi.waitFor(() => expect(client.adminModerationReports).toHaveBeenCalled());
  await model.setFilter({ status: 'all', user: '' });
  // The older answer arrives after the newer one is shown, and `late` must not get into the queue.
  answerFirst();
  await first;
  expect(queue()).toEqual(['1', '2']);
  expect(state().loading).toBe(false);

  await Promise.all([model.select('1'), model.select('2')]);
  expect(state().detail?.report.id).toBe('2');
});

test('once the rights are gone nothing stays, and an export under way ends', async () => {
  await model.select('1');
  let exported: ModerationPartialExport | undefined;
  const isStopped = vi.fn();
  const exporting = model.exportVisible(async (document, check) => {
    exported = document;
    model.dispose();
    try {
      check();
    } catch {
      // Reached only if `check` throws after the model was disposed of.
      isStopped();
      throw new Error('stopped');
    }
  });
  await exporting;
  expect(exported).toMatchObject({ partial: true, nextCursor: 'more', loadedCount: 2, selection: { status: 'open' } });
  expect(isStopped).toHaveBeenCalled();
  expect(state().notice).toBe('');

  model = new AdminModerationModel(client as unknown as ServerClient);
  await model.load();
  // A 403 for one report takes away the queue and the choice as well, not just the detail.
  client.adminModerationReport.mockRejectedValueOnce(new ServerRequestError('Rights are gone', 403));
  await model.select('1');
  expect(state()).toMatchObject({ authorized: false, selected: '', error: 'Rights are gone' });
  expect(queue()).toBeUndefined();
  isAdministrator = false;
  await model.load();
  expect(state()).toMatchObject({ authorized: false, error: 'Доступ запрещён.', loading: false });
});
