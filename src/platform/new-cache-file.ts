import { bytesToHex } from '@noble/ciphers/utils.js';
import { files } from './files';
import { randomBytes } from './random';

/** An address in the cache folder that nobody else gets. It begins with `kind` and has the ending of `name`. */
export function newCacheFile(kind: string, name: string): string {
  const ending = /\.[0-9A-Za-z]{1,8}$/.exec(name)?.[0] ?? '';
  return `${files.cache}${kind}-${bytesToHex(randomBytes(16))}${ending}`;
}
