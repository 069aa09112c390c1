/*
 * Keeps the state of the moderation page in one store: the filter, the loaded queue, the alerts,
 * the chosen report and the draft of its decision. An action that asks the server first returns if
 * the state forbids it, then works inside `run`: it awaits the client, calls `check`, and only
 * then updates, so an answer nobody waits for any more changes nothing. Saving and exporting shut
 * out the other actions. The hook at the end ties a model to a component, starts its loading and
 * disposes of it.
 */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { ServerClient } from '@/net/api/client/server-client';
import {
  MODERATION_TEXT_LIMIT,
  type ModerationAlerts,
  type ModerationDetail,
  type ModerationPage,
  type ModerationReport,
  type ModerationStatus,
} from '@/net/api/records/moderation';
import { appState } from '@/platform/app-state';
import { type GuardedState, GuardedStore } from './guarded-store';
import { mergePages } from './merge-pages';
import type { ExportModeration, ModerationPartialExport } from './partial-export';

/** `user` is a public key, empty for everybody's complaints. */
type Filter = { readonly status: ModerationStatus | 'all'; readonly user: string };

export type AdminModerationState = GuardedState & {
  readonly filter: Filter;
  /**
   * Undefined until a first page has come, and again after the filter changes; an empty queue is a
   * page with no items.
   */
  readonly page?: ModerationPage | undefined;
  readonly alerts?: ModerationAlerts;
  /** The id of the chosen report. */
  readonly selected: string;
  /**
   * Undefined while `selected` is set means that the report is still loading or couldn't be
   * loaded.
   */
  readonly detail?: ModerationDetail | undefined;
  /** The decision as it is being written. */
  readonly draftStatus: ModerationStatus;
  readonly draftNote: string;
  readonly loading: boolean;
  readonly alertsLoading: boolean;
  readonly detailLoading: boolean;
  readonly saving: boolean;
  readonly exporting: boolean;
};

const PAGE_SIZE = 50;
/**
 * Counted from the end of one look to the start of the next.
 */
const ALERTS_PERIOD_MS = 30_000;

const initial: AdminModerationState = {
  authorized: false,
  error: '',
  notice: '',
  filter: { status: 'open', user: '' },
  selected: '',
  draftStatus: 'reviewing',
  draftNote: '',
  loading: false,
  alertsLoading: false,
  detailLoading: false,
  saving: false,
  exporting: false,
};

/** The complaints of people about each other: who needs a look, the queue, and the decision about one of them. */
export class AdminModerationModel extends GuardedStore<AdminModerationState> {
  constructor(client: ServerClient) {
    super(client, initial);
  }

  /** The decision was changed and isn't saved. */
  get dirty(): boolean {
    const { detail, draftStatus, draftNote } = this.state;
    // A report without a note equals an empty draft, so typing something and deleting it again
    // leaves nothing to save.
    return detail !== undefined && (draftStatus !== detail.report.status || draftNote !== (detail.report.note ?? ''));
  }

  /** While a decision or an export is on its way, nothing else moves. */
  private get isHeld(): boolean {
    return this.state.saving || this.state.exporting;
  }

  /**
   * Throws the draft away without asking; a caller that wants a question must put it first.
   */
  async setFilter({ status, user }: Filter): Promise<void> {
    if (this.isHeld) return;
    // `load` returns at once while `loading` is set, so the work for the old filter has to be
    // dropped before it is called.
    this.update({
      ...this.drop('loading', 'alertsLoading', 'detailLoading'),
      filter: { status, user: user.trim() },
      page: undefined,
      detail: undefined,
      selected: '',
      draftNote: '',
    });
    await this.load();
  }

  /** The first page of the queue, or the next one; the alerts come anew with either. */
  async load(more = false): Promise<void> {
    const { loading, page, filter } = this.state;
    const after = more ? page?.nextCursor : undefined;
    // `more` without a cursor does nothing, whether the last page was reached or no page has come
    // yet.
    if (loading || this.isHeld || (more && !after)) return;
    await this.run('loading', { ...this.drop('alertsLoading'), notice: '' }, async check => {
      // Both answers are needed: if one request fails, neither the page nor the alerts are
      // replaced.
      const [reply, alerts] = await Promise.all([
        this.client.adminModerationReports({ ...filter, ...(after && { after }), limit: PAGE_SIZE }),
        this.client.adminModerationAlerts(),
      ]);
      check();
      // Read again after the wait, because a save may have changed the queue meanwhile and the
      // `page` from above would bring the old status back.
      const held = more ? (this.state.page?.items ?? []) : [];
      this.update({ page: { ...reply, items: mergePages(held, reply.items, ({ id }) => id) }, alerts });
    });
  }

  /**
   * Leaves the queue alone. The timer and the retry button may both call this, and the guard lets
   * only one request run.
   */
  async loadAlertsOnly(): Promise<void> {
    const { loading, alertsLoading } = this.state;
    if (loading || alertsLoading || this.isHeld) return;
    await this.run('alertsLoading', {}, async check => {
      const alerts = await this.client.adminModerationAlerts();
      check();
      this.update({ alerts });
    });
  }

  async moreAlerts(): Promise<void> {
    const { loading, alertsLoading, alerts } = this.state;
    if (!alerts?.nextCursor || loading || alertsLoading || this.isHeld) return;
    await this.run('alertsLoading', {}, async check => {
      const reply = await this.client.adminModerationAlerts(alerts.nextCursor);
      check();
      // A target without an account is told apart by its public key.
      const items = mergePages(alerts.items, reply.items, ({ target }) => target.accountId ?? target.publicKey);
      this.update({ alerts: { ...reply, items } });
    });
  }

  /**
   * Doesn't look at `detailLoading`, so a second choice takes over from one still loading. The old
   * detail goes at once, which keeps `save` from acting on the report chosen before.
   */
  async select(id: string): Promise<void> {
    if (this.isHeld) return;
    const changes = { selected: id, detail: undefined, draftNote: '', draftStatus: 'reviewing', notice: '' } as const;
    await this.run('detailLoading', changes, async check => {
      const detail = await this.client.adminModerationReport(id);
      check();
      // The draft starts as the saved decision, so `dirty` is false until something is edited.
      this.update({ detail, draftStatus: detail.report.status, draftNote: detail.report.note ?? '' });
    });
  }

  async moreSubmissions(): Promise<void> {
    const { detail, detailLoading } = this.state;
    if (!detail?.nextCursor || detailLoading || this.isHeld) return;
    await this.run('detailLoading', {}, async check => {
      const reply = await this.client.adminModerationReport(detail.report.id, detail.nextCursor);
      check();
      const submissions = mergePages(detail.submissions, reply.submissions, ({ id }) => id);
      // The report is replaced along with the longer list, but the draft isn't touched and can be
      // written on.
      this.update({ detail: { ...reply, submissions } });
    });
  }

  editStatus(draftStatus: ModerationStatus): void {
    this.edit({ draftStatus });
  }

  editNote(text: string): void {
    this.edit({ draftNote: text.slice(0, MODERATION_TEXT_LIMIT) });
  }

  async save(): Promise<void> {
    const { detail, detailLoading, draftStatus, draftNote } = this.state;
    if (!detail || detailLoading || this.isHeld || !this.dirty) return;
    await this.run('saving', { notice: '' }, async check => {
      // The time of the last review that this draft builds on goes along, 0 if the report has
      // none.
      const { id, reviewedAt = 0 } = detail.report;
      const review = { id, status: draftStatus, note: draftNote, reviewedAt };
      const { report } = await this.client.adminModerationReview(review);
      check();
      // Read after the wait, since a page that was already loading may have arrived during the
      // save.
      const { page, filter } = this.state;
      this.update({
        detail: { ...detail, report },
        draftStatus: report.status,
        draftNote: report.note ?? '',
        page: page && { ...page, items: withReview(page.items, report, filter.status) },
        notice: 'Решение сохранено.',
      });
      // The saved decision and the notice are already shown and don't wait for this second
      // request.
      const alerts = await this.client.adminModerationAlerts();
      check();
      this.update({ alerts });
    });
  }

  /** Hands over what is loaded of the queue. */
  async exportVisible(exporter: ExportModeration): Promise<void> {
    const { page, filter, loading } = this.state;
    if (!page || loading || this.isHeld) return;
    await this.run('exporting', { notice: '' }, async check => {
      // Built from the state read at the start. With 2 reports loaded and a cursor left, `partial`
      // is true and `loadedCount` is 2; an empty user is left out of `selection`.
      const document: ModerationPartialExport = {
        format: 'rivu-moderation-partial-export-v1',
        source: 'reports',
        exportedAt: Date.now(),
        selection: { status: filter.status, ...(filter.user && { user: filter.user }) },
        selectionOnly: true,
        partial: page.nextCursor !== null,
        nextCursor: page.nextCursor,
        loadedCount: page.items.length,
        items: page.items,
      };
      // The exporter gets `check` to stop between its own steps; the call after it keeps the
      // notice away if the model was disposed of meanwhile.
      await exporter(document, check);
      check();
      this.update({ notice: 'Журнал скачан' });
    });
  }

  /**
   * The filter alone outlives the loss of rights, so a later load asks for the same queue.
   */
  protected override keptWithoutRights(): Partial<AdminModerationState> {
    return { filter: this.state.filter };
  }

  private edit(changes: Partial<AdminModerationState>): void {
    // Edits made during a save are ignored, because its answer overwrites the draft. A notice
    // about the last save goes with the next edit.
    if (this.state.detail && !this.isHeld) this.update({ ...changes, notice: '' });
  }
}

/** The queue once a report was decided: it leaves when it isn't what the filter asks for any more. */
function withReview(items: readonly ModerationReport[], saved: ModerationReport, status: Filter['status']) {
  // Replacing comes before filtering: under `open`, report 1 saved as `resolved` is swapped in and
  // then falls out, while under `all` it stays in its place.
  return items
    .map(item => (item.id === saved.id ? saved : item))
    .filter(item => status === 'all' || item.status === status);
}

/** One model for a page. With `alertsOnly` it looks for alerts alone, again and again while the app is in front. */
export function useAdminModeration(client: ServerClient, alertsOnly = false) {
  const model = useMemo(() => new AdminModerationModel(client), [client]);
  const state = useSyncExternalStore(model.subscribe, model.getSnapshot);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isShown = true;
    const look = async () => {
      if (appState.current === 'active') await model.loadAlertsOnly();
      // The next look is set only after this one has ended, so they never overlap. The page may
      // have closed during the wait, when there was no timer to clear; without `isShown` the looks
      // would go on.
      if (isShown) timer = setTimeout(look, ALERTS_PERIOD_MS);
    };
    void (alertsOnly ? look() : model.load());
    return () => {
      isShown = false;
      clearTimeout(timer);
      model.dispose();
    };
  }, [model, alertsOnly]);
  return { model, state };
}
