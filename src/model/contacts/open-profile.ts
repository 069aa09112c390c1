import type { Identity } from '@/core/crypto/identity';
import { loadedIdentity } from '@/core/crypto/profile/native-profile';

export const PROFILE_CHANGED = 'Профиль изменился. Откройте его снова.';

/** Fails once the profile of `identity` is no longer the open one. Ask after every wait, right before the write. */
export function requireOpenProfile({ publicKey }: Identity): void {
  if (loadedIdentity()?.publicKey !== publicKey) throw new Error(PROFILE_CHANGED);
}
