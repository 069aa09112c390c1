import { folderHandle } from './file-content';

/** What the types of a page don't have. */
type Draft = FileSystemFileHandle & {
  createSyncAccessHandle(): Promise<{
    truncate(size: number): void;
    write(content: Uint8Array): number;
    close(): void;
  }>;
  move(folder: FileSystemDirectoryHandle, name: string): Promise<void>;
};

/**
 * Writes a file that shows only once it is whole, also where a browser has no `createWritable`, as Safari before 26. Works
 * inside a Web Worker alone.
 */
export async function writeByDraft(folder: string[], name: string, content: ReadableStream<Uint8Array>): Promise<void> {
  const place = (await folderHandle(folder, true))!;
  // As browsers call theirs: whoever lists the folder deletes what a run that was killed has left.
  const draft = (await place.getFileHandle(`${name}.crswap`, { create: true })) as Draft;
  try {
    const access = await draft.createSyncAccessHandle();
    try {
      access.truncate(0);
      const reader = content.getReader();
      for (let { done, value } = await reader.read(); !done; { done, value } = await reader.read()) {
        access.write(value!);
      }
    } finally {
      access.close();
    }
    await draft.move(place, name);
  } catch (error) {
    await place.removeEntry(draft.name).catch(() => {});
    throw error;
  }
}

export const fileJobs = {
  write: (folder: string[], name: string, content: Blob) => writeByDraft(folder, name, content.stream()),
};
