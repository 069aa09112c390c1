import { inspectNativeIdentity } from '@/core/crypto/profile/native-profile';
import { isSignedOut } from '@/net/api/access/session';
import { registrationEmailPolicy } from '../service/confirmation';
import { request } from '../service/request';
import { readAccount, readDeviceToken } from '../vault/account-record';

/** Hands the recovery key to a server that lets people back in by a code from a letter alone. */
export async function prepareEmailOnlyRecovery(signal?: AbortSignal): Promise<void> {
  const account = await readAccount();
  if (!account?.recoveryKey) return;
  const { emailOnlyRecovery } = await registrationEmailPolicy();
  if (!emailOnlyRecovery || isSignedOut()) return;
  const identity = await inspectNativeIdentity();
  const current = await readAccount();
  if (!identity || current?.key !== account.key || current.recoveryKey !== account.recoveryKey) return;
  const token = await readDeviceToken(identity, account.url);
  if (token === undefined || signal?.aborted) return;
  await request(account.url, 'recovery-enable-email', { root: account.recoveryKey }, { token, signal });
}
