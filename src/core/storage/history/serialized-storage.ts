import { createSerialQueue, type SerialQueue } from '@/basics/serial-queue';
import { keyValueStore } from '@/platform/key-value-store';
import { createPageMemory, readPersonalHistoryValue, writePersonalHistoryValue } from './history-pages';

/** Stored texts by key; null where nothing is stored. */
export type StoredTexts = ReadonlyMap<string, string | null>;

const MOST_ATTEMPTS = 4;
const GLOBAL_QUEUE = 'global';
const RESTLESS = 'Переписка изменилась во время сохранения. Повторите действие.';

const PERSONAL_KEY = /^roda\.history\.v1:([0-9a-f]{64}:[0-9a-f]{64}):(?:vps-relay|p2p-vps|p2p-offline)(?::|$)/;
const PERSONAL_DRAFT = /^roda\.composer-draft\.v1:([0-9a-f]{64}):personal:([0-9a-f]{64}):pending$/;
const GROUP_DRAFT = /^roda\.composer-draft\.v1:[0-9a-f]{64}:group:[0-9a-f]{32,64}:pending$/;

const writes = createSerialQueue();
const revocations = createSerialQueue();
const memory = createPageMemory();

/**
 * The one way to change a record that several asynchronous steps change: histories, contacts and drafts as well as letters.
 * Changes of one chat, whatever record of it they touch, follow each other; so do those of all records that belong to no
 * chat. Texts are stored as they are given.
 */
export const socialLetterStorage = {
  /** Not queued: it may see the state between two changes, never half of one. */
  async get(key: string): Promise<string | null> {
    return readPersonalHistoryValue(key, await keyValueStore.getItem(key));
  },

  /** Stores what `update` makes of the present text: null removes it, the same text writes nothing. */
  change(
    key: string,
    update: (current: string | null, read: StoredTexts) => string | null,
    readKeys: readonly string[] = [],
  ): Promise<void> {
    return enqueueWrite(key, async () => {
      for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
        const stored = await readTexts([key, ...readKeys]);
        const raw = stored.get(key) ?? null;
        const current = await readPersonalHistoryValue(key, raw, memory);
        const next = update(current, new Map(readKeys.map(readKey => [readKey, stored.get(readKey) ?? null])));
        if (next === current) return;
        if ((await writePersonalHistoryValue(key, raw, next, memory)) !== undefined) return;
      }
      throw new Error(RESTLESS);
    });
  },

  /**
   * `change` for an update that takes its time. When the record or one of the read keys changes meanwhile, whoever wrote
   * there, the update runs again on what is stored then. `check` runs between the steps: what it throws ends the change.
   */
  changeAsync(
    key: string,
    update: (current: string | null, read: StoredTexts) => Promise<string | null>,
    readKeys: readonly string[] | (() => readonly string[]) = [],
    check: () => void = () => {},
  ): Promise<void> {
    const snapshot = () => readTexts([key, ...(typeof readKeys === 'function' ? readKeys() : readKeys)]);
    return enqueueWrite(key, async () => {
      for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
        check();
        const before = await snapshot();
        const raw = before.get(key) ?? null;
        const current = await readPersonalHistoryValue(key, raw, memory);
        const next = await update(current, before);
        check();
        const after = await snapshot();
        check();
        if (!isSame(before, after)) continue;
        if (next === current) return;
        const written = await writePersonalHistoryValue(key, raw, next, memory);
        if (written === undefined) continue;
        const confirmed = await snapshot();
        check();
        if (isSame(new Map(after).set(key, written), confirmed)) return;
      }
      throw new Error(RESTLESS);
    });
  },

  /** Runs `work` in the place of one change of the key's chat. A change that `work` itself waits for would never begin. */
  inTurn<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    return enqueueWrite(key, work);
  },

  /** For small markers that must not wait behind the changes of their chat. It always writes, and sees stored texts only. */
  changeRevocation(key: string, update: (stored: string | null) => string | null): Promise<void> {
    return enqueueByKey(revocations, key, async () => {
      const next = update(await keyValueStore.getItem(key));
      if (next === null) await keyValueStore.removeItem(key);
      else await keyValueStore.setItem(key, next);
    });
  },

  /** Other processes have no way to report a change here: the listener is never called. */
  watch(_listener: () => void): () => void {
    return () => {};
  },
};

function enqueueWrite<Result>(key: string, operation: () => Promise<Result>): Promise<Result> {
  return enqueueByKey(writes, queueOf(key), operation);
}

function enqueueByKey<Result>(queue: SerialQueue, name: string, operation: () => Promise<Result>): Promise<Result> {
  return queue.run(name, operation);
}

function queueOf(key: string): string {
  if (key.startsWith('roda.group-history.v1:') || GROUP_DRAFT.test(key)) return key;
  const pair = PERSONAL_KEY.exec(key)?.[1] ?? PERSONAL_DRAFT.exec(key)?.slice(1).join(':');
  return pair ? `personal:${pair}` : GLOBAL_QUEUE;
}

async function readTexts(keys: readonly string[]): Promise<StoredTexts> {
  return new Map(await keyValueStore.multiGet([...new Set(keys)]));
}

function isSame(one: StoredTexts, other: StoredTexts): boolean {
  return one.size === other.size && [...one].every(([key, text]) => other.get(key) === text);
}
