/*
 * Leads from a letter to a new password in steps. A request sends a code, and the right code
 * yields a token, along with the recovery root if one was kept. The token opens the vaults for
 * reading, and then, together with the recovery proof, allows the reset. The account is always
 * taken from the confirmation, not from what the client claims. The revision handed out with the
 * vaults must come back unchanged, and only the reset spends the confirmation.
 */
import { readHex, readInteger } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { isSame, randomHex } from '../ground/secret';
import { type Area, forAnyone, forPeople, OK, type Server } from '../ground/server';
import { replaceToken } from '../records/people';
import { LONGEST_RECOVERY_VAULT, LONGEST_VAULT, readEmail, readVault } from '../records/registration-fields';
import { hashProof, keepRecoveryRoot, passwordTries, readProof } from './accounts';
import {
  addConfirmation,
  confirmCode,
  readConfirmation,
  requireLetter,
  sendCode,
  spendConfirmation,
  tokenOf,
} from './confirmations';

const RESEND_SECONDS = 60;

/**
 * The nullable columns belong to recovery: an account may exist without them, so each route checks
 * the one it needs.
 */
type RecoverableLogin = {
  readonly key: string;
  readonly login: string;
  readonly salt: string;
  readonly revision: number;
  readonly vault: string;
  readonly recovery_proof_hash: string | null;
  readonly recovery_root: string | null;
  readonly recovery_vault: string | null;
};

/** A new password for somebody who still reads the letters of the address they registered with. */
export const recovery: Area = {
  open(server) {
    const { sql } = server;
    return {
      routes: {
        'POST /api/accounts/recovery-enable-email': forPeople(({ body }, caller) => {
          keepRecoveryRoot(server, caller.key, body.root);
          return OK;
        }),

        'POST /api/accounts/recovery-request': forAnyone(({ body, network }) => {
          const email = readEmail(body.email);
          // Refused alike for an address that nobody has registered.
          requireLetter(server, email, network);
          const held = sql<{ key: string; login: string }>('SELECT key, login FROM logins WHERE email = ?').get(email);
          // An unknown address gets an id as well, and an answer with the same fields, but no
          // confirmation is stored and no letter sent.
          const id = held ? addConfirmation(server, { kind: 'recovery', ...held, email, phone: null }) : randomHex(32);
          if (held) sendCode(server, email, id);
          return { id, retryAfter: RESEND_SECONDS };
        }),

        'POST /api/accounts/recovery-verify': forAnyone(({ body }) => {
          const { id, key } = confirmCode(server, body.id, 'recovery', body.code);
          const held = requireLogin(server, key);
          // The root is stored sealed and opened only after the code was right. Without one, the
          // answer simply lacks the field.
          const root = held.recovery_root === null ? undefined : server.secret.unseal(held.recovery_root);
          return {
            login: held.login,
            publicKey: key,
            token: tokenOf(server, id),
            ...(root !== undefined && { emailRecoveryRoot: root }),
          };
        }),

        'POST /api/accounts/recovery-read': forAnyone(({ body }) => {
          const { key } = readConfirmation(server, body.token, 'recovery');
          const held = requireLogin(server, key);
          // The vault alone isn't enough: recovery needs the second one, made for this purpose.
          if (held.recovery_vault === null) throw notRecoverable();
          return {
            login: held.login,
            publicKey: key,
            revision: held.revision,
            vault: JSON.parse(held.vault),
            recoveryVault: JSON.parse(held.recovery_vault),
          };
        }),

        'POST /api/accounts/recovery-reset': forAnyone(({ body, network }) => {
          const confirmation = readConfirmation(server, body.recoveryToken, 'recovery');
          const held = requireLogin(server, confirmation.key);
          const recoveryProof = readProof(body.recoveryProof);
          if (held.recovery_proof_hash === null) throw notRecoverable();
          // Spent before the proof is compared, so wrong proofs count: ten tries an hour for an
          // account, from whatever network they come.
          server.tries.spend(`recovery ${held.key}`, 10, 60 * 60_000);
          // The stored hash was made with the old salt, so this must come before the salt is
          // replaced.
          if (!isSame(hashProof(held.salt, recoveryProof), held.recovery_proof_hash)) {
            throw new Refusal(403, 'Ключ восстановления не подошёл.');
          }
          // Keeps a reset from overwriting a vault that changed after it was read: if revision 4
          // was read and the login is at 5 by now, the reset is refused. Each success raises the
          // number by one.
          if (readInteger(body.revision, 0) !== held.revision) {
            throw new Refusal(409, 'Копия аккаунта изменилась. Повторите восстановление.');
          }
          const salt = readHex(body.salt, 32);
          replaceToken(server, held.key, readHex(body.token, 64));
          // Both hashes depend on the salt, so both are renewed with it. The recovery proof itself
          // stays the same and will work for the next recovery.
          sql(
            `UPDATE logins SET salt = ?, proof_hash = ?, recovery_proof_hash = ?, vault = ?, recovery_vault = ?,
               revision = revision + 1, updated = ? WHERE key = ?`,
          ).run(
            salt,
            hashProof(salt, readProof(body.proof)),
            hashProof(salt, recoveryProof),
            readVault(body.vault, LONGEST_VAULT),
            readVault(body.recoveryVault, LONGEST_RECOVERY_VAULT),
            server.now(),
            held.key,
          );
          // Failed attempts with the old password shouldn't hold up the new one.
          server.tries.forget(passwordTries(held.login, network));
          // Comes last: a reset refused above leaves the confirmation unspent.
          spendConfirmation(server, confirmation);
          return OK;
        }),
      },
    };
  },
};

function requireLogin({ sql }: Server, key: string): RecoverableLogin {
  // The login may have gone since the code was confirmed. The row also brings columns that the
  // type doesn't name, such as `proof_hash`, so callers pick the fields of their answers one by
  // one.
  const held = sql<RecoverableLogin>('SELECT * FROM logins WHERE key = ?').get(key);
  if (!held) throw new Refusal(403, 'Подтверждение устарело. Повторите проверку.');
  return held;
}

function notRecoverable(): Refusal {
  return new Refusal(409, 'Для этого аккаунта восстановление не настроено.');
}
