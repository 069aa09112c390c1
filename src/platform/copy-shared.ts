import { files } from './files';
import { newCacheFile } from './new-cache-file';
import type { SharedContent } from './shared-content';

/** Another app's file can be read only for a while, so it is copied at once. One that can't be read is left out. */
export async function copyShared(
  shared: readonly { source: string; name: string; mime: string }[],
): Promise<SharedContent['files']> {
  const folder = `${newCacheFile('shared', '')}/`;
  const copies: SharedContent['files'] = [];
  for (const [index, { source, name, mime }] of shared.entries()) {
    const uri = `${folder}${index}`;
    const copy = await files.copy(source, uri).then(
      () => files.info(uri),
      () => null,
    );
    if (copy) copies.push({ uri: copy.uri, name, mime, size: copy.size });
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
