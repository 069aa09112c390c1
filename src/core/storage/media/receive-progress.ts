import { quietly } from '@/basics/quietly';
import { isIntegerWithin } from '@/basics/record-checks';

/** "waiting": nothing has come yet, since the sender isn't ready. "verifying": all bytes are there and are being checked. */
export type MediaReceivePhase = 'receiving' | 'waiting' | 'verifying' | 'complete' | 'failed';

export type MediaReceiveSnapshot = {
  phase: MediaReceivePhase;
  received: number;
  /** 0 when the size isn't known. */
  total: number;
  /** Whole, and 100 only when the phase is "complete". */
  percent: number;
};

/** Group messages have an author. */
export type MediaReceiveReference = { from: string; author?: string; id: string };

/** What a downloader reports. After `finish` or `fail` nothing has an effect any more. */
export type MediaReceiveHandle = {
  /** Lowers the total when the real size turns out smaller than announced. */
  setTotal(bytes: number): void;
  waiting(): void;
  /** Counts each part once. */
  part(index: number, bytes: number): void;
  verifying(): void;
  finish(): void;
  fail(): void;
};

type Entry = { sequence: number; value: MediaReceiveSnapshot };
type Observer = { changed: () => void; snapshot: (value: MediaReceiveSnapshot) => void; entry?: Entry };
type Progresses = { entries: Map<string, Entry>; observers: Map<string, Set<Observer>>; lastSequence: number };

const MOST_ENTRIES = 64;
const byOwner = new WeakMap<object, Progresses>();

function progressesOf(owner: object): Progresses {
  let held = byOwner.get(owner);
  if (!held) {
    held = { entries: new Map(), observers: new Map(), lastSequence: 0 };
    byOwner.set(owner, held);
  }
  return held;
}

export function receiveMediaKey({ from, author, id }: MediaReceiveReference): string {
  return JSON.stringify([from, author ?? '', id]);
}

export function readMediaReceiveProgress(
  owner: object | undefined,
  reference: MediaReceiveReference,
): MediaReceiveSnapshot | undefined {
  return owner && byOwner.get(owner)?.entries.get(receiveMediaKey(reference))?.value;
}

/**
 * Hands each new value to `snapshot` and then calls `changed`; a value that is there already comes at once.
 * The observer stays with the message: a retry goes on where the last attempt was shown.
 */
export function observeMediaReceiveProgress(
  owner: object | undefined,
  reference: MediaReceiveReference,
  changed: () => void,
  snapshot: (value: MediaReceiveSnapshot) => void,
): () => void {
  if (!owner) return () => {};
  const { entries, observers } = progressesOf(owner);
  const key = receiveMediaKey(reference);
  const others = observers.get(key) ?? new Set();
  observers.set(key, others);
  // An entry that was dropped from the map may still be followed by those who came before.
  const followed = [entries.get(key), ...[...others].map(({ entry }) => entry)].filter(entry => entry !== undefined);
  const entry = followed.sort((a, b) => b.sequence - a.sequence)[0];
  const observer: Observer = { changed, snapshot, entry };
  others.add(observer);
  if (entry) snapshot(entry.value);
  return () => {
    observer.entry = undefined;
    others.delete(observer);
    if (others.size === 0 && observers.get(key) === others) observers.delete(key);
  };
}

/** Starts anew for the message: an earlier handle of it can no longer change what is shown. */
export function beginMediaReceiveProgress(
  owner: object,
  reference: MediaReceiveReference,
  totalBytes: number,
  partCount: number,
): MediaReceiveHandle {
  const progresses = progressesOf(owner);
  const { entries, observers } = progresses;
  const key = receiveMediaKey(reference);
  const hasSize = isIntegerWithin(totalBytes, 1) && isIntegerWithin(partCount, 1, totalBytes);
  const entry: Entry = {
    sequence: ++progresses.lastSequence,
    value: { phase: 'receiving', received: 0, total: hasSize ? totalBytes : 0, percent: 0 },
  };
  entries.delete(key);
  entries.set(key, entry);
  for (const observer of observers.get(key) ?? []) observer.entry = entry;
  for (const oldest of entries.keys()) {
    if (entries.size <= MOST_ENTRIES) break;
    entries.delete(oldest);
  }

  const notify = () => {
    const following = [...(observers.get(key) ?? [])].filter(observer => observer.entry === entry);
    for (const { snapshot } of following) void quietly(() => snapshot(entry.value));
    for (const { changed } of following) void quietly(changed);
  };
  const publish = (change: Partial<MediaReceiveSnapshot>) => {
    const current = entries.get(key);
    if (current && current !== entry) return;
    const before = entry.value;
    const next = { ...before, ...change };
    next.percent = next.phase === 'complete' ? 100 : percentOf(next);
    entry.value = next;
    if (next.phase !== before.phase || next.percent !== before.percent) notify();
  };
  notify();

  const counted = new Set<number>();
  let hasEnded = false;
  const whileOpen = <Values extends unknown[]>(report: (...values: Values) => void) => {
    return (...values: Values) => {
      if (!hasEnded) report(...values);
    };
  };
  const end = (change: Partial<MediaReceiveSnapshot>) => {
    hasEnded = true;
    publish(change);
  };
  return {
    setTotal: whileOpen(bytes => {
      const { received, total } = entry.value;
      if (hasSize && isIntegerWithin(bytes, Math.max(1, received), total - 1)) publish({ total: bytes });
    }),
    waiting: whileOpen(() => {
      if (entry.value.received === 0) publish({ phase: 'waiting' });
    }),
    part: whileOpen((index, bytes) => {
      const { received, total } = entry.value;
      const isNew = isIntegerWithin(index, 0, partCount - 1) && !counted.has(index);
      if (!hasSize || !isNew || !isIntegerWithin(bytes, 1, total - received)) return;
      counted.add(index);
      const sum = received + bytes;
      publish({ phase: sum === total ? 'verifying' : 'receiving', received: sum });
    }),
    verifying: whileOpen(() => publish({ phase: 'verifying' })),
    finish: whileOpen(() => end({ phase: 'complete', received: entry.value.total })),
    fail: whileOpen(() => end({ phase: 'failed' })),
  };
}

function percentOf({ received, total }: MediaReceiveSnapshot): number {
  return total === 0 ? 0 : Math.min(99, Math.floor((received / total) * 100));
}
