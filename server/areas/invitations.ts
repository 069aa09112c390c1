/*
 * Lets new people onto the server in two ways. A person already here can issue a link, whose use
 * also makes the guest their contact; an invite from the server's settings only admits. In both
 * cases the first key to use it takes it over, so the same guest may repeat a request whose answer
 * got lost, while another key is refused. The issuer learns by the id who has joined, and gets the
 * receipt that the guest's device left.
 */
import { isMode } from '@/core/formats/connection-mode';
import { invalid, readHex, readKey, readText } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { digest, randomHex } from '../ground/secret';
import { type Area, forAnyone, forPeople, OK, type Request, type Server } from '../ground/server';
import { connectPair, findPair } from '../records/pairs';
import { admit } from '../records/people';

const INVITATION_MS = 7 * 86_400_000;
/** A link by which somebody has joined waits for its issuer, who may look much later. */
const NEVER = Number.MAX_SAFE_INTEGER;

type InvitationRow = {
  readonly id: string;
  readonly issuer: string;
  readonly expires: number;
  /**
   * Null until somebody has joined by the link.
   */
  readonly guest: string | null;
};

/** Links that let one person each onto the server, mostly as a contact of whoever sent the link. */
export const invitations: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS invitations (
      id TEXT PRIMARY KEY,
      issuer TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      token_hash TEXT NOT NULL UNIQUE,
      expires INTEGER NOT NULL,
      guest TEXT,
      receipt TEXT
    ) STRICT;
    CREATE INDEX IF NOT EXISTS invitations_by_issuer ON invitations (issuer);
    CREATE INDEX IF NOT EXISTS invitations_by_expiry ON invitations (expires);
    CREATE TABLE IF NOT EXISTS used_invites (token_hash TEXT PRIMARY KEY, guest TEXT NOT NULL) STRICT;`,
  expiring: ['invitations'],
  open(server) {
    const { sql } = server;
    return {
      routes: {
        'POST /api/invitations': forPeople(({ body }, caller) => {
          if (!isMode(body.mode)) throw invalid();
          server.tries.spend(`invitations of ${caller.key}`, 100, 86_400_000);
          const id = randomHex(64);
          // The token is for the guest, the id for the issuer's later questions. Only the digest
          // of the token is stored, so this reply is the one time that it can be handed out.
          const token = randomHex(64);
          const expires = server.now() + INVITATION_MS;
          sql('INSERT INTO invitations (id, issuer, token_hash, expires) VALUES (?, ?, ?, ?)').run(
            id,
            caller.key,
            digest(token),
            expires,
          );
          return { id, expires, token };
        }),

        'GET /api/invitations': forPeople(({ query }, caller) => {
          // The issuer is part of the condition: somebody else's invitation gives the same 404 as
          // one that doesn't exist.
          const row = sql<{ guest: string | null; receipt: string | null }>(
            'SELECT guest, receipt FROM invitations WHERE id = ? AND issuer = ?',
          ).get(readHex(query.get('id'), 64), caller.key);
          if (!row) throw new Refusal(404, 'Приглашение больше не действует.');
          const { guest, receipt } = row;
          // While nobody has joined, this is an empty object and not an error.
          return { ...(guest !== null && { guest }), ...(receipt !== null && { receipt }) };
        }),

        'POST /api/register': forAnyone(request => {
          const guest = readGuest(request);
          const invite = readHex(request.body.invite, 64);
          if (!server.settings.invites.includes(invite)) throw usedInvitation();
          const used = sql<{ guest: string }>('SELECT guest FROM used_invites WHERE token_hash = ?').get(
            digest(invite),
          );
          // Refuses before `admit`, so a second person doesn't get in with an invite that is
          // taken.
          if (used && used.guest !== guest.key) throw usedInvitation();
          admit(server, guest.key, guest.token);
          // On a repeat by the same guest the row exists already, and `OR IGNORE` leaves it as it
          // is.
          sql('INSERT OR IGNORE INTO used_invites VALUES (?, ?)').run(digest(invite), guest.key);
          return OK;
        }),

        'POST /api/enroll': forAnyone(request => {
          const guest = readGuest(request);
          enroll(server, guest, request.body);
          return OK;
        }),
      },
    };
  },
};

type Guest = {
  readonly key: string;
  readonly token: string;
};

/** The token that the device sends as its bearer is still unknown here; the body binds it to the key. */
function readGuest({ body, token }: Request): Guest {
  const guest = { key: readKey(body.publicKey), token: readHex(body.token, 64) };
  // The two must agree, or the key would be bound to a token other than the one the device really
  // sends.
  if (token !== guest.token) throw invalid();
  return guest;
}

function enroll(server: Server, guest: Guest, body: Request['body']): void {
  // A link that has run out isn't found at all. One that was used is still found, as its expiry
  // was moved to `NEVER`, and this lets its guest enroll again.
  const row = server
    .sql<InvitationRow>('SELECT id, issuer, expires, guest FROM invitations WHERE token_hash = ? AND expires > ?')
    .get(digest(readHex(body.enrollment, 64)), server.now());
  if (!row || (row.guest !== null && row.guest !== guest.key)) throw usedInvitation();
  // The inviter is optional, but if the device names one, it must be the person who issued the
  // link.
  if (body.inviter !== undefined && readKey(body.inviter) !== row.issuer) throw invalid();
  // Read before anything is written, so a malformed receipt refuses the request with nobody
  // admitted.
  const receipt = body.receipt === undefined ? null : readText(body.receipt, 80, 4000);
  if (row.issuer === guest.key) throw new Refusal(409, 'Это ваше приглашение. Отправьте его близкому.');
  admit(server, guest.key, guest.token);
  // Devices know no epoch for such a pair, so it can't begin anew after it has ended.
  if (findPair(server, row.issuer, guest.key)?.active === 0) {
    throw new Refusal(409, 'Вы уже были в контактах друг у друга. Чтобы связаться снова, нужен код приглашения.');
  }
  // A repeat ends here: the pair isn't connected twice, and the receipt of the first time stays
  // even if another is sent now.
  if (row.guest !== null) return;
  connectPair(server, row.issuer, guest.key, true);
  // Guest, receipt and expiry are set in one statement, so a taken link never keeps its old
  // deadline of seven days.
  server
    .sql('UPDATE invitations SET guest = ?, receipt = ?, expires = ? WHERE id = ?')
    .run(guest.key, receipt, NEVER, row.id);
  server.events.changed([row.issuer], 'personal');
}

/**
 * Unknown, expired and taken invitations share one answer, so it doesn't reveal which of them it
 * was.
 */
function usedInvitation(): Refusal {
  return new Refusal(403, 'Приглашение уже использовано или устарело. Попросите новое.');
}
