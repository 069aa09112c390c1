import { isHex } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { getIdentity, nativeProfile, random } from '@/core/crypto/profile/native-profile';
import { keyValueStore } from '@/platform/key-value-store';
import { leaveSecureGroups } from '@/secure/protocol/chat/leaving-groups';
import { synchronizeSecureChats } from '@/secure/protocol/chat/synchronizing';
import { request } from '../service/request';
import { readAccount, readDeviceToken } from '../vault/account-record';
import { clearRecoveryExports } from '../vault/recovery-export';
import { derivePassword, requirePassword } from './password';

const SIGN_IN_FIRST = 'Сначала войдите в аккаунт.';

/**
 * Deletes the account on the server and all that this device holds of the profile. It can be repeated when no answer came, and
 * clears the device also when the account was deleted elsewhere.
 */
export async function deleteOwnAccount(password: string): Promise<void> {
  const account = await readAccount();
  const identity = await getIdentity();
  if (!account) throw new Error(SIGN_IN_FIRST);
  requirePassword(password);
  const token = await readDeviceToken(identity, account.url);
  if (token === undefined) throw new Error(SIGN_IN_FIRST);
  const { key, proof } = await derivePassword(password, account.salt);
  if (key !== account.key) throw new Error('Не подошёл логин или пароль.');

  const requestId = await deletionRequest(identity);
  const { publicKey } = identity;
  // What was written last still goes out, if it can.
  await synchronizeSecureChats(publicKey).catch(() => {});
  await leaveSecureGroups(publicKey);
  await request(account.url, 'delete', { publicKey, login: account.login, proof, requestId }, { token });
  // With the account its recovery key is worth nothing. Every start tries it again.
  await clearRecoveryExports().catch(() => {});
  await nativeProfile.signOut(true);
}

/** The same one for every try: a server may know a repeat by it, whose token has gone with the account. */
async function deletionRequest({ publicKey }: Identity): Promise<string> {
  const key = `roda.delete-request.v1:${publicKey}`;
  const stored = await keyValueStore.getItem(key);
  if (isHex(stored, 64)) return stored;
  const id = hex(random(32));
  await keyValueStore.setItem(key, id);
  return id;
}
