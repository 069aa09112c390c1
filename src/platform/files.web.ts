import { createSerialQueue } from '@/basics/serial-queue';
import { createWorkerCalls } from '@/basics/worker-calls';
import { canonicalAddress, namesOf } from './file-address';
import {
  borrowed,
  contentAt,
  fileHandle,
  folderHandle,
  isOwnAddress as isOwn,
  neededContent as needed,
  isNotFound as notFound,
  removesLater,
} from './file-content';
import type { fileJobs } from './file-draft';
import type { FileEntry, Files } from './files';
import { stored } from './full-disk';

const changes = createSerialQueue();

const callWorker = createWorkerCalls<typeof fileJobs>(
  () => new Worker(new URL('./file-worker', location.href)),
  'The file worker failed',
);

/** A picture that has just gone from the page may still be fetched by the browser. */
const LATE_FETCH_MS = 10_000;

/** One change at a time: the browser refuses to delete a folder while anything in it is written or deleted. */
function change(work: () => Promise<void>): Promise<void> {
  return stored(changes.run('files', work));
}

async function put(uri: string, content: Blob | Uint8Array | string, append = false): Promise<void> {
  borrowed.delete(canonicalAddress(uri));
  const names = namesOf(uri);
  const name = names.pop();
  const folder = name && names.length ? await folderHandle(names, true) : null;
  if (!folder || !name) throw new Error('Invalid file address');
  const isNew = !(await fileHandle(uri));
  const handle = await folder.getFileHandle(name, { create: true });
  try {
    if ('createWritable' in handle) await replace(handle, content, append);
    else {
      const parts = append ? [await (handle as FileSystemFileHandle).getFile(), content] : [content];
      await callWorker('write', names, name, new Blob(parts as BlobPart[]));
    }
  } catch (error) {
    // An empty one would pass for a file that was written.
    if (isNew) await folder.removeEntry(name).catch(() => {});
    throw error;
  }
}

/** What is written shows only with `close`: a file is never half replaced. */
async function replace(file: FileSystemFileHandle, content: Blob | Uint8Array | string, append: boolean) {
  const writer = await file.createWritable({ keepExistingData: append });
  try {
    if (append) await writer.seek((await file.getFile()).size);
    // Of a view Safari writes all the memory behind it.
    const isView = content instanceof Uint8Array && content.length < content.buffer.byteLength;
    await writer.write((isView ? content.slice() : content) as FileSystemWriteChunkType);
    await writer.close();
  } catch (error) {
    await writer.abort().catch(() => {});
    throw error;
  }
}

/** The browser's own file for what is written to one of these names and not closed yet. */
function isUnfinished(name: string, names: ReadonlyMap<string, unknown>): boolean {
  const [end, number = ''] = /(\.\d+)?\.crswap$/.exec(name) ?? [];
  if (!end) return false;
  const start = name.slice(0, -end.length);
  return names.has(start) || names.has(start + number);
}

function fileEntry(uri: string, content: File | Blob): FileEntry {
  const name = isOwn(uri) ? namesOf(uri).at(-1)! : (uri.split('/').at(-1) ?? '');
  const modified = content instanceof File ? content.lastModified : 0;
  return { uri: canonicalAddress(uri), name, kind: 'file', size: content.size, modified };
}

const folderEntry = (uri: string): FileEntry => ({
  uri: canonicalAddress(uri).replace(/\/*$/, '/'),
  name: namesOf(uri).at(-1) ?? '',
  kind: 'folder',
  size: 0,
  modified: 0,
});

async function remove(uri: string): Promise<void> {
  borrowed.delete(canonicalAddress(uri));
  const names = namesOf(uri);
  const name = names.pop();
  if (!name) throw new Error('Invalid file address');
  const folder = await folderHandle(names, false);
  await folder?.removeEntry(name, { recursive: true }).catch((error: unknown) => {
    if (!notFound(error)) throw error;
  });
}

export const files: Files = {
  cache: 'file:///cache/',
  documents: 'file:///documents/',
  async info(uri) {
    const content = await contentAt(uri);
    if (content) return fileEntry(uri, content);
    return isOwn(uri) && (await folderHandle(namesOf(uri), false)) ? folderEntry(uri) : null;
  },
  async list(uri) {
    const folder = await folderHandle(namesOf(uri), false);
    if (!folder) return [];
    const above = folderEntry(uri).uri;
    const handles = new Map<string, FileSystemHandle>();
    for await (const [name, handle] of folder.entries()) handles.set(name, handle);
    const found: FileEntry[] = [];
    for (const [name, handle] of handles) {
      if (isUnfinished(name, handles)) {
        // Once the writes under way have ended it is still there only if a run was killed: nobody else would delete it.
        void change(() => folder.removeEntry(name)).catch(() => {});
        continue;
      }
      const address = above + encodeURIComponent(name);
      if (handle.kind === 'directory') found.push(folderEntry(address));
      else {
        // A file may go while the folder is being read.
        const content = await (handle as FileSystemFileHandle).getFile().catch(() => null);
        if (content) found.push(fileEntry(address, content));
      }
    }
    return found;
  },
  async read(uri, start = 0, length) {
    const content = await needed(uri);
    const part = start || length !== undefined ? content.slice(start, length && start + length) : content;
    return new Uint8Array(await part.arrayBuffer());
  },
  readText: async uri => (await needed(uri)).text(),
  write: (uri, content) => change(() => put(uri, content)),
  append: (uri, content) => change(() => put(uri, content, true)),
  join: (parts, to) => change(async () => put(to, new Blob(await Promise.all(parts.map(needed))))),
  copy: (from, to) =>
    change(async () => {
      if (canonicalAddress(from) !== canonicalAddress(to)) await put(to, await needed(from));
    }),
  async borrow(from, to) {
    borrowed.set(canonicalAddress(to), await needed(from));
  },
  async keep(from, to, most) {
    if (isOwn(from) && !borrowed.has(canonicalAddress(from))) return from;
    if ((await needed(from)).size > most) return undefined;
    await files.copy(from, to);
    return to;
  },
  move: (from, to) =>
    change(async () => {
      if (canonicalAddress(from) === canonicalAddress(to)) return;
      await put(to, await needed(from));
      await remove(from);
    }),
  makeFolder: uri =>
    change(async () => {
      await folderHandle(namesOf(uri), true);
    }),
  async remove(uri) {
    if (!removesLater(uri, () => void files.remove(uri).catch(() => {}))) await change(() => remove(uri));
  },
  async freeSpace() {
    const { quota = 0, usage = 0 } = await navigator.storage.estimate();
    return Math.max(0, quota - usage);
  },
  async open(uri) {
    if (!isOwn(uri)) return { url: uri, release: () => {} };
    const url = URL.createObjectURL(await needed(uri));
    return { url, release: () => void setTimeout(() => URL.revokeObjectURL(url), LATE_FETCH_MS) };
  },
};
