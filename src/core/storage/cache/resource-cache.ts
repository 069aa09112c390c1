/**
 * Runs a part of a load that may take long. The next load begins meanwhile. Of one scope only one such part runs at a time, and
 * that of what was asked for last comes first.
 */
export type LongWork = <Result>(work: () => Promise<Result>) => Promise<Result>;

/** Loads a value. The signal fires when nobody needs it any more; a value that comes all the same is given up. */
export type LoadResource<Value> = (signal: AbortSignal, atLength: LongWork) => Promise<Value>;

export type ResourceCacheOptions<Value> = {
  maxBytes?: number;
  maxEntries?: number;
  /** Loads at a time. */
  concurrency?: number;
  /** Stops a load when the last one who wanted it has gone. */
  cancelUnused?: boolean;
  /** Each load waits for it. */
  mayLoad?(): Promise<void>;
  /** Told how many hold a loaded value, whenever that changes. */
  refsChanged?(value: Value, count: number): void;
};

type Entry<Value> = {
  scope: object;
  key: string;
  load: LoadResource<Value>;
  promise: Promise<Value>;
  settle: { resolve(value: Value): void; reject(error: Error): void };
  refs: number;
  /** The higher, the later it was used. */
  used: number;
  removed: boolean;
  failed: boolean;
  /** From the start of its load. */
  controller?: AbortController;
  loaded?: { value: Value; weight: number };
};

const MOST_WARMING = 24;

export function unavailable(): Error {
  return new Error('Медиа больше недоступно.');
}

/**
 * Loads values and shares each among all who ask for it. Values that nobody holds stay until the cache is over its
 * limits, the least recently used go first; those that are held always stay. A key belongs to its scope, an object that
 * is compared by identity.
 */
export class MediaResourceCache<Value extends { readonly bytes: number }> {
  private readonly scopes = new Map<object, Map<string, Entry<Value>>>();
  private readonly ready = new Set<Entry<Value>>();
  private readyBytes = 0;
  private readonly queue: Entry<Value>[] = [];
  private running = 0;
  /** The scopes in which long work runs, each with the loads that wait for its end. */
  private readonly longWork = new Map<object, Map<Entry<Value>, () => void>>();
  private tick = 0;
  private readonly options: Required<Omit<ResourceCacheOptions<Value>, 'refsChanged'>> &
    Pick<ResourceCacheOptions<Value>, 'refsChanged'>;

  constructor(
    private readonly dispose: (value: Value) => void,
    options: ResourceCacheOptions<Value> = {},
  ) {
    this.options = {
      maxBytes: 33_554_432,
      maxEntries: 48,
      concurrency: 3,
      cancelUnused: false,
      mayLoad: async () => {},
      ...options,
    };
  }

  /** The value if it is loaded. It isn't held by that. */
  peek(scope: object, key: string): Value | undefined {
    const entry = this.scopes.get(scope)?.get(key);
    if (!entry?.loaded) return undefined;
    entry.used = ++this.tick;
    return entry.loaded.value;
  }

  /** Every key that is known in the scope, whatever has become of its load. */
  keys(scope: object): string[] {
    return [...(this.scopes.get(scope)?.keys() ?? [])];
  }

  /** Holds the value until `release`. What was asked for last is loaded first. */
  acquire(scope: object, key: string, load: LoadResource<Value>): { promise: Promise<Value>; release(): void } {
    const entry = this.entry(scope, key, load);
    entry.refs++;
    entry.used = ++this.tick;
    this.tellRefs(entry);
    const at = this.queue.indexOf(entry);
    if (at > 0) this.queue.unshift(...this.queue.splice(at, 1));
    this.pump();
    let isHeld = true;
    return {
      promise: entry.promise,
      release: () => {
        if (isHeld) this.release(entry);
        isHeld = false;
      },
    };
  }

  /** Loads a value that will be wanted soon, unless much else is waiting. */
  warm(scope: object, key: string, load: LoadResource<Value>): void {
    if (this.scopes.get(scope)?.has(key) || this.queue.length >= MOST_WARMING) return;
    this.entry(scope, key, load);
    this.pump();
  }

  /** Drops everything in the scope but these keys. */
  retain(scope: object, keys: ReadonlySet<string>): void {
    for (const entry of [...(this.scopes.get(scope)?.values() ?? [])]) {
      if (!keys.has(entry.key)) this.remove(entry);
    }
  }

  clear(scope: object): void {
    this.retain(scope, new Set());
  }

  discard(scope: object, key: string): void {
    const entry = this.scopes.get(scope)?.get(key);
    if (entry) this.remove(entry);
  }

  /** To be called when values have changed their size. */
  reweigh(): void {
    for (const entry of this.ready) this.weigh(entry);
    this.trim();
  }

  private entry(scope: object, key: string, load: LoadResource<Value>): Entry<Value> {
    const known = this.scopes.get(scope)?.get(key);
    if (known && !known.failed) return known;
    if (known) this.remove(known);
    const settle = {} as Entry<Value>['settle'];
    const promise = new Promise<Value>((resolve, reject) => Object.assign(settle, { resolve, reject }));
    // Whoever waits learns of a failure. Often nobody does.
    promise.catch(() => {});
    const entry: Entry<Value> = {
      scope,
      key,
      load,
      promise,
      settle,
      refs: 0,
      used: ++this.tick,
      removed: false,
      failed: false,
    };
    const entries = this.scopes.get(scope) ?? new Map<string, Entry<Value>>();
    this.scopes.set(scope, entries.set(key, entry));
    this.queue.push(entry);
    return entry;
  }

  private release(entry: Entry<Value>): void {
    entry.refs--;
    this.tellRefs(entry);
    if (entry.loaded && !entry.removed) this.weigh(entry);
    if (this.options.cancelUnused && entry.refs === 0 && !entry.loaded) this.remove(entry);
    this.trim();
  }

  private pump(): void {
    while (this.running < this.options.concurrency) {
      const entry = this.queue.shift();
      if (!entry) return;
      this.running++;
      void this.run(entry);
    }
  }

  private async run(entry: Entry<Value>): Promise<void> {
    let hasPlace = true;
    const makeRoom = () => {
      if (!hasPlace) return;
      hasPlace = false;
      this.running--;
      this.pump();
    };
    try {
      // Whoever starts a load first gets to know its promise.
      await this.options.mayLoad();
      if (entry.removed) throw unavailable();
      entry.controller = new AbortController();
      const value = await entry.load(entry.controller.signal, work => {
        makeRoom();
        return this.runLong(entry, work);
      });
      if (entry.removed) {
        this.dispose(value);
      } else {
        entry.loaded = { value, weight: 0 };
        this.ready.add(entry);
        this.weigh(entry);
        this.tellRefs(entry);
        entry.settle.resolve(value);
        this.trim();
      }
    } catch (error) {
      entry.failed = true;
      entry.settle.reject(error as Error);
    }
    makeRoom();
  }

  private async runLong<Result>(entry: Entry<Value>, work: () => Promise<Result>): Promise<Result> {
    const { scope } = entry;
    const waiting = this.longWork.get(scope) ?? new Map<Entry<Value>, () => void>();
    if (this.longWork.has(scope)) await new Promise<void>(begin => waiting.set(entry, begin));
    else this.longWork.set(scope, waiting);
    try {
      return await work();
    } finally {
      const [next] = [...waiting].sort(([one], [other]) => other.used - one.used);
      if (next) {
        const [latest, begin] = next;
        waiting.delete(latest);
        begin();
      } else this.longWork.delete(scope);
    }
  }

  private tellRefs({ loaded, refs }: Entry<Value>): void {
    if (loaded) this.options.refsChanged?.(loaded.value, refs);
  }

  private weigh({ loaded }: Entry<Value>): void {
    if (!loaded) return;
    this.readyBytes += loaded.value.bytes - loaded.weight;
    loaded.weight = loaded.value.bytes;
  }

  private remove(entry: Entry<Value>): void {
    if (entry.removed) return;
    entry.removed = true;
    entry.controller?.abort();
    const entries = this.scopes.get(entry.scope);
    entries?.delete(entry.key);
    if (entries?.size === 0) this.scopes.delete(entry.scope);
    const at = this.queue.indexOf(entry);
    if (at >= 0) this.queue.splice(at, 1);
    if (entry.loaded) {
      this.ready.delete(entry);
      this.readyBytes -= entry.loaded.weight;
      this.dispose(entry.loaded.value);
    } else {
      entry.settle.reject(unavailable());
    }
  }

  private trim(): void {
    const { maxBytes, maxEntries } = this.options;
    const isOver = () => this.readyBytes > maxBytes || this.ready.size > maxEntries;
    if (!isOver()) return;
    for (const entry of [...this.ready].filter(({ refs }) => refs === 0).sort((a, b) => a.used - b.used)) {
      if (!isOver()) return;
      this.remove(entry);
    }
  }
}
