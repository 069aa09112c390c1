import { encodeBase64 } from '@/basics/base64';
import { files } from '@/platform/files';
import { randomBytes } from '@/platform/random';

/** A folder in the cache in which one backup is made. Whoever has it removes it with `cleanup`. */
export type BackupWorkspace = {
  readonly directory: string;
  write(bytes: Uint8Array): Promise<void>;
  /** Ends the file `name` and gives its address. */
  finish(name: string): Promise<string>;
  /** Never fails. */
  cleanup(): Promise<void>;
};

/** A browser copies the whole file for each addition to it, so it is put together from large pieces. */
const PIECE_BYTES = 4 * 2 ** 20;

export function backupWorkspace(): BackupWorkspace {
  const name = encodeBase64(randomBytes(9))
    .replace(/[^0-9A-Za-z]/g, '0')
    .toLowerCase();
  const directory = `${files.cache}rivu-backup-${Date.now()}-${name}/`;
  const pieces: string[] = [];
  let waiting: Uint8Array[] = [];
  let size = 0;

  async function flush(): Promise<void> {
    if (size === 0) return;
    const piece = new Uint8Array(size);
    let at = 0;
    for (const bytes of waiting) {
      piece.set(bytes, at);
      at += bytes.length;
    }
    [waiting, size] = [[], 0];
    const uri = `${directory}${pieces.length + 1}.part`;
    pieces.push(uri);
    await files.write(uri, piece);
  }

  return {
    directory,
    async write(bytes) {
      waiting.push(bytes);
      size += bytes.length;
      if (size >= PIECE_BYTES) await flush();
    },
    async finish(name) {
      await flush();
      const uri = directory + name;
      await files.join(pieces, uri);
      for (const piece of pieces) await files.remove(piece);
      return uri;
    },
    cleanup: () => files.remove(directory).catch(() => {}),
  };
}
