import { hex } from '@/core/crypto/codecs';
import { inspectNativeIdentity, random } from '@/core/crypto/profile/native-profile';
import { accountChanged } from '@/model/contacts/account-listeners';
import type { EmailRecovery } from '../service/confirmation';
import { nativeServerOrigin } from '../service/origin';
import { type AccountOperation, request } from '../service/request';
import { readAccount } from '../vault/account-record';
import { normalizeRecoveryKey, recoveryProof, unwrapRecoveryKey, wrapRecoveryKey } from '../vault/recovery-key';
import { openAccountVault, readVault, seal, unseal } from '../vault/vault';
import { derivePassword, makeSalt, requireNewPassword } from './password';
import { signIn } from './sign-in';

/** Gives the account a new password and signs in with it. The typed key counts only where no other is known. */
export async function resetRecoveredPassword(
  verified: EmailRecovery,
  typedKey: string,
  newPassword: string,
): Promise<void> {
  requireNewPassword(newPassword);
  const knownKey = await requireOwnAccount(verified);
  const recoveryKey = normalizeRecoveryKey(verified.emailRecoveryRoot || knownKey || typedKey);

  /** Nothing when the new password already holds: the answer to this request, or to an earlier try, was lost on its way. */
  const ask = (operation: AccountOperation, body: object) =>
    request(nativeServerOrigin(), operation, body).catch(async failure => {
      await signIn(verified.login, newPassword).catch(() => {
        throw failure;
      });
      return undefined;
    });

  const held = await ask('recovery-read', { token: verified.token });
  if (!held) return;
  const login = String(held.login);
  const publicKey = String(held.publicKey);
  const { origin, value: accountKey } = await openAccountVault(nativeServerOrigin(), origin =>
    unwrapRecoveryKey(recoveryKey, held.recoveryVault, { origin, login, publicKey }),
  );
  const text = await unseal(held.vault, { key: accountKey, url: origin, login });
  const vault = readVault(text, publicKey, origin);
  if (vault.recoveryKey !== recoveryKey) throw new Error('Копия не соответствует аккаунту. Данные не заменены.');

  // Whoever has the old password has the old token as well.
  vault.token = hex(random(32));
  const salt = makeSalt();
  const { key, proof } = await derivePassword(newPassword, salt);
  const isReset = await ask('recovery-reset', {
    recoveryToken: verified.token,
    recoveryProof: await recoveryProof(recoveryKey),
    revision: held.revision,
    salt,
    proof,
    token: vault.token,
    vault: await seal(JSON.stringify(vault), { key, url: origin, login }),
    recoveryVault: await wrapRecoveryKey(recoveryKey, key, { origin, login, publicKey }),
  });
  if (!isReset) return;
  await signIn(login, newPassword);
  accountChanged();
}

/** Refuses the account of somebody else where one is signed in. Gives the recovery key that the device knows. */
async function requireOwnAccount({ login, publicKey }: EmailRecovery): Promise<string | undefined> {
  const account = await readAccount();
  if (account && (account.login !== login || (await inspectNativeIdentity())?.publicKey !== publicKey)) {
    throw new Error('Войдите в тот же аккаунт, чтобы открыть сохранённую переписку.');
  }
  return account?.recoveryKey;
}
