import { canonicalAddress, namesOf } from './file-address';

// A browser's files as it holds them itself. Only the browser's own modules import this.

export const isNotFound = (error: unknown) => error instanceof DOMException && error.name === 'NotFoundError';
const otherKind = (error: unknown) => error instanceof DOMException && error.name === 'TypeMismatchError';

export const isOwnAddress = (uri: string) => uri.startsWith('file:');

let root: Promise<FileSystemDirectoryHandle> | undefined;

/** Asked for once: it comes from another process, and each photo and voice message that is shown needs it. */
function rootFolder(): Promise<FileSystemDirectoryHandle> {
  root ??= navigator.storage.getDirectory().catch(error => {
    root = undefined;
    throw error;
  });
  return root;
}

/** The folder that stands for these names in the browser's own file system; null when it is missing. */
export async function folderHandle(names: string[], create: boolean): Promise<FileSystemDirectoryHandle | null> {
  const name = names.at(-1);
  if (name === undefined) return rootFolder();
  const above = names.slice(0, -1);
  try {
    const folder = await (create ? folderHandle(above, true) : folderAbove(above));
    return (await folder?.getDirectoryHandle(name, { create })) ?? null;
  } catch (error) {
    if (isNotFound(error) || (!create && otherKind(error))) return null;
    throw error;
  }
}

const passed = new Map<string, FileSystemDirectoryHandle>();

/**
 * The folder in which something is looked for. Each step to it is a question to another process, and a row of a chat looks for
 * several files, so the way is gone once. A handle is no more than a path: when its folder has gone since, the look itself fails.
 */
async function folderAbove(names: string[]): Promise<FileSystemDirectoryHandle | null> {
  const path = names.join('/');
  const folder = passed.get(path) ?? (await folderHandle(names, false));
  if (folder) passed.set(path, folder);
  return folder;
}

export async function fileHandle(uri: string): Promise<FileSystemFileHandle | null> {
  const names = namesOf(uri);
  const name = names.pop();
  const folder = name ? await folderAbove(names) : null;
  try {
    return (await folder?.getFileHandle(name!)) ?? null;
  } catch (error) {
    if (isNotFound(error) || otherKind(error)) return null;
    throw error;
  }
}

/** What the user picked in this page, by the address that the app was given for it. */
const picked = new Map<string, File>();

/** The file keeps its name and is read where it lies, until the page ends. */
export function addressOfPicked(file: File): string {
  const uri = URL.createObjectURL(file);
  picked.set(uri, file);
  return uri;
}

/** Own addresses whose content lies elsewhere. */
export const borrowed = new Map<string, File | Blob>();

/** Own files that are read for long: how many do that, and what deletes the file once nobody does. */
const inUse = new Map<string, { readers: number; remove?: () => void }>();

/** A browser lets nobody read on in a file that is deleted. This one stays until the returned function is called. */
export function holdFile(uri: string): () => void {
  const address = canonicalAddress(uri);
  const use = inUse.get(address) ?? { readers: 0 };
  inUse.set(address, use);
  use.readers++;
  return () => {
    use.readers--;
    if (use.readers) return;
    inUse.delete(address);
    use.remove?.();
  };
}

/** Whether somebody holds the file: then `remove` is called when nobody does any more. */
export function removesLater(uri: string, remove: () => void): boolean {
  const use = inUse.get(canonicalAddress(uri));
  if (use) use.remove = remove;
  return use !== undefined;
}

/** The content at an address: an own file, or what the user picked (a blob of this page). */
export async function contentAt(uri: string): Promise<File | Blob | null> {
  if (isOwnAddress(uri))
    return borrowed.get(canonicalAddress(uri)) ?? (await (await fileHandle(uri))?.getFile()) ?? null;
  const file = picked.get(uri);
  if (file) return file;
  if (!/^(blob|data):/.test(uri)) return null;
  return await fetch(uri).then(
    response => response.blob(),
    () => null,
  );
}

export async function neededContent(uri: string): Promise<File | Blob> {
  const content = await contentAt(uri);
  if (!content) throw new Error('Файл не найден.');
  return content;
}
