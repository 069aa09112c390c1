/*
 * Loads one account's complaint journal page by page, exports what is loaded, and tells which side
 * of a complaint the account is on. The hook makes a model for each client and account, loads the
 * first page and follows the model's snapshots. Later pages are merged into the first and keep its
 * until, so the whole list is of one moment. Loading and exporting share the state and exclude
 * each other.
 */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { isIntegerWithin } from '@/basics/record-checks';
import type { ServerClient } from '@/net/api/client/server-client';
import type { ModerationJournal, ModerationJournalItem } from '@/net/api/records/moderation';
import { type GuardedState, GuardedStore } from '../moderation/guarded-store';
import { mergePages } from '../moderation/merge-pages';
import type { ExportModeration } from '../moderation/partial-export';

/** Whose journal it is. Accounts are told apart by their id where both sides have one: a new device brings a new key. */
export type JournalAccount = { readonly publicKey: string; readonly accountId?: string };

type JournalState = GuardedState & {
  readonly loading: boolean;
  readonly exporting: boolean;
  readonly page?: ModerationJournal;
};

const PAGE_SIZE = 50;
const initial: JournalState = { authorized: false, error: '', notice: '', loading: false, exporting: false };

/** All complaints by and about one account, as the server keeps them. */
export class AdminUserReportsModel extends GuardedStore<JournalState> {
  private readonly account: JournalAccount;

  constructor(client: ServerClient, account: JournalAccount) {
    super(client, initial);
    this.account = account;
  }

  async load(more = false): Promise<void> {
    const { loading, exporting, page } = this.state;
    // Without more this is undefined, and the reply replaces the whole page, older entries
    // included.
    const after = more ? page?.nextCursor : undefined;
    // Asking for more does nothing before the first page or after the last one, where there is no
    // cursor.
    if (loading || exporting || (more && !after)) return;
    await this.run('loading', { notice: '' }, async check => {
      const reply = await this.client.adminModerationJournal({
        user: this.account.publicKey,
        limit: PAGE_SIZE,
        ...(page && after && { after, until: page.until }),
      });
      check();
      // Only the cursor and the items move on. If the first page has until '9' and the next reply
      // says '12', '9' stays and is sent with the following request too.
      const next =
        page && after
          ? { ...page, nextCursor: reply.nextCursor, items: mergePages(page.items, reply.items, journalEntryKey) }
          : reply;
      this.update({ page: next });
    });
  }

  /** Hands over what is loaded. */
  async exportVisible(exporter: ExportModeration): Promise<void> {
    const { loading, exporting, page } = this.state;
    if (!page || loading || exporting) return;
    await this.run('exporting', { notice: '' }, async check => {
      // exportedAt of the page is the server's time for the first page, so it is renamed to stand
      // beside the time of this export. A cursor that isn't null means that more entries exist,
      // and marks the export as partial.
      const { format: _, exportedAt: serverExportedAt, retentionDays, until, nextCursor, items } = page;
      await exporter(
        {
          format: 'rivu-moderation-partial-export-v1',
          source: 'user-journal',
          exportedAt: Date.now(),
          serverExportedAt,
          retentionDays,
          until,
          selection: { user: this.account.publicKey },
          selectionOnly: true,
          partial: nextCursor !== null,
          nextCursor,
          loadedCount: items.length,
          items,
        },
        check,
      );
      // The exporter may take a while: the notice is set after another check.
      check();
      this.update({ notice: 'Журнал скачан' });
    });
  }
}

/** The same for the same entry on every page. */
export function journalEntryKey({ seq, id, reporter }: ModerationJournalItem): string {
  // An entry without a seq of at least 1 is known by its reporter and id together, as two
  // reporters may use the same id. The prefixes keep both kinds of key apart.
  return isIntegerWithin(seq, 1) ? `seq:${seq}` : `reporter:${reporter.accountId ?? reporter.publicKey}:${id}`;
}

/** What an account has to do with a complaint. Who complained about themselves is its author. */
export function journalRole(
  { reporter, target }: ModerationJournalItem,
  account: JournalAccount,
): 'author' | 'subject' | undefined {
  // With ids on both sides the key doesn't count: key 'b' with id 'vera' isn't key 'b' with id
  // 'boris'. If either id is missing, the keys decide.
  const isAccount = (party: JournalAccount) =>
    account.accountId && party.accountId
      ? account.accountId === party.accountId
      : account.publicKey === party.publicKey;
  if (isAccount(reporter)) return 'author';
  return isAccount(target) ? 'subject' : undefined;
}

export function useAdminUserReports(client: ServerClient, { publicKey, accountId }: JournalAccount) {
  // Depends on the two strings and not on the account object, so a caller may pass a new object on
  // each render without starting the journal over.
  const model = useMemo(
    () => new AdminUserReportsModel(client, { publicKey, ...(accountId && { accountId }) }),
    [client, publicKey, accountId],
  );
  const state = useSyncExternalStore(model.subscribe, model.getSnapshot);
  useEffect(() => {
    void model.load();
    // Runs when the account or client changes too, so the former model is disposed of before the
    // new one loads.
    return () => model.dispose();
  }, [model]);
  return { model, state };
}
