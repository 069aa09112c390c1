import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { clearAway } from '../ground/clearing';
import { readHex, readInteger, readKey, readRecord, readText } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { digest, isSame, randomHex } from '../ground/secret';
import { type Area, forAnyone, forPeople, OK, Reply, type Request, requireCaller, type Server } from '../ground/server';
import { awaitsAdministrator, isAdministrator, noteAction } from '../records/administrators';
import { consentTables, keepConsent, releaseConsents } from '../records/consents';
import { challenge, requireClaim } from '../records/device-claim';
import { forgetUnseenGroups, leaveAllGroups } from '../records/groups';
import { readConsent } from '../records/legal-documents';
import { endPair } from '../records/pairs';
import { admit, type Person, peopleTables, personByKey, replaceToken } from '../records/people';
import {
  LONGEST_RECOVERY_VAULT,
  LONGEST_VAULT,
  readLogin,
  readOptionalEmail,
  readPhone,
  readVault,
} from '../records/registration-fields';
import {
  type Confirmation,
  forgetRegistrations,
  readConfirmation,
  requireFree,
  spendConfirmation,
} from './confirmations';

/** Rounds by which a device derives the proof from the password. */
const ITERATIONS = 600_000;
const MOST_WRONG_PASSWORDS = 20;
const GUESSING_MS = 15 * 60_000;

type Login = {
  readonly key: string;
  readonly salt: string;
  readonly proof_hash: string;
  readonly revision: number;
  readonly updated: number;
  readonly vault: string;
};

/** Logins with the sealed copies of their profiles. */
export const accounts: Area = {
  tables: `${peopleTables}
    CREATE TABLE IF NOT EXISTS confirmed_emails (key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE) STRICT;
    ${consentTables}`,
  expiring: ['agreements'],
  open(server) {
    const { sql, settings } = server;
    forgetRegistrations(server, settings.administrators);
    const leavingPerson = (request: Request, caller: Person | undefined): Person | undefined => {
      const key = readKey(request.body.publicKey);
      if (personByKey(server, key)?.login) return requireOwner(server, request, caller);
      // It is gone: the answer was lost, or another phone was first. A link may have let the key in again since.
      return caller?.key === key ? caller : undefined;
    };
    return {
      routes: {
        'POST /api/accounts/create': forAnyone(({ body }) => createAccount(server, body)),

        'POST /api/accounts/parameters': forAnyone(({ body }) => {
          const login = readLogin(body.login);
          const held = findLogin(server, login);
          // A login that nobody has gets a salt as well, always the same one.
          return { iterations: ITERATIONS, salt: held?.salt ?? server.secret.derive('salt', login).slice(0, 32) };
        }),

        'POST /api/accounts/sign-in': forAnyone(({ body, network }) => {
          return copyOf(requirePassword(server, readLogin(body.login), body.proof, network));
        }),

        'POST /api/accounts/backup': forPeople(({ body }, caller) => {
          const base = readInteger(body.revision, 0);
          const held = caller.login === null ? undefined : findLogin(server, caller.login);
          if (!held) throw new Refusal(404, 'Сначала войдите в аккаунт.');
          // A device that has changed nothing asks for what another one has.
          if (body.vault === undefined) {
            return base === held.revision ? { revision: held.revision, updated: held.updated } : copyOf(held);
          }
          const vault = readVault(body.vault, LONGEST_VAULT);
          // The device repeats an upload whose answer was lost until it succeeds.
          if (held.vault === vault && base === held.revision - 1) {
            return { revision: held.revision, updated: held.updated };
          }
          if (base !== held.revision) {
            throw new Refusal(
              409,
              'Копия аккаунта уже обновлена другим устройством. Войдите ещё раз: контакты обоих устройств объединятся.',
              // The device has what opens it, and joins the two by itself.
              { details: copyOf(held) },
            );
          }
          const updated = server.now();
          sql('UPDATE logins SET vault = ?, revision = revision + 1, updated = ? WHERE key = ?').run(
            vault,
            updated,
            caller.key,
          );
          return { revision: held.revision + 1, updated };
        }),

        'POST /api/accounts/delete': {
          answer(request, caller) {
            const person = leavingPerson(request, caller);
            if (!person) return OK;
            if (isAdministrator(server, person)) noteAction(server, person, 'delete-own-account', person);
            deletePerson(server, person);
            return OK;
          },
        },
      },
      clear: {
        person(key) {
          forgetPerson(server, key);
          return false;
        },
      },
    };
  },
};

/** Whoever deletes an account has its token and knows its password. */
function requireOwner(server: Server, { body, network }: Request, caller: Person | undefined): Person {
  const owner = requireCaller(caller);
  const login = readLogin(body.login);
  if (owner.key !== body.publicKey || owner.login !== login) throw new Refusal(403, 'Это другой аккаунт.');
  requirePassword(server, login, body.proof, network);
  return owner;
}

function copyOf({ key, revision, updated, vault }: Login): object {
  return { publicKey: key, revision, updated, vault: JSON.parse(vault) };
}

function findLogin({ sql }: Server, login: string): Login | undefined {
  return sql<Login>('SELECT key, salt, proof_hash, revision, updated, vault FROM logins WHERE login = ?').get(login);
}

/** The proof already took the device 600,000 rounds, so guessing passwords from a stolen digest stays as slow. */
export function hashProof(salt: string, proof: string): string {
  return digest(salt, proof);
}

export const passwordTries = (login: string, network: string) => `password ${login} from ${network}`;

/** Wrong passwords count for the network they come from, so that nobody can lock the owner out from elsewhere. */
function requirePassword(server: Server, login: string, proof: unknown, network: string): Login {
  const guesses = passwordTries(login, network);
  server.tries.spend(guesses, MOST_WRONG_PASSWORDS, GUESSING_MS);
  const held = findLogin(server, login);
  const isRight = isSame(hashProof(held?.salt ?? '', readProof(proof)), held?.proof_hash ?? '');
  if (!held || !isRight) throw new Refusal(403, 'Не подошёл логин или пароль. Проверьте их и попробуйте ещё раз.');
  server.tries.forget(guesses);
  return held;
}

export const readProof = (value: unknown): string => readText(value, 16, 512);

function createAccount(server: Server, body: UnknownRecord): unknown {
  const login = readLogin(body.login);
  const key = readKey(body.publicKey);
  const token = readHex(body.token, 64);
  const salt = readHex(body.salt, 32);
  const proof = readProof(body.proof);
  const vault = readVault(body.vault, LONGEST_VAULT);
  const recovery = readRecovery(salt, body.recovery);
  const consent = server.settings.asksConsent ? readConsent(body.legal) : undefined;

  if (body.deviceClaim === undefined) return { challenge: challenge(server, key) };
  requireClaim(server, key, readRecord(body.deviceClaim));

  const known = personByKey(server, key);
  if (known?.login) return new Reply(409, { accountLogin: known.login });

  const confirmation = requireConfirmed(server, body);
  const { email, phone } = confirmation;
  requireFree(server, login, email);
  // Who was called last holds the number now.
  if (phone !== null) server.sql('UPDATE logins SET phone = NULL WHERE phone = ?').run(phone);

  if (known) replaceToken(server, key, token);
  else admit(server, key, token);
  const updated = server.now();
  if (consent) keepConsent(server, key, login, consent);
  server
    .sql(
      `INSERT INTO logins (key, login, email, phone, salt, proof_hash, revision, updated,
         recovery_proof_hash, recovery_root, recovery_vault, vault)
       VALUES (?, ?, ?, ?, ?, ?, 1, ?, ?, ?, ?, ?)`,
    )
    .run(
      key,
      login,
      email,
      phone,
      salt,
      hashProof(salt, proof),
      updated,
      recovery.proofHash,
      null,
      recovery.vault,
      vault,
    );
  if (confirmation.kind === 'email') {
    // Who found the code in the output has shown nobody that they read its letters.
    if (!awaitsAdministrator(server, login)) server.sql('INSERT OR REPLACE INTO confirmed_emails VALUES (?)').run(key);
    if (recovery.root !== undefined) keepRecoveryRoot(server, key, recovery.root);
  }
  spendConfirmation(server, confirmation);
  return { publicKey: key, revision: 1, updated };
}

/** What the form says must be what was confirmed: the person would expect letters and calls where none go. */
function requireConfirmed(server: Server, body: UnknownRecord): Confirmation {
  const isCalled = Boolean(body.phoneToken);
  const token = isCalled ? body.phoneToken : body.emailToken;
  if (!token) throw new Refusal(403, 'Подтвердите номер телефона или e-mail.');
  const confirmation = readConfirmation(server, token, isCalled ? 'phone' : 'email');
  const email = readOptionalEmail(body.email);
  const hasChanged =
    confirmation.login !== readLogin(body.login) ||
    confirmation.key !== readKey(body.publicKey) ||
    (email !== null && email !== confirmation.email) ||
    (isCalled && readPhone(body.phone) !== confirmation.phone);
  if (hasChanged) throw new Refusal(409, 'Данные изменились после подтверждения. Повторите проверку.');
  return confirmation;
}

type StoredRecovery = {
  readonly proofHash: string | null;
  readonly vault: string | null;
  readonly root?: unknown;
};

function readRecovery(salt: string, value: unknown): StoredRecovery {
  if (!isRecord(value)) return { proofHash: null, vault: null };
  return {
    proofHash: hashProof(salt, readProof(value.proof)),
    vault: readVault(value.vault, LONGEST_RECOVERY_VAULT),
    root: value.emailRoot,
  };
}

/**
 * Keeps the key that opens an account without its password, never in the clear. Whoever reads the letters of the account's
 * address gets it, so the address must have been confirmed, and the server must offer that way back.
 */
export function keepRecoveryRoot({ sql, secret, settings }: Server, key: string, root: unknown): void {
  const isConfirmed = sql('SELECT 1 FROM confirmed_emails WHERE key = ?').get(key) !== undefined;
  if (!settings.emailOnlyRecovery || !isConfirmed) throw new Refusal(409, 'Сервер не хранит ключи восстановления.');
  sql('UPDATE logins SET recovery_root = ? WHERE key = ?').run(secret.seal(readHex(root, 64)), key);
}

const contactsOf = ({ sql }: Server, key: string) =>
  sql<{ peer: string }>('SELECT peer FROM pairs WHERE owner = ? AND active = 1')
    .all(key)
    .map(({ peer }) => peer);

/** What a person may have too much of to delete it at once. */
const BULK = `'envelopes', 'inbox_devices', 'files', 'videos', 'letters', 'stories'`;

/**
 * Ends an account: from now on it is gone for everybody, and its contacts learn that the pair has ended. What it may have much
 * of is cleared away afterwards, with the row of the person at last.
 */
export function deletePerson(server: Server, { key }: Person): void {
  const { sql } = server;
  clearAway(server, 'person', key);
  for (const peer of contactsOf(server, key)) endPair(server, key, peer);
  leaveAllGroups(server, key);
  releaseConsents(server, key);
  // Their own side of it: whoever has the key next must not learn who the contacts were.
  sql('DELETE FROM pairs WHERE owner = ?').run(key);
  sql('INSERT OR IGNORE INTO deleted_people SELECT token_hash FROM people WHERE key = ?').run(key);
  sql('UPDATE people SET token_hash = ? WHERE key = ?').run(randomHex(64), key);
  const belongings = sql<{ name: string; owner: string }>(
    `SELECT kept.name, refers."from" AS owner FROM sqlite_schema AS kept JOIN pragma_foreign_key_list(kept.name) AS refers
     WHERE kept.type = 'table' AND refers."table" = 'people' AND on_delete = 'CASCADE' AND kept.name NOT IN (${BULK})`,
  );
  for (const { name, owner } of belongings.all()) sql(`DELETE FROM ${name} WHERE ${owner} = ?`).run(key);
  server.events.drop(key);
}

/** All that they had much of is gone. */
function forgetPerson(server: Server, key: string): void {
  const { sql } = server;
  sql(`DELETE FROM group_members WHERE person = ? AND state = 'invited'`).run(key);
  forgetUnseenGroups(server, 'person', key);
  sql('DELETE FROM people WHERE key = ?').run(key);
}
