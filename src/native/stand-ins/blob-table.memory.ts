import type { BlobTable } from './blob-table';

/** Texts by `namespace key`; null for a removed key. */
export function createMemoryBlobTable(): BlobTable & { held: Map<string, string | null> } {
  const held = new Map<string, string | null>();
  return {
    held,
    get: async (namespace, key) => held.get(`${namespace} ${key}`) ?? null,
    keys: async (namespace, prefix) =>
      [...held]
        .filter(([name, value]) => value !== null && name.startsWith(`${namespace} ${prefix}`))
        .map(([name]) => name.slice(namespace.length + 1)),
    async put(namespace, key, text) {
      held.set(`${namespace} ${key}`, text);
    },
    async change(namespace, key, decide) {
      const value = held.get(`${namespace} ${key}`);
      const { write, answer } = decide(
        value === undefined ? { kind: 'absent' } : value === null ? { kind: 'removed' } : { kind: 'value', value },
      );
      if (write !== undefined) held.set(`${namespace} ${key}`, write);
      return answer;
    },
    async write(namespace, changes, [known, text]) {
      if (held.get(`${namespace} ${known}`) !== text) return false;
      for (const [key, value] of changes) {
        if (value === null) held.delete(`${namespace} ${key}`);
        else held.set(`${namespace} ${key}`, value);
      }
      return true;
    },
    async removePrefix(namespace, prefix) {
      for (const name of held.keys()) if (name.startsWith(`${namespace} ${prefix}`)) held.delete(name);
    },
  };
}

export const blobTable = createMemoryBlobTable();
