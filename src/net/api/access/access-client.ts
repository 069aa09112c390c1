import { isHex } from '@/basics/record-checks';
import { createSingleFlight } from '@/basics/single-flight';
import { hex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { createProfileReadCache } from '@/core/crypto/profile/profile-read-cache';
import { serverAccessKey } from '@/core/crypto/profile/stored-keys';
import type { ConnectionMode } from '@/core/formats/connection-mode';
import { keyValueStore } from '@/platform/key-value-store';
import { ServerClient } from '../client/server-client';
import { deviceTokenKey, readSealedToken } from './device-token';
import { badgeInstallation } from './installation';
import { checkAccess, type ServerAccess, serverOrigin } from './server-access';
import { isSignedOut, requireSignedIn } from './session';

const PROFILE_CHANGED = 'Профиль изменился. Откройте чат снова.';
const UNREADABLE_TOKEN = 'Не удалось прочитать доступ этого устройства.';

const openings = createSingleFlight<string>();

// Every step of whoever receives looks anew whether they still hold.
const readAccess = createProfileReadCache((access: ServerAccess) => ({ ...access }));
const readToken = createProfileReadCache((token: string) => token);

/**
 * The profile's client of a server. Its first opening makes the device's token for that server, which the server then
 * knows the profile by: openings at the same time share it.
 */
export async function accessClient(address: string, mode: ConnectionMode, instance?: string): Promise<ServerClient> {
  requireSignedIn();
  if (mode === 'p2p-offline') throw new Error('В этом режиме подключение сервера запрещено.');
  const identity = await getIdentity();
  const key = deviceTokenKey(identity, serverOrigin(address));
  // Asked for together they take the device no longer than one.
  const [token, device] = await Promise.all([openings(key, () => openToken(key, identity)), badgeInstallation()]);
  return bind(new ServerClient(address, token, mode, instance), identity, device);
}

/** For those who must not join a server by themselves: fails unless the profile has a token there, and writes nothing of it. */
export async function existingAccessClient(address: string, mode: ConnectionMode): Promise<ServerClient> {
  requireSignedIn();
  if (mode === 'p2p-offline') throw new Error('В этом режиме подключение сервера запрещено.');
  const profile = leaseProfile(PROFILE_CHANGED);
  const identity = await profile.identity();
  const { sealed } = await profile.wait(readSealedToken(deviceTokenKey(identity, serverOrigin(address))));
  if (sealed === null) throw new Error('Не найден сохранённый доступ к серверу. Данные не изменены.');
  return bind(new ServerClient(address, unsealToken(sealed, identity), mode), identity, await badgeInstallation());
}

/** The server that the profile uses; nothing before it has chosen one. */
export async function loadAccess(): Promise<ServerAccess | undefined> {
  if (isSignedOut()) return undefined;
  const identity = await getIdentity();
  const stored = await keyValueStore.getItem(serverAccessKey(identity.publicKey));
  return stored === null ? undefined : readAccess(identity, stored, () => checkAccess(decryptLocal(stored, identity)));
}

/** Joins the server that a link names and makes it the profile's own. A failure leaves the former choice as it was. */
export async function prepareAccess(
  access: ServerAccess,
  mode: ConnectionMode,
  name = '',
  inviter?: string,
  receipt?: string,
): Promise<void> {
  const { url, invite, enrollment } = checkAccess(access);
  const profile = leaseProfile(PROFILE_CHANGED);
  const identity = await profile.identity();
  const client = await accessClient(url, mode);
  try {
    if (enrollment) await client.enroll(identity.publicKey, enrollment, name, inviter, receipt);
    else if (invite) await client.register(identity.publicKey, invite);
    else await client.inbox();
    profile.check();
    await keyValueStore.setItem(serverAccessKey(identity.publicKey), encryptLocal({ url }, identity, random));
  } finally {
    client.close();
  }
}

/** The invitation that the user shared last, so that it can be shared again: read without a value, removed with null. */
export async function pendingInvitation(mode: ConnectionMode, value?: unknown): Promise<unknown> {
  requireSignedIn();
  if (mode === 'p2p-offline') throw new Error('В этом режиме приглашения сервера запрещены.');
  const identity = await getIdentity();
  const key = `roda.pending-invitation.v1:${identity.publicKey}:${mode}`;
  if (value === null) return keyValueStore.removeItem(key);
  if (value !== undefined) return keyValueStore.setItem(key, encryptLocal(value, identity, random));
  const stored = await keyValueStore.getItem(key);
  return stored === null ? undefined : decryptLocal(stored, identity);
}

async function openToken(key: string, identity: Identity): Promise<string> {
  const { sealed, isExact } = await readSealedToken(key);
  const token = sealed === null ? hex(random(32)) : unsealToken(sealed, identity);
  requireSignedIn();
  if (!isExact) await keyValueStore.setItem(key, encryptLocal(token, identity, random));
  return token;
}

export function unsealToken(sealed: string, identity: Identity): string {
  return readToken(identity, sealed, () => {
    const token = decryptLocal(sealed, identity);
    if (!isHex(token, 64)) throw new Error(UNREADABLE_TOKEN);
    return token;
  });
}

function bind(client: ServerClient, identity: Identity, device: string): ServerClient {
  client.bindOutboundOwner(identity.publicKey);
  client.device = device;
  return client;
}
