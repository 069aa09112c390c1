import { canonicalAddress, folderOf, namesOf } from './file-address';
import type { FileEntry, Files } from './files';

type Held = { content: Uint8Array<ArrayBuffer>; modified: number };

/**
 * Files for tests. `beforeWrite` sees each address before it changes; what it throws fails the call there.
 * `clock` gives the modification times, `free` is what `freeSpace` answers.
 */
export function createMemoryFiles(): Files & {
  readonly held: Map<string, Held>;
  beforeWrite?: (uri: string) => void;
  clock: () => number;
  free: number;
} {
  const held = new Map<string, Held>();
  const folders = new Set<string>();
  const asFolder = (uri: string) => canonicalAddress(uri).replace(/\/*$/, '/');
  const nameOf = (uri: string) => namesOf(uri).at(-1) ?? '';
  const entryOf = (uri: string, file: Held): FileEntry => ({
    uri,
    name: nameOf(uri),
    kind: 'file',
    size: file.content.length,
    modified: file.modified,
  });
  const folderEntry = (uri: string): FileEntry => ({ uri, name: nameOf(uri), kind: 'folder', size: 0, modified: 0 });
  const needed = (uri: string) => {
    const file = held.get(canonicalAddress(uri));
    if (!file) throw new Error('Файл не найден.');
    return file;
  };
  const addFolder = (folder: string) => {
    for (let uri = folder; namesOf(uri).length > 0; uri = folderOf(uri)) folders.add(uri);
  };
  const put = (uri: string, content: Uint8Array, modified = files.clock()) => {
    const address = canonicalAddress(uri);
    files.beforeWrite?.(address);
    if (folders.has(asFolder(uri))) throw new Error('A folder stands in the place of the file');
    addFolder(folderOf(address));
    held.set(address, { content: new Uint8Array(content), modified });
  };
  const files: ReturnType<typeof createMemoryFiles> = {
    held,
    clock: Date.now,
    free: 10 * 2 ** 30,
    cache: 'file:///cache/',
    documents: 'file:///documents/',
    async info(uri) {
      const file = held.get(canonicalAddress(uri));
      if (file) return entryOf(canonicalAddress(uri), file);
      return folders.has(asFolder(uri)) ? folderEntry(asFolder(uri)) : null;
    },
    async list(folder) {
      // Tests put the files of an earlier run into `held`.
      for (const uri of held.keys()) addFolder(folderOf(uri));
      const above = asFolder(folder);
      const inside = (uri: string) => uri !== above && folderOf(uri) === above;
      return [
        ...[...folders].filter(inside).map(folderEntry),
        ...[...held].filter(([uri]) => inside(uri)).map(([uri, file]) => entryOf(uri, file)),
      ];
    },
    read: async (uri, start = 0, length = Number.POSITIVE_INFINITY) => needed(uri).content.slice(start, start + length),
    readText: async uri => new TextDecoder().decode(needed(uri).content),
    write: async (uri, content) => put(uri, typeof content === 'string' ? new TextEncoder().encode(content) : content),
    async append(uri, content) {
      const before = held.get(canonicalAddress(uri))?.content ?? new Uint8Array();
      const joined = new Uint8Array(before.length + content.length);
      joined.set(before);
      joined.set(content, before.length);
      put(uri, joined);
    },
    async join(parts, to) {
      put(to, new Uint8Array(await new Blob(parts.map(part => needed(part).content)).arrayBuffer()));
    },
    copy: async (from, to) => put(to, needed(from).content),
    borrow: (from, to) => files.copy(from, to),
    async keep(from, to) {
      if (from.startsWith('file:')) return from;
      await files.copy(from, to);
      return to;
    },
    async move(from, to) {
      if (canonicalAddress(from) === canonicalAddress(to)) return;
      const file = needed(from);
      put(to, file.content, file.modified);
      held.delete(canonicalAddress(from));
    },
    makeFolder: async uri => addFolder(asFolder(uri)),
    async remove(uri) {
      const address = canonicalAddress(uri);
      files.beforeWrite?.(address);
      held.delete(address);
      for (const each of held.keys()) if (each.startsWith(asFolder(uri))) held.delete(each);
      for (const each of folders) if (each.startsWith(asFolder(uri))) folders.delete(each);
    },
    freeSpace: async () => files.free,
    async open(uri) {
      needed(uri);
      return { url: canonicalAddress(uri), release: () => {} };
    },
  };
  return files;
}

export const files = createMemoryFiles();
