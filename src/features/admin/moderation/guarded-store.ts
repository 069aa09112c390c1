import { createListeners } from '@/basics/listeners';
import { isRecord } from '@/basics/record-checks';
import { failureText } from '@/core/i18n/failure-text';
import { ServerRequestError, statusOf } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';

const NO_RIGHT = 'Доступ запрещён.';

export type GuardedState = {
  /** The server has confirmed the rights. Until then, and after they are gone, nothing is shown. */
  readonly authorized: boolean;
  readonly error: string;
  readonly notice: string;
};

/** The names of the works of a store; each is true in its state while it runs. */
type Works<State> = { [Name in keyof State]: State[Name] extends boolean ? Name : never }[keyof State] & string;

/**
 * What an administrator sees of other people. Whether the rights still hold, the server is asked before each work; once they
 * don't, all that was loaded is dropped.
 */
export class GuardedStore<State extends GuardedState> {
  protected readonly client: ServerClient;
  protected state: State;
  private readonly initial: State;
  private readonly listeners = createListeners();
  /** The run that counts of each work: what an older one brings is dropped. */
  private readonly runs = new Map<string, symbol>();

  constructor(client: ServerClient, initial: State) {
    this.client = client;
    this.initial = initial;
    this.state = initial;
  }

  readonly getSnapshot = (): State => this.state;
  readonly subscribe = (listener: () => void): (() => void) => this.listeners.add(listener);

  /** For good: what is under way changes nothing any more. */
  dispose(): void {
    this.runs.clear();
  }

  protected update(changes: Partial<State>): void {
    this.state = { ...this.state, ...changes };
    this.listeners.notify();
  }

  /** What stays when the rights are gone. */
  protected keptWithoutRights(): Partial<State> {
    return {};
  }

  /** Runs `work` with `changes` in place. Its `check` throws as soon as its outcome isn't wanted any more. */
  protected async run(
    name: Works<State>,
    changes: Partial<State>,
    work: (check: () => void) => Promise<void>,
  ): Promise<void> {
    const run = Symbol(name);
    this.runs.set(name, run);
    const isCurrent = () => this.runs.get(name) === run;
    const check = () => {
      if (!isCurrent()) throw new Error(NO_RIGHT);
    };
    const running = (isRunning: boolean) => ({ [name]: isRunning }) as Partial<State>;
    this.update({ error: '', ...changes, ...running(true) });
    try {
      const reply = await this.client.adminMe();
      check();
      if (!isRecord(reply) || reply.admin !== true) throw new ServerRequestError(NO_RIGHT, 403);
      this.update({ authorized: true } as Partial<State>);
      await work(check);
    } catch (failure) {
      if (isCurrent()) this.fail(failure);
    }
    if (isCurrent()) this.update(running(false));
  }

  /** Ends works whose outcome isn't wanted any more. Gives the changes that say so. */
  protected drop(...names: Works<State>[]): Partial<State> {
    for (const name of names) this.runs.delete(name);
    return Object.fromEntries(names.map(name => [name, false])) as Partial<State>;
  }

  private fail(failure: unknown): void {
    const error = failureText(failure);
    if (statusOf(failure) !== 401 && statusOf(failure) !== 403) {
      this.update({ error } as Partial<State>);
      return;
    }
    this.runs.clear();
    this.state = { ...this.initial, notice: this.state.notice, ...this.keptWithoutRights(), error };
    this.listeners.notify();
  }
}
