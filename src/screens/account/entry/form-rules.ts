import { normalizeLogin } from '@/account/service/login';
import { normalizedRegistrationPhone } from './phone-number';

/** What people type. */
export type FormText = 'displayName' | 'login' | 'email' | 'phone' | 'password' | 'passwordAgain';

export type AccountFormValues = Record<FormText, string> & {
  legalReady: boolean;
  /** Null while the conditions of the registration aren't known. */
  emailRequired: true | null;
  callRequired: boolean;
  phoneRequired: boolean;
  /** What proves the phone and the address; empty until they are confirmed. */
  phoneToken: string;
  emailToken: string;
  /** Absent while nobody is called at all. */
  phoneEligible?: boolean | undefined;
};

/** What the person is about to do: get a code by e-mail, or create the account. */
export type RegistrationStep = 'email' | 'create';

export type AccountFormIssues = Partial<Record<FormText | 'legal' | 'policy' | 'phoneCode' | 'emailCode', string>>;

const SHORTEST_PASSWORD = 12;

/** What is still missing to sign in, as `registrationIssues` tells it. */
export function signInIssues({ login, password }: Pick<AccountFormValues, 'login' | 'password'>): AccountFormIssues {
  return found({ login: loginIssue(login), password: password ? undefined : 'Введите пароль.' });
}

/** What is still missing, by field, in texts to be translated. Nothing when the form is complete. */
export function registrationIssues(form: AccountFormValues, step: RegistrationStep): AccountFormIssues {
  const issues: AccountFormIssues = { login: loginIssue(form.login) };
  if (!form.legalReady) issues.legal = 'Ознакомьтесь с документами и отметьте необходимые согласия.';
  if (step === 'email' || form.emailRequired) {
    if (!form.email.trim()) issues.email = 'Укажите e-mail.';
    else if (!isEmail(form.email)) issues.email = 'Проверьте адрес e-mail.';
  }
  if (step === 'email') return found(issues);

  if (!form.displayName.trim()) issues.displayName = 'Укажите имя, которое увидят собеседники.';
  if (form.phoneRequired) {
    if (!form.phone.trim()) issues.phone = 'Укажите номер телефона.';
    else issues.phone = failureOf(() => normalizedRegistrationPhone(form.phone));
    if (!issues.phone && form.phoneEligible === false) {
      issues.phone = 'Проверка звонком для этого номера пока недоступна.';
    }
  }
  if (form.password.length < SHORTEST_PASSWORD) issues.password = 'Придумайте пароль — не менее 12 символов.';
  if (!form.passwordAgain) issues.passwordAgain = 'Повторите пароль.';
  else if (form.passwordAgain !== form.password) issues.passwordAgain = 'Пароли не совпадают. Повторите пароль.';

  if (form.emailRequired === null) issues.policy = 'Подождите, пока загрузятся условия регистрации.';
  else if (form.callRequired) {
    if (!form.phoneToken) issues.phoneCode = 'Подтвердите номер звонком для создания аккаунта.';
  } else if (!form.emailToken) issues.emailCode = 'Получите код на e-mail и нажмите «Принять код».';
  return found(issues);
}

function loginIssue(login: string): string | undefined {
  return login.trim() ? failureOf(() => normalizeLogin(login)) : 'Укажите логин.';
}

export function isLogin(text: string): boolean {
  return !failureOf(() => normalizeLogin(text));
}

export const LONGEST_EMAIL = 254;

export function isEmail(text: string): boolean {
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim());
}

function failureOf(check: () => unknown): string | undefined {
  try {
    check();
    return undefined;
  } catch (error) {
    return (error as Error).message;
  }
}

function found(issues: AccountFormIssues): AccountFormIssues {
  return Object.fromEntries(Object.entries(issues).filter(([, text]) => text));
}
