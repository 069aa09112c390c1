import { isIntegerWithin } from '@/basics/record-checks';

export type TemporaryCacheKind = 'media' | 'story-cipher' | 'story-decoded';

/** A file or folder that is to be written. */
export type TemporaryCacheRequest = {
  /** The address of the file or folder, or any unique text until there is one. */
  key: string;
  kind: TemporaryCacheKind;
  bytes: number;
  /** When it is deleted, whoever uses it. */
  expires: number;
  /** Never deleted to make room. */
  preserveUntilExpiry?: boolean;
  /** Deletes the file or folder if it is still there. It must not wait for another removal of the same entry. */
  remove(): void | Promise<void>;
};

export type TemporaryCacheEntry = TemporaryCacheRequest & {
  /** The higher, the later it was used. */
  used: number;
  /** The writer and all pins: they keep it from being deleted to make room. */
  leases: number;
  writing: boolean;
};

export type TemporaryCacheReservation = {
  alive(): boolean;
  /** Records the written size, and the address where it is known only now. The writer's lease stays. */
  commit(bytes: number, key?: string): void;
  pin(): () => void;
  /** Gives the writer's lease back. */
  release(): void;
  /** Deletes what was written. */
  remove(): Promise<void>;
};

export type TemporaryCacheSnapshot = {
  bytes: number;
  decodedBytes: number;
  otherBytes: number;
  entries: Omit<TemporaryCacheEntry, 'remove'>[];
};

const NEVER = Number.POSITIVE_INFINITY;

/**
 * Keeps account of temporary files, so that they never take more than their share of the disk. Decoded stories have a
 * share of their own: neither group pushes the other out. Files are touched only through each entry's `remove`.
 */
export class TemporaryCacheBudget {
  private readonly entries = new Map<string, TemporaryCacheEntry>();
  /** Removals under way: until one has ended, nothing new may be written at that key. */
  private readonly removals = new Map<string, Promise<void>>();
  private readonly totals = { decoded: 0, other: 0 };
  private lastUse = 0;
  /** The earliest expiry of what isn't being written; unknown after that entry has gone. */
  private nextExpiry: number | undefined = NEVER;

  constructor(
    private readonly limitBytes = 2 ** 30,
    private readonly decodedReserveBytes = 2 ** 26,
    private readonly now: () => number = Date.now,
  ) {}

  /** Takes in what an earlier run left. A key that is known already stays as it is. */
  adopt(found: TemporaryCacheRequest): void {
    if (this.entries.has(found.key)) return;
    this.validate(found.bytes);
    this.insert({ ...found, used: ++this.lastUse, leases: 0, writing: false });
    this.expireNoLaterThan(found.expires);
  }

  /** Makes room and gives it to one writer, or gives nothing when there is none to be had. */
  async reserve(request: TemporaryCacheRequest): Promise<TemporaryCacheReservation | undefined> {
    const { key, kind, bytes, expires } = request;
    this.validate(bytes);
    if (bytes > this.limit(kind)) return undefined;
    await this.expire();
    // Others go on while files are deleted, so everything is looked at anew until all of it holds in one moment.
    for (;;) {
      const removal = this.removals.get(key);
      if (removal !== undefined) {
        await removal.catch(ignore);
        continue;
      }
      const existing = this.entries.get(key);
      const isTaken = existing && (existing.writing || existing.leases > 0 || existing.kind !== kind);
      if (isTaken || expires <= this.now()) return undefined;
      const more = bytes - (existing?.bytes ?? 0);
      if (!this.fits(kind, more)) {
        if (!(await this.room(kind, more, existing, true))) return undefined;
        continue;
      }
      // The new entry stands for the same file, which therefore isn't deleted.
      this.forget(key);
      const entry: TemporaryCacheEntry = { ...request, used: ++this.lastUse, leases: 1, writing: true };
      this.insert(entry);
      return this.reservationOf(entry);
    }
  }

  /** Keeps the entry from being deleted to make room, until the returned function is called. It still expires. */
  pin(key: string): () => void {
    const entry = this.entries.get(key);
    if (!entry) return ignore;
    entry.used = ++this.lastUse;
    return this.lease(entry);
  }

  touch(key: string): void {
    const entry = this.entries.get(key);
    if (entry) entry.used = ++this.lastUse;
  }

  /** Drops the entry without deleting anything. */
  forget(key: string): void {
    const entry = this.entries.get(key);
    if (!entry) return;
    this.entries.delete(key);
    this.totals[this.group(entry.kind)] -= entry.bytes;
    if (entry.expires === this.nextExpiry) this.nextExpiry = undefined;
  }

  async remove(key: string): Promise<void> {
    const entry = this.entries.get(key);
    if (entry) await this.erase(entry);
  }

  /** Deletes what has expired and brings both groups down to their limits, as far as unused entries allow. */
  async trim(): Promise<number> {
    const before = this.entries.size;
    await this.expire();
    await this.room('media', 0);
    await this.room('story-decoded', 0);
    return Math.max(0, before - this.entries.size);
  }

  /** What is kept without being in use, and what deletes just that. `isAwaited` names what will be used yet. */
  spare(isAwaited: (key: string) => boolean): { bytes: number; remove(): Promise<void> } {
    const spare = this.all(entry => isIdle(entry) && !isAwaited(entry.key));
    return {
      bytes: bytesOf(spare),
      remove: async () => {
        // What was taken into use meanwhile stays.
        for (const entry of spare) if (isIdle(entry)) await this.erase(entry);
      },
    };
  }

  /** Deletes what has expired. A file that can't be deleted keeps its room, and the next call tries again. */
  async expire(time = this.now()): Promise<void> {
    if (this.deadline() > time) return;
    for (const entry of [...this.entries.values()]) {
      if (!entry.writing && entry.expires <= time) await this.erase(entry).catch(ignore);
    }
  }

  /** When the next entry expires; infinity when none does. */
  deadline(): number {
    this.nextExpiry ??= this.all(entry => !entry.writing).reduce((time, { expires }) => Math.min(time, expires), NEVER);
    return this.nextExpiry;
  }

  unusedBytes(kind: TemporaryCacheKind): number {
    return Math.max(0, this.limit(kind) - this.charged(kind));
  }

  /** What one writer could get if everything unused were deleted. */
  async writableBytes(kind: TemporaryCacheKind): Promise<number> {
    await this.expire();
    const kept = this.all(entry => this.group(entry.kind) === this.group(kind) && !isIdle(entry));
    return Math.max(0, this.limit(kind) - bytesOf(kept));
  }

  usage(): { bytes: number; decodedBytes: number; limitBytes: number } {
    const { decoded, other } = this.totals;
    return { bytes: decoded + other, decodedBytes: decoded, limitBytes: this.limitBytes };
  }

  snapshot(): TemporaryCacheSnapshot {
    const { decoded, other } = this.totals;
    const entries = this.all(() => true).map(({ remove: _, ...entry }) => entry);
    return { bytes: bytesOf(entries), decodedBytes: decoded, otherBytes: other, entries };
  }

  private reservationOf(entry: TemporaryCacheEntry): TemporaryCacheReservation {
    const release = this.lease(entry, true);
    const alive = () => this.entries.get(entry.key) === entry && !this.removals.has(entry.key);
    return {
      alive,
      commit: (bytes, key = entry.key) => {
        this.validate(bytes);
        if (!alive() || entry.expires <= this.now()) throw new Error('Временный файл больше недоступен.');
        if (bytes > entry.bytes) throw new Error('Временный файл превысил зарезервированный размер.');
        if (key !== entry.key) {
          if (this.entries.has(key) || this.removals.has(key)) throw new Error('Temporary cache path already owned');
          this.entries.delete(entry.key);
          entry.key = key;
          this.entries.set(key, entry);
        }
        this.totals[this.group(entry.kind)] += bytes - entry.bytes;
        entry.bytes = bytes;
        entry.used = ++this.lastUse;
        entry.writing = false;
        this.expireNoLaterThan(entry.expires);
      },
      pin: () => this.pin(entry.key),
      release,
      remove: async () => {
        if (this.entries.get(entry.key) !== entry) return;
        release();
        entry.writing = false;
        this.expireNoLaterThan(entry.expires);
        await this.erase(entry);
      },
    };
  }

  /** Counts a lease, or takes over one that is counted already, and gives back what ends it. */
  private lease(entry: TemporaryCacheEntry, isCounted = false): () => void {
    if (!isCounted) entry.leases++;
    let isHeld = true;
    return () => {
      if (isHeld) entry.leases--;
      isHeld = false;
    };
  }

  /** Deletes unused entries of the group, least recently used first, until `bytes` more fit. */
  private async room(
    kind: TemporaryCacheKind,
    bytes: number,
    except?: TemporaryCacheEntry,
    strict = false,
  ): Promise<boolean> {
    const idle = this.all(entry => entry !== except && this.group(entry.kind) === this.group(kind) && isIdle(entry));
    // Strict: nothing is deleted in vain.
    if (strict && !this.fits(kind, bytes - bytesOf(idle))) return false;
    for (const entry of idle.sort((a, b) => a.used - b.used)) {
      if (this.fits(kind, bytes)) break;
      // A file that can't be deleted keeps its room. One that was taken into use meanwhile keeps its file.
      if (isIdle(entry)) await this.erase(entry).catch(ignore);
    }
    return this.fits(kind, bytes);
  }

  /** Deletes what the entry stands for and forgets it. When that fails, the entry stays. */
  private erase(entry: TemporaryCacheEntry): Promise<void> {
    const { key } = entry;
    if (this.entries.get(key) !== entry) return Promise.resolve();
    const running = this.removals.get(key);
    if (running !== undefined) return running;
    const removal = Promise.resolve()
      .then(() => entry.remove())
      .then(() => {
        // The removal may have forgotten its entry itself.
        if (this.entries.get(key) === entry) this.forget(key);
      })
      .finally(() => this.removals.delete(key));
    this.removals.set(key, removal);
    return removal;
  }

  private insert(entry: TemporaryCacheEntry): void {
    this.entries.set(entry.key, entry);
    this.totals[this.group(entry.kind)] += entry.bytes;
  }

  private expireNoLaterThan(time: number): void {
    if (this.nextExpiry !== undefined) this.nextExpiry = Math.min(this.nextExpiry, time);
  }

  private all(isWanted: (entry: TemporaryCacheEntry) => boolean): TemporaryCacheEntry[] {
    return [...this.entries.values()].filter(isWanted);
  }

  private fits(kind: TemporaryCacheKind, bytes: number): boolean {
    return this.charged(kind) + bytes <= this.limit(kind);
  }

  private group(kind: TemporaryCacheKind): 'decoded' | 'other' {
    return kind === 'story-decoded' ? 'decoded' : 'other';
  }

  private limit(kind: TemporaryCacheKind): number {
    return this.group(kind) === 'decoded' ? this.decodedReserveBytes : this.limitBytes - this.decodedReserveBytes;
  }

  private charged(kind: TemporaryCacheKind): number {
    return this.totals[this.group(kind)];
  }

  private validate(bytes: number): void {
    if (!isIntegerWithin(bytes, 0)) throw new Error('Invalid temporary cache size');
  }
}

function isIdle({ writing, leases, preserveUntilExpiry }: TemporaryCacheEntry): boolean {
  return !writing && leases === 0 && !preserveUntilExpiry;
}

function bytesOf(entries: readonly { bytes: number }[]): number {
  return entries.reduce((sum, { bytes }) => sum + bytes, 0);
}

function ignore(): void {}
