import { Directory, File, FileMode, Paths } from 'expo-file-system';
import { copyAsync as copyStreamed } from 'expo-file-system/legacy';
import { canonicalAddress, folderOf, namesOf } from './file-address';

/** `modified` is the number that the device reports, in milliseconds: it is compared for exact equality, never rounded. */
export type FileEntry = { uri: string; name: string; kind: 'file' | 'folder'; size: number; modified: number };

/**
 * The app's own folders. Addresses are texts: `cache` and `documents` end with "/", so `cache + 'a/b.txt'` names a file,
 * and a listing gives back the very same text. A name with characters that an address can't hold stands percent-encoded.
 * What the user picked has an address of another kind: it can be looked at, read, opened and copied from.
 */
export type Files = {
  readonly cache: string;
  readonly documents: string;
  /** Null when nothing is there. The size of a folder is 0. */
  info(uri: string): Promise<FileEntry | null>;
  /** What stands directly in the folder; an empty list when the folder is missing. */
  list(folder: string): Promise<FileEntry[]>;
  /** Fails when the file is missing. `length` bytes from `start`, fewer at the end of the file. */
  read(uri: string, start?: number, length?: number): Promise<Uint8Array<ArrayBuffer>>;
  readText(uri: string): Promise<string>;
  /** Replaces the whole file and makes the folders above it. */
  write(uri: string, content: Uint8Array | string): Promise<void>;
  /** In a browser each call copies all that the file holds already: what grows large is written in few big pieces. */
  append(uri: string, content: Uint8Array): Promise<void>;
  /** Puts files one after the other into the file at `to`, without holding them in memory. */
  join(parts: readonly string[], to: string): Promise<void>;
  /** Copies a file over what stands at `to`, making the folders above it. */
  copy(from: string, to: string): Promise<void>;
  /**
   * Like `copy`, for what the user picked. A browser reads it where it lies: no time and no room for gigabytes, but the
   * address holds only as long as the page, and no listing names it.
   */
  borrow(from: string, to: string): Promise<void>;
  /**
   * Gives the address at which a later run finds what the user picked. What isn't the app's own is copied for that, to `to`.
   * For more than `most` bytes a browser gives nothing, and a phone the old address: it may still hold then.
   */
  keep(from: string, to: string, most: number): Promise<string | undefined>;
  /** Moves a file over what stands at `to`, making the folders above it. */
  move(from: string, to: string): Promise<void>;
  makeFolder(uri: string): Promise<void>;
  /** A file, or a folder with all it holds. Nothing there is no error. */
  remove(uri: string): Promise<void>;
  freeSpace(): Promise<number>;
  /** An address that a player, a picture or a download link can open; in a browser it lives until `release`. */
  open(uri: string): Promise<{ url: string; release: () => void }>;
};

const fileAt = (uri: string) => new File(canonicalAddress(uri).replace(/\/+$/, ''));
const folderAt = (uri: string) => new Directory(canonicalAddress(uri).replace(/\/*$/, '/'));

const nameOf = (uri: string) => (uri.startsWith('file:') ? (namesOf(uri).at(-1) ?? '') : (uri.split('/').at(-1) ?? ''));

function fileEntry(file: File): FileEntry {
  const uri = canonicalAddress(file.uri);
  return { uri, name: nameOf(uri), kind: 'file', size: file.size ?? 0, modified: file.modificationTime ?? 0 };
}

function folderEntry(folder: Directory): FileEntry {
  const uri = canonicalAddress(folder.uri).replace(/\/*$/, '/');
  return { uri, name: nameOf(uri), kind: 'folder', size: 0, modified: folder.info().modificationTime ?? 0 };
}

/** The file at `uri`, ready to be written over. */
function target(uri: string): File {
  folderAt(folderOf(canonicalAddress(uri))).create({ intermediates: true, idempotent: true });
  return fileAt(uri);
}

/** On a full disk the library writes a part of the bytes, and says nothing. */
function writeBytes(file: File, bytes: Uint8Array, append = false): void {
  const start = append ? (file.size ?? 0) : 0;
  file.write(bytes, { append });
  if (file.size !== start + bytes.length) throw new Error('No space left on device');
}

/** Java would hold what is longer several times over, in memory that is too small for that: it gets pieces. */
const LONG = 2 ** 22;

function readPieces(handle: ReturnType<File['open']>, length: number): Uint8Array<ArrayBuffer> {
  const content = new Uint8Array(length);
  let at = 0;
  while (at < length) {
    const piece = handle.readBytes(Math.min(length - at, LONG));
    // The file has become shorter meanwhile.
    if (!piece.length) return content.slice(0, at);
    content.set(piece, at);
    at += piece.length;
  }
  return content;
}

async function readLongText(uri: string, size: number): Promise<string> {
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  const pieces: string[] = [];
  for (let start = 0; start < size; start += LONG) {
    pieces.push(decoder.decode(await files.read(uri, start, LONG), { stream: true }));
  }
  return pieces.join('') + decoder.decode();
}

export const files: Files = {
  cache: canonicalAddress(Paths.cache.uri).replace(/\/*$/, '/'),
  documents: canonicalAddress(Paths.document.uri).replace(/\/*$/, '/'),
  async info(uri) {
    const file = fileAt(uri);
    if (file.exists) return fileEntry(file);
    if (!uri.startsWith('file:')) return null;
    const folder = folderAt(uri);
    return folder.exists ? folderEntry(folder) : null;
  },
  async list(uri) {
    const folder = folderAt(uri);
    if (!folder.exists) return [];
    return folder.list().map(entry => (entry instanceof Directory ? folderEntry(entry) : fileEntry(entry)));
  },
  async read(uri, start, length) {
    const file = fileAt(uri);
    const isWhole = start === undefined && length === undefined;
    // What other apps offer may have to be read at once.
    if (isWhole && (!uri.startsWith('file:') || (file.size ?? 0) <= LONG)) return await file.bytes();
    const handle = file.open(FileMode.ReadOnly);
    try {
      const from = start ?? 0;
      const left = Math.max(0, (handle.size ?? 0) - from);
      handle.offset = from;
      return readPieces(handle, Math.min(length ?? left, left));
    } finally {
      handle.close();
    }
  },
  async readText(uri) {
    const file = fileAt(uri);
    const size = file.size ?? 0;
    return size > LONG ? readLongText(uri, size) : file.text();
  },
  async write(uri, content) {
    if (typeof content !== 'string') writeBytes(target(uri), content);
    else if (content.length > LONG) writeBytes(target(uri), new TextEncoder().encode(content));
    else target(uri).write(content);
  },
  append: async (uri, content) => writeBytes(target(uri), content, true),
  async join(parts, to) {
    // Under a name of its own until all is there: a file is never half replaced.
    const joined = target(`${to}.joining`);
    joined.write('');
    for (const part of parts) writeBytes(joined, await fileAt(part).bytes(), true);
    await joined.move(target(to), { overwrite: true });
  },
  async copy(from, to) {
    if (canonicalAddress(from) === canonicalAddress(to)) return;
    const copy = target(to);
    await fileAt(from).copy(copy, { overwrite: true });
    // What another app makes up while it's read has no size: nothing of it was copied.
    if (from.startsWith('content:') && !copy.size) await copyStreamed({ from, to: copy.uri });
  },
  borrow: (from, to) => files.copy(from, to),
  async keep(from, to, most) {
    // The phone lets the app read it until that is swiped away, or the phone is started anew.
    if (from.startsWith('file:') || (fileAt(from).size ?? 0) > most) return from;
    await files.copy(from, to);
    return to;
  },
  async move(from, to) {
    if (canonicalAddress(from) !== canonicalAddress(to)) await fileAt(from).move(target(to), { overwrite: true });
  },
  makeFolder: async uri => folderAt(uri).create({ intermediates: true, idempotent: true }),
  async remove(uri) {
    const file = fileAt(uri);
    if (file.exists) return file.delete();
    const folder = folderAt(uri);
    if (folder.exists) folder.delete();
  },
  freeSpace: async () => Paths.availableDiskSpace,
  async open(uri) {
    const file = fileAt(uri);
    if (!file.exists) throw new Error('Файл не найден.');
    return { url: uri.startsWith('file:') ? canonicalAddress(uri) : uri, release: () => {} };
  },
};
