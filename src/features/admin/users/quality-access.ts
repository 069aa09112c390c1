import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { createListeners } from '@/basics/listeners';
import { failureText } from '@/core/i18n/failure-text';
import { ServerRequestError, statusOf } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { MAX_QUALITY_ACCESS_CHANGES, type QualityAccessChange } from '@/net/api/records/quality-access';
import type { AdminUser, AdminUserList } from './user-list';

export const LIST_CHANGED = 'Список уже изменён. Загрузите актуальные данные и повторите выбор.';

export const OTHER_ADMINISTRATOR = 'Аккаунт администратора изменился. Откройте список заново.';

/** Whether somebody may choose the quality of their calls, and how often that was changed. */
type Access = QualityAccessChange;

type QualityAccessState = {
  readonly busy: boolean;
  /** How many accounts wait to be saved. */
  readonly dirty: number;
  /** Somebody else has changed one of them: nothing is saved before the list was loaded anew. */
  readonly conflict: boolean;
  readonly authorized: boolean;
  readonly error: string;
  readonly notice: string;
};

const initial: QualityAccessState = {
  busy: false,
  dirty: 0,
  conflict: false,
  authorized: true,
  error: '',
  notice: '',
};

/** Who is to be a dedicated client: chosen on several pages of the list, and saved at once. */
export class AdminQualityAccessDraft {
  private readonly client: ServerClient;
  /** The administrator for whom the list was read. */
  private readonly actor: string | undefined;
  private saved: ReadonlyMap<string, Access> = new Map();
  /** In the order in which they were made. Each names the revision that was seen. */
  private readonly changes = new Map<string, Access>();
  private readonly listeners = createListeners();
  private state = initial;
  private isClosed = false;

  constructor(client: ServerClient, actor: string | undefined) {
    this.client = client;
    this.actor = actor;
  }

  readonly getSnapshot = (): QualityAccessState => this.state;
  readonly subscribe = (listener: () => void): (() => void) => this.listeners.add(listener);

  value(publicKey: string): boolean {
    return (this.changes.get(publicKey) ?? this.saved.get(publicKey))?.dedicated ?? false;
  }

  /** Takes over the accounts on show. With `keepsChanged` those of other pages, which were changed there, stay known. */
  updateUsers(users: readonly AdminUser[], keepsChanged = false): void {
    this.install(users, keepsChanged);
    const isOutdated = [...this.changes.values()].some(
      ({ publicKey, revision }) => this.saved.get(publicKey)?.revision !== revision,
    );
    this.publish({ conflict: this.state.conflict || isOutdated });
  }

  readonly change = (publicKey: string, dedicated: boolean): void => {
    const { busy, authorized, conflict } = this.state;
    const saved = this.saved.get(publicKey);
    if (busy || !authorized || conflict || !saved) return;
    if (saved.dedicated === dedicated) this.changes.delete(publicKey);
    else if (!this.changes.has(publicKey) && this.changes.size >= MAX_QUALITY_ACCESS_CHANGES) {
      this.publish({ error: 'Сохраните первые 100 изменений, затем продолжите.' });
      return;
    } else this.changes.set(publicKey, { ...saved, dedicated });
    this.publish({ error: '', notice: '' });
  };

  /** True once the server has all of it. */
  async save(): Promise<boolean> {
    const { authorized, conflict } = this.state;
    if (!authorized || conflict || this.changes.size === 0) return false;
    return this.request(async () => {
      const sent = [...this.changes.values()];
      const { items } = await this.client.adminSaveQualityAccess(sent);
      return () => {
        const isNews = ({ publicKey, revision }: Access) =>
          revision > (this.saved.get(publicKey)?.revision ?? Infinity);
        if (!items.every(isNews)) throw new ServerRequestError(LIST_CHANGED, 409);
        this.saved = new Map([
          ...this.saved,
          ...items.map(
            ({ publicKey, revision, dedicated }) => [publicKey, { publicKey, revision, dedicated }] as const,
          ),
        ]);
        this.changes.clear();
        return { conflict: false, notice: 'Изменения сохранены.' };
      };
    });
  }

  /** Reads the list anew, without the changes. */
  async reload(load: () => Promise<AdminUserList>): Promise<void> {
    if (!this.state.authorized) return;
    await this.request(async () => {
      const { self, users } = await load();
      return () => {
        if (self !== this.actor) throw new Error(OTHER_ADMINISTRATOR);
        this.install(users, false);
        this.changes.clear();
        return { conflict: false };
      };
    });
  }

  /** For good: what is under way changes nothing any more. */
  dispose(): void {
    this.isClosed = true;
  }

  /** A list that was read earlier than the last save doesn't undo it. */
  private install(users: readonly AdminUser[], keepsChanged: boolean): void {
    const next = new Map<string, Access>();
    for (const { publicKey, qualityRevision: revision, dedicatedClient: dedicated } of users) {
      const held = this.saved.get(publicKey);
      next.set(publicKey, held && held.revision > revision ? held : { publicKey, revision, dedicated });
    }
    if (keepsChanged) {
      for (const publicKey of this.changes.keys()) {
        const held = this.saved.get(publicKey);
        if (held && !next.has(publicKey)) next.set(publicKey, held);
      }
    }
    this.saved = next;
  }

  /** One request at a time. `send` gives what is to be done with its answer. */
  private async request(send: () => Promise<() => Partial<QualityAccessState>>): Promise<boolean> {
    if (this.state.busy || this.isClosed) return false;
    this.publish({ busy: true, error: '', notice: '' });
    try {
      const apply = await send();
      if (this.isClosed) return false;
      this.publish({ ...apply(), busy: false });
      return true;
    } catch (failure) {
      this.fail(failure);
      return false;
    }
  }

  private fail(failure: unknown): void {
    const status = statusOf(failure);
    const isDenied = status === 401 || status === 403;
    if (isDenied) {
      this.saved = new Map();
      this.changes.clear();
    }
    this.publish({
      busy: false,
      authorized: this.state.authorized && !isDenied,
      conflict: this.state.conflict || status === 409 || status === 404,
      error: failureText(failure, 'Не удалось сохранить список.'),
    });
  }

  private publish(changes: Partial<QualityAccessState>): void {
    if (this.isClosed) return;
    this.state = { ...this.state, ...changes, dirty: this.changes.size };
    this.listeners.notify();
  }
}

const NOBODY: readonly AdminUser[] = [];

/** The draft for the accounts on show, of the administrator `self`. It goes with the page on which it was made. */
export function useAdminQualityAccess(
  client: ServerClient,
  self: string | undefined,
  users: readonly AdminUser[] = NOBODY,
  isPaged = false,
) {
  const draft = useMemo(() => new AdminQualityAccessDraft(client, self), [client, self]);
  const state = useSyncExternalStore(draft.subscribe, draft.getSnapshot);
  useEffect(() => () => draft.dispose(), [draft]);
  useEffect(() => draft.updateUsers(users, isPaged), [draft, users, isPaged]);
  return { draft, state };
}
