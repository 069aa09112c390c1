import type { Identity } from '@/core/crypto/identity';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { signedOutProfile } from '@/net/api/access/session';
import { normalizeLogin } from '../service/login';
import { nativeServerOrigin } from '../service/origin';
import { request } from '../service/request';
import { openCopy } from '../vault/arrived-copy';
import { localValues } from '../vault/vault';
import { adoptVault } from '../vault/vault-sync';
import { derivePassword, requirePassword } from './password';

/** The rounds of `derive`. With others a right password would look wrong. */
const ITERATIONS = 600_000;

/** Brings the account's profile onto this device, which is unchanged until all of it has arrived. */
export async function signIn(typedLogin: string, password: string): Promise<void> {
  const login = normalizeLogin(typedLogin);
  const server = nativeServerOrigin();
  requirePassword(password);
  const { iterations, salt } = await request(server, 'parameters', { login });
  if (iterations !== ITERATIONS) throw new Error('Неизвестная версия аккаунта. Обновите приложение.');
  const { key, proof } = await derivePassword(password, salt);
  const reply = await request(server, 'sign-in', { login, proof });

  const { vault, record } = await openCopy(reply, { login, url: server, key, salt: salt as string });
  const commit = (await isOwnRegistration(vault.identity)) ? nativeProfile.commitRegistration : nativeProfile.commit;
  await adoptVault(() => commit(vault.identity, login, record.url, localValues(vault, record)));
}

/** Whether this device made the account itself after a sign-out, perhaps without learning that it was made. */
async function isOwnRegistration({ publicKey }: Identity): Promise<boolean> {
  const closed = signedOutProfile();
  if (!closed || closed.deleted || closed.publicKey === publicKey) return false;
  return (await nativeProfile.registrationIdentity()).publicKey === publicKey;
}
