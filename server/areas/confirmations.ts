import { isHex } from '@/basics/record-checks';
import { readId, readKey, readText } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { isSame, randomHex } from '../ground/secret';
import { type Area, forAnyone, type Server } from '../ground/server';
import { awaitsAdministrator } from '../records/administrators';
import { readEmail, readLogin, readOptionalEmail, readPhone } from '../records/registration-fields';

const MINUTE_MS = 60_000;
const CODE_MS = 10 * MINUTE_MS;
/** A confirmed address lasts while the rest of the form is filled in. */
const TOKEN_MS = 60 * MINUTE_MS;
const MOST_WRONG_CODES = 5;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
/** Within an hour, all from one network: nobody uses up from elsewhere what the owner of an address needs. */
const MOST_TO_ONE = 10;
/** On one day from one network: a whole school may sign up, and leaves others some of the 500 that a mailbox may send. */
const MOST_LETTERS = 300;
/** Within an hour, from one network: whoever signs up asks three at least. */
const MOST_QUESTIONS = 4000;
/** From everywhere: each letter brings another code that can be guessed. */
const MOST_TO_ONE_IN_ALL = 40;
const RESEND_SECONDS = 60;
const POLL_SECONDS = 3;
/** A number that no operator gives to anybody. */
const CHECK_NUMBER = '+7 000 000-00-00';

type Kind = 'email' | 'phone' | 'recovery';

/** One attempt to prove that somebody owns an address or a phone number, bound to the login and key it is meant for. */
export type Confirmation = {
  readonly id: string;
  readonly kind: Kind;
  readonly login: string;
  readonly key: string;
  readonly email: string | null;
  readonly phone: string | null;
  readonly tries: number;
  readonly confirmed: 0 | 1;
  readonly expires: number;
};

/** What proves a registration: a code from a letter, or a call from the person's own phone. */
export const confirmations: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS confirmations (
      id TEXT PRIMARY KEY,
      kind TEXT NOT NULL,
      login TEXT NOT NULL,
      key TEXT NOT NULL,
      email TEXT,
      phone TEXT,
      tries INTEGER NOT NULL,
      confirmed INTEGER NOT NULL,
      expires INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS confirmations_by_expiry ON confirmations (expires);`,
  expiring: ['confirmations'],
  open: server => ({
    routes: {
      'POST /api/accounts/email-policy': forAnyone(({ body }) => ({
        required: true,
        // Who registers in Russian proves a phone, and an administrator-to-be that they read the server's output. Neither
        // proves the address: no key may go there, so they keep their own. Who of those that ask is one, nobody knows yet.
        emailOnlyRecovery:
          server.settings.emailOnlyRecovery &&
          body.language !== 'ru' &&
          !server.settings.administrators.some(
            name => !isHex(name, 64) && isFree(server, 'login', name) && awaitsAdministrator(server, name),
          ),
        callVerification: { enabled: server.confirmation.confirmsCalls, countries: ['RU', 'KZ'] },
      })),

      'POST /api/accounts/availability': forAnyone(({ body, network }) => {
        countQuestion(server, network);
        return {
          ...(body.login !== undefined && { loginAvailable: isFree(server, 'login', readLogin(body.login)) }),
          ...(body.email !== undefined && { emailAvailable: isFree(server, 'email', readEmail(body.email)) }),
        };
      }),

      'POST /api/accounts/phone-request': forAnyone(({ body, network }) => {
        const login = readLogin(body.login);
        const email = readOptionalEmail(body.email);
        const phone = readPhone(body.phone);
        const key = readKey(body.publicKey);
        countQuestion(server, network);
        requireFree(server, login, email);
        requireConfirmation(server.confirmation.confirmsCalls);
        if (!phone.startsWith('+7')) throw new Refusal(400, 'Проверка звонком для этого номера пока недоступна.');
        server.tries.spend(`call ${phone} from ${network}`, MOST_TO_ONE, HOUR_MS);
        const id = addConfirmation(server, { kind: 'phone', login, key, email, phone });
        return { id, expiresIn: CODE_MS / 1000, numbers: [CHECK_NUMBER] };
      }),

      'POST /api/accounts/phone-verify': forAnyone(({ body }) => {
        const held = findConfirmation(server, readId(body.id), 'phone');
        if (!held || held.login !== readLogin(body.login) || held.key !== readKey(body.publicKey)) {
          throw new Refusal(404, 'Срок проверки истёк. Получите новый номер.');
        }
        // Nobody can call this server: the second look finds the call made.
        const isConfirmed = server.confirmation.confirmsCalls && held.tries > 0;
        server
          .sql('UPDATE confirmations SET tries = tries + 1, confirmed = ? WHERE id = ?')
          .run(isConfirmed ? 1 : 0, held.id);
        return {
          confirmed: isConfirmed,
          token: isConfirmed ? tokenOf(server, held.id) : '',
          retryAfter: POLL_SECONDS,
        };
      }),

      'POST /api/accounts/email-request': forAnyone(({ body, network }) => {
        const login = readLogin(body.login);
        const email = readEmail(body.email);
        const key = readKey(body.publicKey);
        countQuestion(server, network);
        requireFree(server, login, email);
        const id = addConfirmation(server, { kind: 'email', login, key, email, phone: null });
        if (awaitsAdministrator(server, login)) showCode(server, login, id, network);
        else {
          requireLetter(server, email, network);
          sendCode(server, email, id);
        }
        return { id, retryAfter: RESEND_SECONDS };
      }),

      'POST /api/accounts/email-verify': forAnyone(({ body }) => {
        const { id, login, key } = confirmCode(server, body.id, 'email', body.code);
        if (login !== readLogin(body.login) || key !== readKey(body.publicKey)) throw wrongCode();
        return { token: tokenOf(server, id) };
      }),
    },
  }),
};

function isFree({ sql }: Server, column: 'login' | 'email', value: string): boolean {
  return sql(`SELECT 1 FROM logins WHERE ${column} = ?`).get(value) === undefined;
}

export function requireFree(server: Server, login: string, email: string | null): void {
  if (!isFree(server, 'login', login)) throw new Refusal(409, 'Этот логин уже занят. Выберите другой или войдите.');
  if (email !== null && !isFree(server, 'email', email)) {
    throw new Refusal(409, 'Этот e-mail уже связан с аккаунтом. Войдите или восстановите пароль.');
  }
}

/** Nobody finds out in bulk who has an account. */
function countQuestion({ tries }: Server, network: string): void {
  tries.spend(`questions from ${network}`, MOST_QUESTIONS, HOUR_MS);
}

function requireConfirmation(isAvailable: boolean): void {
  if (!isAvailable) throw new Refusal(503, 'Сервер пока не отправляет коды подтверждения.');
}

export function addConfirmation(
  server: Server,
  { kind, login, key, email, phone }: Pick<Confirmation, 'kind' | 'login' | 'key' | 'email' | 'phone'>,
): string {
  const id = randomHex(32);
  server
    .sql('INSERT INTO confirmations VALUES (?, ?, ?, ?, ?, ?, 0, 0, ?)')
    .run(id, kind, login, key, email, phone, server.now() + CODE_MS);
  return id;
}

/** Refuses a letter that can't be sent, or one too many. */
export function requireLetter(server: Server, email: string, network: string): void {
  requireConfirmation(server.confirmation.sendsLetters());
  server.tries.spend(`letter to ${email} from ${network}`, MOST_TO_ONE, HOUR_MS);
  server.tries.spend(`letters from ${network}`, MOST_LETTERS, DAY_MS);
  server.tries.spend(`letter to ${email}`, MOST_TO_ONE_IN_ALL, HOUR_MS);
}

/**
 * Who becomes an administrator decides whoever runs the server and reads its output. Strangers have 200 guesses at a million
 * codes until it is started anew, and from one network they need days to leave its operator without any.
 */
function showCode(server: Server, login: string, id: string, network: string): void {
  const refusal = 'Для этого логина запрошено слишком много кодов. Запустите сервер заново.';
  server.tries.spend(`code of ${login} from ${network}`, MOST_TO_ONE, DAY_MS, refusal);
  server.tries.spend(`code of ${login}`, MOST_TO_ONE_IN_ALL, Number.POSITIVE_INFINITY, refusal);
  server.confirmation.showCode(login, codeOf(server, id));
}

export function sendCode(server: Server, email: string, id: string): void {
  server.confirmation.sendCode(email, codeOf(server, id));
}

/** Six digits that the server works out from the id: no code is stored. */
function codeOf({ secret }: Server, id: string): string {
  return String(Number.parseInt(secret.derive('code', id).slice(0, 12), 16) % 1_000_000).padStart(6, '0');
}

function wrongCode(): Refusal {
  return new Refusal(403, 'Код не подошёл или устарел. Проверьте его или запросите новый.', { keepsChanges: true });
}

/** Checks a code from a letter. Too many wrong ones, an old and an unknown request all look the same. */
export function confirmCode(server: Server, id: unknown, kind: Kind, code: unknown): Confirmation {
  const held = findConfirmation(server, readId(id), kind);
  const typed = readText(code, 1, 20);
  if (!held || held.tries >= MOST_WRONG_CODES) throw wrongCode();
  if (!isSame(typed, codeOf(server, held.id))) {
    server.sql('UPDATE confirmations SET tries = tries + 1 WHERE id = ?').run(held.id);
    throw wrongCode();
  }
  server.sql('UPDATE confirmations SET confirmed = 1, expires = ? WHERE id = ?').run(server.now() + TOKEN_MS, held.id);
  return held;
}

export function tokenOf({ secret }: Server, id: string): string {
  return `${id}.${secret.derive('confirmation', id)}`;
}

/** What a one-time token proves, as long as it wasn't used. */
export function readConfirmation(server: Server, token: unknown, kind: Kind): Confirmation {
  const text = readText(token, 1, 200);
  const held = findConfirmation(server, text.slice(0, 32), kind);
  if (!held?.confirmed || !isSame(text, tokenOf(server, held.id))) {
    throw new Refusal(403, 'Подтверждение устарело. Повторите проверку.');
  }
  return held;
}

export function spendConfirmation({ sql }: Server, { id }: Confirmation): void {
  sql('DELETE FROM confirmations WHERE id = ?').run(id);
}

/** Who began to register a login before the settings named it may be anybody: they need a code from the output, too. */
export function forgetRegistrations({ sql }: Server, logins: readonly string[]): void {
  for (const login of logins) sql(`DELETE FROM confirmations WHERE login = ? AND kind != 'recovery'`).run(login);
}

function findConfirmation({ sql, now }: Server, id: string, kind: Kind): Confirmation | undefined {
  return sql<Confirmation>('SELECT * FROM confirmations WHERE id = ? AND kind = ? AND expires > ?').get(
    id,
    kind,
    now(),
  );
}
