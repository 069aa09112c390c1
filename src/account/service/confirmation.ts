import { isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { type Language, language } from '@/core/i18n/language';
import { normalizeLogin } from './login';
import { nativeServerOrigin } from './origin';
import { type AccountOperation, request } from './request';

/** Which edition of the legal documents was agreed to. It goes to the server as it is. */
export type LegalConsent = {
  version: string | number;
  digest: string;
  region: 'ru' | 'eu';
  language: 'ru' | 'en';
  terms: true;
  privacy: true;
  dataConsent: boolean;
};

/** How the server lets people register who use one language of the interface. */
export type RegistrationPolicy = {
  /** Nobody can register while it is false. */
  required: boolean;
  /** A code by e-mail is enough for a new password: the server keeps the recovery key. */
  emailOnlyRecovery: boolean;
  callVerification: { enabled: boolean; countries: string[] };
};

/** Holds what was asked for. */
export type RegistrationAvailability = { loginAvailable?: boolean; emailAvailable?: boolean };

/** Times are in seconds. */
export type RegistrationCall = { id: string; numbers: string[]; expiresIn: number };
export type RegistrationCallState = { confirmed: boolean; token: string; retryAfter: number };
export type SentCode = { id: string; retryAfter: number };

/** Proves that somebody reads the letters of the account's address. */
export type EmailRecovery = { login: string; publicKey: string; token: string; emailRecoveryRoot?: string };

/** How the service refuses the proof of a phone or an address that was given too long ago. */
export const OLD_PROOF = 'Подтверждение устарело. Повторите проверку.';

export async function registrationEmailPolicy(of: Language = language()): Promise<RegistrationPolicy> {
  const { required, emailOnlyRecovery, callVerification } = await ask('email-policy', { language: of });
  const { enabled, countries }: UnknownRecord = isRecord(callVerification) ? callVerification : {};
  return {
    required: required === true,
    emailOnlyRecovery: emailOnlyRecovery === true,
    callVerification: { enabled: enabled === true, countries: textsOf(countries) },
  };
}

export async function checkRegistrationAvailability(
  { login, email }: { login?: string; email?: string },
  signal?: AbortSignal,
): Promise<RegistrationAvailability> {
  const asked = {
    ...(login !== undefined && { login: normalizeLogin(login) }),
    ...(email !== undefined && { email: email.trim() }),
  };
  return parseRegistrationAvailability(await request(nativeServerOrigin(), 'availability', asked, { signal }), asked);
}

export function parseRegistrationAvailability(
  reply: unknown,
  asked: { login?: string; email?: string },
): RegistrationAvailability {
  const { loginAvailable, emailAvailable }: UnknownRecord = isRecord(reply) ? reply : {};
  const availability = {
    ...(asked.login !== undefined && { loginAvailable }),
    ...(asked.email !== undefined && { emailAvailable }),
  };
  if (!Object.values(availability).every(answer => typeof answer === 'boolean')) {
    throw new Error('Не удалось проверить доступность. Повторите попытку.');
  }
  return availability as RegistrationAvailability;
}

export function assertRegistrationAvailable({ loginAvailable, emailAvailable }: RegistrationAvailability): void {
  if (loginAvailable === false) throw new Error('Этот логин уже занят. Выберите другой или войдите.');
  if (emailAvailable === false) {
    throw new Error('Этот e-mail уже связан с аккаунтом. Войдите или восстановите пароль.');
  }
}

/** Gets a number that the person calls from the phone that is to be confirmed. */
export async function requestRegistrationCall(
  login: string,
  phone: string,
  email: string | undefined,
  legal: LegalConsent | undefined,
  of: Language = language(),
): Promise<RegistrationCall> {
  assertRegistrationAvailable(await checkRegistrationAvailability({ login, ...(email && { email }) }));
  const { id, numbers, expiresIn } = await ask('phone-request', {
    ...(await registration(login)),
    phone,
    email: email || undefined,
    language: of,
    legal,
  });
  return { id: textOf(id), numbers: textsOf(numbers), expiresIn: secondsOf(expiresIn) };
}

/** Whether the call has come. Once it has, the token proves the number to `createAccount`. */
export async function verifyRegistrationCall(login: string, id: string): Promise<RegistrationCallState> {
  const { confirmed, token, retryAfter } = await ask('phone-verify', { ...(await registration(login)), id });
  return {
    confirmed: confirmed === true,
    token: typeof token === 'string' ? token : '',
    retryAfter: secondsOf(retryAfter),
  };
}

export async function requestRegistrationEmail(
  login: string,
  email: string,
  legal: LegalConsent | undefined,
): Promise<SentCode> {
  return sentCode(
    await ask('email-request', { ...(await registration(login)), email, language: letterLanguage(), legal }),
  );
}

/** Gives the token that proves the address to `createAccount`. */
export async function verifyRegistrationEmail(login: string, id: string, code: string): Promise<string> {
  const { token } = await ask('email-verify', { ...(await registration(login)), id, code });
  return textOf(token);
}

export async function requestPasswordRecovery(email: string): Promise<SentCode> {
  return sentCode(await ask('recovery-request', { email, language: letterLanguage() }));
}

export async function verifyPasswordRecovery(id: string, code: string): Promise<EmailRecovery> {
  const { login, publicKey, token, emailRecoveryRoot } = await ask('recovery-verify', { id, code });
  return {
    login: textOf(login),
    publicKey: textOf(publicKey),
    token: textOf(token),
    ...(typeof emailRecoveryRoot === 'string' && { emailRecoveryRoot }),
  };
}

function ask(operation: AccountOperation, body: object): Promise<UnknownRecord> {
  return request(nativeServerOrigin(), operation, body);
}

/** The server binds a confirmation to the login and to the key that the account will have. */
async function registration(login: string): Promise<{ login: string; publicKey: string }> {
  const name = normalizeLogin(login);
  const { publicKey } = await nativeProfile.registrationIdentity();
  return { login: name, publicKey };
}

/** Letters are written in two languages. */
function letterLanguage(): 'ru' | 'en' {
  return language() === 'ru' ? 'ru' : 'en';
}

function sentCode({ id, retryAfter }: UnknownRecord): SentCode {
  return { id: textOf(id), retryAfter: secondsOf(retryAfter) };
}

function textOf(value: unknown): string {
  if (typeof value !== 'string' || !value) throw wrongReply();
  return value;
}

function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter(text => typeof text === 'string') : [];
}

function secondsOf(value: unknown): number {
  return isIntegerWithin(value, 0) ? value : 0;
}
