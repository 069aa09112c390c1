/** `modified` is the number that the device reports, in milliseconds: it is compared for exact equality, never rounded. */
export type FileEntry = { uri: string; name: string; kind: 'file' | 'folder'; size: number; modified: number };

/**
 * The app's own folders. Addresses are texts: `cache` and `documents` end with "/", so `cache + 'a/b.txt'` names a file,
 * and a listing gives back the very same text. A name with characters that an address can't hold stands percent-encoded.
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
  append(uri: string, content: Uint8Array): Promise<void>;
  /** Copies a file over what stands at `to`, making the folders above it. */
  copy(from: string, to: string): Promise<void>;
  move(from: string, to: string): Promise<void>;
  makeFolder(uri: string): Promise<void>;
  /** A file, or a folder with all it holds. Nothing there is no error. */
  remove(uri: string): Promise<void>;
  freeSpace(): Promise<number>;
  /** An address that a player, a picture or a download link can open; in a browser it lives until `release`. */
  open(uri: string): Promise<{ url: string; release: () => void }>;
};
