import { createListeners } from '@/basics/listeners';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { isJpegPhoto } from '@/core/formats/jpeg-photo';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { randomBytes } from '@/platform/random';

const changes = createListeners();
/** Called after every change of any wallpaper. */
export const watchChatWallpapers = changes.add;

/** "default" for all chats, "peer:" and a contact's key for one. Groups keep theirs on the server. */
export type WallpaperScope = 'default' | `peer:${string}` | `group:${string}`;

const keyOf = (owner: string, scope: WallpaperScope) => `roda.chat-wallpaper.v1:${owner}:${scope}`;

/** A photo as a data URL; the empty text for none. */
export function validateChatWallpaper(value: unknown): string {
  if (!isJpegPhoto(value)) throw new Error('Неверные обои чата.');
  return value;
}

export async function readChatWallpaper(owner: string, scope: WallpaperScope): Promise<string> {
  const identity = await getIdentity();
  if (identity.publicKey !== owner) return '';
  const stored = await socialLetterStorage.get(keyOf(owner, scope));
  return stored === null ? '' : validateChatWallpaper(decryptLocal(stored, identity));
}

export async function saveChatWallpaper(owner: string, scope: WallpaperScope, value: string): Promise<void> {
  const identity = await getIdentity();
  if (identity.publicKey !== owner) throw new Error('Профиль изменился. Откройте чат снова.');
  const sealed = encryptLocal(validateChatWallpaper(value), identity, randomBytes);
  await socialLetterStorage.change(keyOf(owner, scope), () => sealed);
  changes.notify();
}
