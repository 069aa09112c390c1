import { raceAbort, throwIfAborted } from '@/basics/abort';

type Load = { readonly controller: AbortController; readonly result: Promise<unknown>; readers: number };

const CANCELLED = 'Загрузка отменена.';

/** Loads that several readers share. Each may give up by its own signal; the last one to go ends the load. */
export class CancellableMediaLoads {
  private readonly entries = new Map<string, Load>();

  async run<Result>(
    key: string,
    load: (signal: AbortSignal) => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    throwIfAborted(signal, CANCELLED);
    const held = this.entries.get(key);
    const entry = held && !held.controller.signal.aborted ? held : this.begin(key, load);
    entry.readers++;
    try {
      return await raceAbort(entry.result as Promise<Result>, signal, CANCELLED);
    } finally {
      entry.readers--;
      if (entry.readers === 0) entry.controller.abort();
    }
  }

  clear(): void {
    for (const { controller } of this.entries.values()) controller.abort();
    this.entries.clear();
  }

  private begin(key: string, load: (signal: AbortSignal) => Promise<unknown>): Load {
    const controller = new AbortController();
    const { signal } = controller;
    const result = Promise.resolve().then(() => {
      throwIfAborted(signal, CANCELLED);
      return load(signal);
    });
    const entry: Load = { controller, result, readers: 0 };
    const forget = () => {
      if (this.entries.get(key) === entry) this.entries.delete(key);
    };
    // The readers hear of a failure; when all have gone, nobody needs to.
    result.then(forget, forget);
    this.entries.set(key, entry);
    return entry;
  }
}
