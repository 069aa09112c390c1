import { isHex, isRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { accountKey, serverAccessKey } from '@/core/crypto/profile/stored-keys';
import { deviceTokenKey, readSealedToken } from '@/net/api/access/device-token';
import { checkAccess, serverOrigin } from '@/net/api/access/server-access';
import { ServerClient } from '@/net/api/client/server-client';
import { keyValueStore } from '@/platform/key-value-store';

/**
 * A client by what the profile's records say of its server and token; nothing without them. It also serves a profile that
 * isn't signed in yet, whose requests would be refused.
 */
export async function openStoredRelay(identity: Identity): Promise<ServerClient | undefined> {
  const { publicKey } = identity;
  const access =
    (await keyValueStore.getItem(serverAccessKey(publicKey))) ?? (await keyValueStore.getItem(accountKey(publicKey)));
  if (access === null) return undefined;
  const stored = decryptLocal(access, identity);
  // An account record has much else beside its server.
  const origin = serverOrigin(checkAccess(isRecord(stored) ? { url: stored.url } : stored).url);

  const { sealed } = await readSealedToken(deviceTokenKey(identity, origin));
  if (sealed === null) return undefined;
  const token = decryptLocal(sealed, identity);
  if (!isHex(token, 64)) throw new Error('SECURE_PROFILE_AUTH_INVALID');
  const client = new ServerClient(origin, token, 'vps-relay');
  client.bindOutboundOwner(publicKey);
  return client;
}
