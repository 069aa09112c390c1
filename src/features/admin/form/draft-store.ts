import { createListeners } from '@/basics/listeners';
import { failureText } from '@/core/i18n/failure-text';
import { statusOf } from '@/net/api/client/request-errors';

export type AdminDraftState<Draft> = {
  readonly busy: boolean;
  /** False once the server has refused the administrator: nothing is shown then, and nothing sent any more. */
  readonly authorized: boolean;
  /** Another administrator has changed the record since it was read. Only reading it anew ends that. */
  readonly conflict: boolean;
  readonly error: string;
  readonly notice: string;
  /** As the server has it; missing until it was read. */
  readonly saved?: Draft;
  readonly draft?: Draft;
};

/** One record of the server while an administrator edits it. One request runs at a time, and no edit beside it. */
export class NativeAdminDraft<Draft> {
  private readonly read: () => Promise<Draft>;
  private readonly write: (draft: Draft) => Promise<Draft>;
  private readonly savedNotice: string;
  private readonly listeners = createListeners();
  protected state: AdminDraftState<Draft> = {
    busy: false,
    authorized: true,
    conflict: false,
    error: '',
    notice: '',
  };
  private isClosed = false;

  constructor(
    read: () => Promise<Draft>,
    write: (draft: Draft) => Promise<Draft>,
    savedNotice = 'Изменения сохранены.',
  ) {
    this.read = read;
    this.write = write;
    this.savedNotice = savedNotice;
  }

  readonly getSnapshot = (): AdminDraftState<Draft> => this.state;
  readonly subscribe = (listener: () => void): (() => void) => this.listeners.add(listener);

  get dirty(): boolean {
    return JSON.stringify(this.state.saved) !== JSON.stringify(this.state.draft);
  }

  readonly edit = (draft: Draft): void => {
    if (!this.state.busy) this.publish({ draft, notice: '' });
  };

  readonly reset = (): void => {
    const { busy, saved } = this.state;
    if (!busy && saved !== undefined) this.publish({ draft: saved, notice: '', error: '' });
  };

  readonly load = (): Promise<void> => this.request(this.read, '');

  readonly save = async (): Promise<void> => {
    const { draft, conflict } = this.state;
    if (draft === undefined || conflict || !this.dirty) return;
    await this.request(() => this.write(draft), this.savedNotice);
  };

  /** For good: what is under way changes nothing any more. */
  dispose(): void {
    this.isClosed = true;
  }

  /** Asks the server for something that gives the record back. */
  async request(run: () => Promise<Draft>, notice: string): Promise<void> {
    if (this.isClosed || this.state.busy || !this.state.authorized) return;
    this.publish({ busy: true, error: '', notice: '' });
    try {
      const record = await run();
      this.publish({ busy: false, saved: record, draft: record, conflict: false, notice });
    } catch (failure) {
      const status = statusOf(failure);
      const conflict = this.state.conflict || status === 409;
      if (status === 401 || status === 403) {
        const { saved, draft, ...rest } = this.state;
        this.state = { ...rest, authorized: false };
      }
      this.publish({ busy: false, conflict, error: failureText(failure) });
    }
  }

  private publish(changes: Partial<AdminDraftState<Draft>>): void {
    if (this.isClosed) return;
    this.state = { ...this.state, ...changes };
    this.listeners.notify();
  }
}
