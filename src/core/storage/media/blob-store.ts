import { isExactRecord, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import { secureArchiveBlobPrefixes, secureArchiveKey } from '@/core/crypto/archive/archive-keys';
import { guardPairWrite, pairFromStorageKey } from '@/core/storage/history/pair-state';
import { type BlobNamespace, mediaModule } from '@/native/media-module';
import { keyValueStore } from '@/platform/key-value-store';
import { voiceBlobOwner } from './media-records';

/** One namespace of the device's blob store. The verified writes fail unless the device proves what it stored. */
export type NativeBlobs = {
  keys(prefix?: string): Promise<string[]>;
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  setVerified(key: string, value: string): Promise<void>;
  /** Gives what is stored afterwards: a value that is there wins over `value`. */
  getOrSetVerified(key: string, value: string): Promise<string>;
  remove(key: string): Promise<void>;
  removePrefix(prefix: string): Promise<void>;
  import(key: string, legacyValue: string): Promise<{ kind: 'value'; value: string } | { kind: 'removed' }>;
};

/** Where older versions kept the same values under the same keys. It shows only the keys that the namespace owns. */
export type LegacyBlobSource = {
  keys(prefix: string): Promise<string[]>;
  get(key: string): Promise<string | null>;
  remove(key: string): Promise<void>;
};

/**
 * What became of a legacy value: nothing was there; the key had been removed, so it must not come back; it is the stored
 * value now; or another value is stored and the legacy copy stays. `value` is what is stored after the step.
 */
export type LegacyBlobMigration = {
  kind: 'absent' | 'removed' | 'moved' | 'conflict';
  value: string | null;
  legacyRemoved: boolean;
};

/** Stops a long step by throwing. */
export type StepCheck = () => void;

/** Large texts by key. Operations of one key run in turn, and a removal by prefix takes everything begun before it along. */
export type LocalBlobStore = {
  keys(prefix?: string): Promise<string[]>;
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  /** Gives what is stored afterwards: a value that is there wins over `value`. */
  getOrSet(key: string, value: string): Promise<string>;
  remove(key: string): Promise<void>;
  removePrefix(prefix: string): Promise<void>;
  migrateLegacy(key: string, check?: StepCheck): Promise<LegacyBlobMigration>;
  legacyKeys(prefix?: string): Promise<string[]>;
  legacyValue(key: string): Promise<string | null>;
  /** Deletes the legacy copy if it still is `legacyValue` and `value` is what is stored. True when it was deleted. */
  finalizeLegacyCopy(key: string, legacyValue: string, value: string, check?: StepCheck): Promise<boolean>;
  /** True when `expected` was stored and `value` took its place. */
  replaceIfUnchanged(key: string, expected: string, value: string, check?: StepCheck): Promise<boolean>;
};

const UNVERIFIED = 'Не удалось проверить сохранённый файл.';
const UNVERIFIED_KEPT = 'Не удалось проверить сохранённый файл. Исходные данные сохранены.';

const proceed: StepCheck = () => {};
const forget = () => {};

export function createMigratingLocalBlobs(legacy: LegacyBlobSource, native: NativeBlobs): LocalBlobStore {
  const queue = createSerialQueue();
  const running = new Set<Promise<void>>();
  let barrier: Promise<void> = Promise.resolve();

  const settled = () => Promise.all([barrier, ...running]);

  function onKey<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
    const removal = barrier;
    const result = queue.run(key, async () => {
      await removal;
      return task();
    });
    const end = result.then(forget, forget).then(() => {
      running.delete(end);
    });
    running.add(end);
    return result;
  }

  /** Deletes the legacy copy unless it changed since it was read. */
  async function dropLegacy(key: string, captured: string, check: StepCheck): Promise<boolean> {
    check();
    const current = await legacy.get(key);
    check();
    if (current !== captured) return false;
    await legacy.remove(key);
    check();
    return true;
  }

  async function move(key: string, check: StepCheck): Promise<LegacyBlobMigration> {
    check();
    const old = await legacy.get(key);
    check();
    if (old === null) {
      const value = await native.get(key);
      check();
      return { kind: 'absent', value, legacyRemoved: false };
    }
    const imported = await native.import(key, old);
    check();
    if (imported.kind === 'removed') {
      return { kind: 'removed', value: null, legacyRemoved: await dropLegacy(key, old, check) };
    }
    const value = await native.get(key);
    check();
    if (value !== imported.value) throw new Error(UNVERIFIED_KEPT);
    if (value !== old) return { kind: 'conflict', value, legacyRemoved: false };
    return { kind: 'moved', value, legacyRemoved: await dropLegacy(key, old, check) };
  }

  async function read(key: string): Promise<string | null> {
    const value = await native.get(key);
    if (value !== null || (await legacy.get(key)) === null) return value;
    return (await move(key, proceed)).value;
  }

  return {
    async keys(prefix = '') {
      await settled();
      const [stored, old] = await Promise.all([native.keys(prefix), legacy.keys(prefix)]);
      return [...new Set([...stored, ...old])].sort();
    },
    get: key => onKey(key, () => read(key)),
    set: (key, value) =>
      onKey(key, async () => {
        const old = await legacy.get(key);
        await native.setVerified(key, value);
        if (old !== null) await dropLegacy(key, old, proceed);
      }),
    getOrSet: (key, value) =>
      onKey(key, async () => {
        const old = await legacy.get(key);
        if (old !== null) {
          const imported = await native.import(key, old);
          if (imported.kind === 'value') {
            const stored = await native.get(key);
            if (stored === null || stored !== imported.value) throw new Error(UNVERIFIED);
            if (stored === old) await dropLegacy(key, old, proceed);
            return stored;
          }
        }
        const winner = await native.getOrSetVerified(key, value);
        if (old !== null) await dropLegacy(key, old, proceed);
        return winner;
      }),
    remove: key =>
      onKey(key, async () => {
        // Nearly always there is none, and looking holds up nobody who writes.
        const old = await legacy.get(key);
        // The device remembers for good what was removed: of each message that is confirmed, if it were told of them all.
        if (old === null && !(await native.keys(key)).includes(key)) return;
        await native.remove(key);
        if (old !== null) await legacy.remove(key);
      }),
    removePrefix(prefix) {
      const result = settled().then(async () => {
        for (const key of await legacy.keys(prefix)) {
          // The blob store remembers the removal, so a copy left behind by a crash can't come back.
          await native.remove(key);
          await legacy.remove(key);
        }
        // Without such copies there is nothing to remember: the keys name people and messages.
        await native.removePrefix(prefix);
      });
      barrier = result.then(forget, forget);
      return result;
    },
    migrateLegacy: (key, check = proceed) => onKey(key, () => move(key, check)),
    legacyKeys: (prefix = '') => legacy.keys(prefix),
    legacyValue: key => legacy.get(key),
    finalizeLegacyCopy: (key, legacyValue, value, check = proceed) =>
      onKey(key, async () => {
        check();
        if ((await native.get(key)) !== value) return false;
        return dropLegacy(key, legacyValue, check);
      }),
    replaceIfUnchanged: (key, expected, value, check = proceed) =>
      onKey(key, async () => {
        check();
        const current = await read(key);
        check();
        if (current !== expected) return false;
        await native.set(key, value);
        check();
        const stored = await native.get(key);
        if (stored !== value) throw new Error(UNVERIFIED);
        check();
        return true;
      }),
  };
}

// Numbers the writes of all namespaces, so that a receipt can belong to one write only.
let tickets = 0;

function nextTicket(kind: 'write' | 'elect'): string {
  if (tickets >= Number.MAX_SAFE_INTEGER) throw new Error(UNVERIFIED);
  tickets += 1;
  return `${kind}-${tickets}`;
}

/** The device's blob store itself: without legacy values, turns or the guard of a contact's writes. */
export function nativeLocalBlobs(namespace: BlobNamespace): NativeBlobs {
  return {
    keys: async (prefix = '') => mediaModule().localBlobKeys(namespace, prefix),
    get: async key => (await mediaModule().localBlobGet(namespace, key)) ?? null,
    set: async (key, value) => mediaModule().localBlobSet(namespace, key, value),
    async setVerified(key, value) {
      const module = mediaModule();
      if (!module.localBlobSetVerified) {
        await module.localBlobSet(namespace, key, value);
        if ((await module.localBlobGet(namespace, key)) !== value) throw new Error(UNVERIFIED_KEPT);
        return;
      }
      const ticket = nextTicket('write');
      const receipt: unknown = await module.localBlobSetVerified(namespace, key, value, ticket);
      if (!isReceipt(receipt, [], { namespace, key, ticket, stored: value })) throw new Error(UNVERIFIED);
    },
    async getOrSetVerified(key, value) {
      const module = mediaModule();
      if (!module.localBlobGetOrSetVerified) {
        const winner: unknown = await module.localBlobGetOrSet(namespace, key, value);
        if (typeof winner !== 'string' || (await module.localBlobGet(namespace, key)) !== winner) {
          throw new Error(UNVERIFIED_KEPT);
        }
        return winner;
      }
      const ticket = nextTicket('elect');
      const receipt: unknown = await module.localBlobGetOrSetVerified(namespace, key, value, ticket);
      const write = { namespace, key, ticket };
      if (isReceipt(receipt, ['kind'], { ...write, stored: value }) && receipt.kind === 'input') return value;
      const existing = isRecord(receipt) ? receipt.value : undefined;
      if (
        typeof existing !== 'string' ||
        existing === value ||
        !isReceipt(receipt, ['kind', 'value'], { ...write, stored: existing }) ||
        receipt.kind !== 'existing'
      ) {
        throw new Error(UNVERIFIED);
      }
      return existing;
    },
    remove: async key => mediaModule().localBlobRemove(namespace, key),
    removePrefix: async prefix => mediaModule().localBlobRemovePrefix(namespace, prefix),
    import: async (key, legacyValue) => mediaModule().localBlobImport(namespace, key, legacyValue),
  };
}

function isReceipt(
  receipt: unknown,
  further: readonly string[],
  write: { namespace: BlobNamespace; key: string; ticket: string; stored: string },
): receipt is UnknownRecord {
  return (
    isExactRecord(receipt, ['v', 'namespace', 'key', 'ticket', 'utf16Length', ...further]) &&
    receipt.v === 1 &&
    receipt.namespace === write.namespace &&
    receipt.key === write.key &&
    receipt.ticket === write.ticket &&
    receipt.utf16Length === write.stored.length
  );
}

/** File parts and archive blobs. The ledgers of the archives share their prefixes, yet the key-value store is their home. */
function isAttachmentBlobKey(key: string): boolean {
  const [start, owner] = /^[^:]+:([0-9a-f]{64}):/.exec(key) ?? [];
  if (!start || !owner) return false;
  if (start === `file:${owner}:` || start === `group-file:${owner}:`) return true;
  return secureArchiveBlobPrefixes(owner).includes(start) && !secureArchiveKey(key, owner, 'ledger');
}

/** The values that older versions kept in the key-value store. */
function legacyBlobs(owns: (key: string) => boolean): LegacyBlobSource {
  return {
    keys: async prefix => (await keyValueStore.getKeys(prefix)).filter(owns),
    get: async key => (owns(key) ? keyValueStore.getItem(key) : null),
    remove: async key => {
      if (owns(key)) await keyValueStore.removeItem(key);
    },
  };
}

const adapters = {
  attachment: createMigratingLocalBlobs(legacyBlobs(isAttachmentBlobKey), nativeLocalBlobs('attachment')),
  voice: createMigratingLocalBlobs(
    legacyBlobs(key => voiceBlobOwner(key) !== null),
    nativeLocalBlobs('voice'),
  ),
};

/** The one store of a namespace: all callers share its turns. It writes for removed contacts too; see `attachmentBlobs`. */
export function nativeBlobAdapter(namespace: 'attachment' | 'voice'): LocalBlobStore {
  return adapters[namespace];
}

/** Undoes and fails a write that belongs to a contact who was removed meanwhile. Keys without a contact pass. */
function guardedByPair(store: LocalBlobStore, ownPrefix: string): LocalBlobStore {
  function guard<Result>(key: string, write: () => Promise<Result>): Promise<Result> {
    const pair = pairFromStorageKey(key);
    return pair ? guardPairWrite(pair.owner, pair.peer, write, () => store.remove(key)) : write();
  }
  return {
    ...store,
    keys: (prefix = ownPrefix) => store.keys(prefix),
    set: (key, value) => guard(key, () => store.set(key, value)),
    getOrSet: (key, value) => guard(key, () => store.getOrSet(key, value)),
  };
}

export const attachmentBlobs = guardedByPair(adapters.attachment, 'file:');
export const voiceBlobs = guardedByPair(adapters.voice, '');
