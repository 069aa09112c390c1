import type { PackagedFile } from './packaged-file';

/** The page's own server delivers the file. */
export async function localFile(file: PackagedFile): Promise<string | null> {
  return String(file);
}
