import { bytesToHex } from '@noble/ciphers/utils.js';
import { files } from './files';
import { randomBytes } from './random';

/**
 * An address in the cache folder that nobody else gets, with the ending of `name`. By its form a later run knows what a
 * killed one left there, and deletes it after a day. What is marked as shared isn't deleted earlier to make room.
 */
export function newCacheFile(name: string, mark: '' | 'share' = ''): string {
  const ending = /\.[0-9a-z]{1,8}$/.exec(name.toLowerCase())?.[0] ?? '';
  return `${files.cache}rivu-message-${Date.now()}-${mark}${bytesToHex(randomBytes(16))}${ending}`;
}

/** Copies a file there. When the disk fills up on the way, no half of it stays. */
export async function copyToCache(source: string, name: string, copy = files.copy): Promise<string> {
  const target = newCacheFile(name);
  try {
    await copy(source, target);
    return target;
  } catch (error) {
    await files.remove(target).catch(() => {});
    throw error;
  }
}
