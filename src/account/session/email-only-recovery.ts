import { getIdentity } from '@/core/crypto/profile/native-profile';
import { accountChanged } from '@/model/contacts/account-listeners';
import { registrationEmailPolicy } from '../service/confirmation';
import { request } from '../service/request';
import { readAccount, readDeviceToken } from '../vault/account-record';
import { noteSharedKey } from '../vault/vault-sync';

/**
 * Hands the recovery key to a server that lets people back in by a code from a letter alone. With the key the account's copy
 * opens, so the server gets it only from somebody who wants that, whatever its policy says.
 */
export async function prepareEmailOnlyRecovery(): Promise<void> {
  const account = await readAccount();
  const token = account && (await readDeviceToken(await getIdentity(), account.url));
  if (!account?.recoveryKey || token === undefined) throw new Error('Сначала войдите в аккаунт.');
  const { emailOnlyRecovery } = await registrationEmailPolicy();
  if (!emailOnlyRecovery) throw new Error('Сервер не хранит ключи восстановления.');
  await request(account.url, 'recovery-enable-email', { root: account.recoveryKey }, { token });
  await noteSharedKey(account.recoveryKey);
  accountChanged();
}
