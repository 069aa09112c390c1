import { getIdentity } from '@/core/crypto/profile/native-profile';
import type { ReceptionAccess } from '@/native/android-runtime';
import { loadAccess, unsealToken } from '@/net/api/access/access-client';
import { deviceTokenKey, readSealedToken } from '@/net/api/access/device-token';
import { serverOrigin } from '@/net/api/access/server-access';
import { requireSignedIn } from '@/net/api/access/session';

export type NativeBackgroundAccess = Omit<ReceptionAccess, 'language'>;

/** What the phone's service needs to receive for the profile; nothing while the profile has no server. */
export async function nativeBackgroundAccess(): Promise<NativeBackgroundAccess | undefined> {
  const access = await loadAccess();
  if (!access) return undefined;
  const identity = await getIdentity();
  const url = serverOrigin(access.url);
  const { sealed } = await readSealedToken(deviceTokenKey(identity, url));
  if (sealed === null) return undefined;
  const token = unsealToken(sealed, identity);
  requireSignedIn();
  return { url, token, owner: identity.publicKey };
}
