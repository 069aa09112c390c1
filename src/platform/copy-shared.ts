import { files } from './files';
import { newCacheFile } from './new-cache-file';
import type { SharedContent } from './shared-content';

/**
 * Whether an address names a file of another app: nobody must make this one send its own. The phone would decode the
 * provider's name, so it counts only when it is written plainly.
 */
export const isForeignFile = (address: string) => /^content:\/\/(\d+@)?(?!app\.rivu\.android)[\w.-]+\//i.test(address);

/** Another app's file can be read only for a while, so it is copied at once. One that can't be read is left out. */
export async function copyShared(
  shared: readonly { source: string; name: string; mime: string }[],
): Promise<SharedContent['files']> {
  const folder = `${newCacheFile('', 'share')}/`;
  const copies: SharedContent['files'] = [];
  for (const [index, { source, name, mime }] of shared.entries()) {
    const uri = `${folder}${index}`;
    try {
      await files.copy(source, uri);
      const copy = await files.info(uri);
      if (copy) copies.push({ uri: copy.uri, name, mime, size: copy.size });
    } catch {
      // A full disk leaves a part of it.
      await files.remove(uri).catch(() => {});
    }
  }
  return copies;
}

/** A name for a file that has only an address. Many addresses end with the real one. */
export function sharedName(address: string, mime: string): string {
  const last = address.slice(address.lastIndexOf('/') + 1);
  let name = last;
  try {
    name = decodeURIComponent(last);
  } catch {}
  name = name.slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf(':')) + 1);
  if (/[^.]\.[0-9A-Za-z]{1,8}$/.test(name)) return name;
  const [kind = 'file', subtype = ''] = mime.split('/');
  return /^[0-9a-z]{2,5}$/.test(subtype) ? `${kind}.${subtype}` : kind;
}
