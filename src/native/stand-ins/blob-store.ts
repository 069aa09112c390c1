import type { BlobStoreModule } from '../media-module';
import { type BlobTable, blobTable } from './blob-table';

export function createBlobStore(table: BlobTable): Required<BlobStoreModule> {
  const getOrSet: BlobStoreModule['localBlobGetOrSet'] = (namespace, key, value) =>
    table.change(namespace, key, held =>
      held.kind === 'value' ? { answer: held.value } : { write: value, answer: value },
    );
  return {
    localBlobKeys: (namespace, prefix) => table.keys(namespace, prefix),
    localBlobGet: (namespace, key) => table.get(namespace, key),
    localBlobSet: table.put,
    async localBlobSetVerified(namespace, key, value, ticket) {
      await table.put(namespace, key, value);
      return { v: 1, namespace, key, ticket, utf16Length: value.length };
    },
    localBlobGetOrSet: getOrSet,
    async localBlobGetOrSetVerified(namespace, key, value, ticket) {
      const winner = await getOrSet(namespace, key, value);
      const receipt = { v: 1, namespace, key, ticket, utf16Length: winner.length } as const;
      return winner === value ? { ...receipt, kind: 'input' } : { ...receipt, kind: 'existing', value: winner };
    },
    localBlobRemove: (namespace, key) => table.put(namespace, key, null),
    localBlobRemovePrefix: (namespace, prefix) => table.removePrefix(namespace, prefix),
    localBlobImport: (namespace, key, legacyValue) =>
      table.change<Awaited<ReturnType<BlobStoreModule['localBlobImport']>>>(namespace, key, held => {
        if (held.kind === 'removed') return { answer: { kind: 'removed' } };
        if (held.kind === 'value') return { answer: held };
        return { write: legacyValue, answer: { kind: 'value', value: legacyValue } };
      }),
  };
}

export const blobStoreStandIn = createBlobStore(blobTable);
