/*
 * Turns the typed registration into an account on the server and a signed-in profile on the
 * device. A vault is assembled and sealed with a key derived from the password, then sent; the
 * server may first ask for proof of the identity's secret key. A fresh account is committed
 * locally only after its reply has been checked. If the server already has an account for this
 * profile, control passes to `signIn` instead.
 */
import { isIntegerWithin, type UnknownRecord } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { nativeProfile, random } from '@/core/crypto/profile/native-profile';
import { type AccountSettings, createSettings } from '@/core/formats/account-settings';
import type { Language } from '@/core/i18n/language';
import { loadAccess } from '@/net/api/access/access-client';
import { serverOrigin } from '@/net/api/access/server-access';
import { isSignedOut } from '@/net/api/access/session';
import type { LegalConsent } from '../service/confirmation';
import { normalizeLogin } from '../service/login';
import { nativeServerOrigin } from '../service/origin';
import { request } from '../service/request';
import { type AccountRecord, readAccount } from '../vault/account-record';
import { normalizeRecoveryKey, recoveryProof, wrapRecoveryKey } from '../vault/recovery-key';
import { type AccountVault, digestOf, localValues, seal, snapshot } from '../vault/vault';
import { adoptVault } from '../vault/vault-sync';
import { answerDeviceClaim } from './device-claim';
import { derivePassword, makeSalt, requireNewPassword } from './password';
import { signIn } from './sign-in';

/** The profile has an account already, and the typed password isn't its password. */
export class ExistingAccountError extends Error {
  /** The login of that account. */
  readonly login: string;
  constructor(login: string) {
    super('Аккаунт уже создан. Введите его пароль, чтобы войти.');
    this.name = 'ExistingAccountError';
    this.login = login;
  }
}

export type Registration = {
  login: string;
  password: string;
  displayName: string;
  legal?: LegalConsent | undefined;
  /** One of the two tokens proves how the person can be reached. */
  emailToken?: string | undefined;
  phoneToken?: string | undefined;
  email?: string | undefined;
  /** In its international form. */
  phone?: string | undefined;
  language?: Language | undefined;
  recoveryKey?: string | undefined;
  /** Lets the server keep the recovery key. */
  emailOnlyRecovery?: boolean | undefined;
};

/**
 * Makes an account for the device's profile, or for a new one after a sign-out. It can be repeated: when an earlier try had
 * reached the server, the account of that try is signed in to. Gives the recovery key that the account really has.
 */
export async function createAccount(registration: Registration): Promise<string | undefined> {
  const login = normalizeLogin(registration.login);
  const { password, recoveryKey } = registration;
  requireNewPassword(password);
  const settings = createSettings(registration.displayName, 'vps-relay');
  const url = nativeServerOrigin();
  const vault = await newVault(settings, url);
  // Normalized before sealing, so that the vault, the proof, the wrapped copy and the returned
  // value all hold the same form of the key.
  if (recoveryKey) vault.recoveryKey = normalizeRecoveryKey(recoveryKey);
  const { publicKey } = vault.identity;

  const salt = makeSalt();
  const { key, proof } = await derivePassword(password, salt);
  const { emailToken, phone, legal, email, language, phoneToken } = registration;
  const body = {
    login,
    salt,
    proof,
    publicKey,
    token: vault.token,
    vault: await seal(JSON.stringify(vault), { key, url, login }),
    emailToken,
    phone,
    recovery: vault.recoveryKey && {
      proof: await recoveryProof(vault.recoveryKey),
      vault: await wrapRecoveryKey(vault.recoveryKey, key, { origin: url, login, publicKey }),
      ...(registration.emailOnlyRecovery && { emailRoot: vault.recoveryKey }),
    },
    legal,
    email,
    language,
    phoneToken,
  };
  let reply = await request(url, 'create', body);
  // The repeat sends the same body with the claim added. A new salt or token here would no longer
  // match the sealed vault and the record stored below.
  if (reply.challenge) {
    const deviceClaim = answerDeviceClaim(reply.challenge, vault.identity);
    reply = await request(url, 'create', { ...body, deviceClaim });
  }
  // This reply means that the profile has an account, perhaps under another login. The vault built
  // above is then dropped, with its token and recovery key.
  if (typeof reply.accountLogin === 'string') return enterExisting(reply.accountLogin, password);

  const record: AccountRecord = {
    login,
    url,
    salt,
    key,
    digest: await digestOf(vault),
    ...createdRevision(reply, publicKey),
    ...(vault.recoveryKey !== undefined && { recoveryKey: vault.recoveryKey }),
    ...(registration.emailOnlyRecovery && { isKeyShared: true }),
    arrived: { contacts: vault.contacts, settings },
  };
  // Comes after every request and check, so a failure before it commits nothing and the person can
  // simply try again.
  await adoptVault(() => nativeProfile.commitRegistration(vault.identity, login, url, localValues(vault, record)));
  return vault.recoveryKey;
}

/** A profile that the device already uses keeps its contacts; after a sign-out the account begins empty. */
async function newVault(settings: AccountSettings, url: string): Promise<AccountVault> {
  const token = hex(random(32));
  if (isSignedOut()) {
    // Has to give the same identity on a repeated try: `signIn` compares it with the arrived one
    // to recognise an account made here whose reply was lost.
    const identity = await nativeProfile.registrationIdentity();
    return { v: 1, identity, settings, contacts: [], invitationProgress: [], url, token };
  }
  // A connected profile may only get its account on the server it uses. Without any access there
  // is nothing to compare, and the check is passed over.
  const access = await loadAccess();
  if (access && serverOrigin(access.url) !== url) {
    throw new Error('Создайте аккаунт на том сервере, к которому подключён профиль.');
  }
  // Reached only when not signed out, where a stored record means that the profile is in use with
  // an account.
  if (await readAccount()) throw new Error('У вас уже есть аккаунт. Логин указан в Настройках.');
  return snapshot(settings, url, token);
}

/**
 * Tries the password typed for registering on the account that was found, and returns the key from
 * its record, which may differ from the one just typed or be absent.
 */
async function enterExisting(login: string, password: string): Promise<string | undefined> {
  try {
    await signIn(login, password);
  } catch (error) {
    // Compared by its beginning, because the message may go on after this sentence. Other
    // failures, such as a missing connection, pass through unchanged and aren't taken for a wrong
    // password.
    const isWrongPassword = error instanceof Error && error.message.startsWith('Не подошёл логин или пароль.');
    throw isWrongPassword ? new ExistingAccountError(login) : error;
  }
  return (await readAccount())?.recoveryKey;
}

function createdRevision(reply: UnknownRecord, publicKey: string): Pick<AccountRecord, 'revision' | 'updated'> {
  const { revision, updated } = reply;
  // The reply must name the profile that was sent and carry a revision of at least 1; otherwise
  // nothing is stored.
  if (reply.publicKey !== publicKey || !isIntegerWithin(revision, 1)) {
    throw new Error('Не удалось закончить регистрацию. Повторите вход.');
  }
  // The time is optional: a reply with revision 1 and no valid `updated` gives `{ revision: 1,
  // updated: 0 }`.
  return { revision, updated: isIntegerWithin(updated, 0) ? updated : 0 };
}
