import { readContactName, readFlag, readId, readText } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { digest, isSame, randomHex } from '../ground/secret';
import { type Area, forAccounts, type Server } from '../ground/server';
import { type Card, cardFor, publishedName } from '../records/cards';
import { connectPair, findPair, hasBlocked, isPaired } from '../records/pairs';
import { personByKey } from '../records/people';
import { internationalPhone } from '../records/registration-fields';

const DAY_MS = 86_400_000;
/** As long as an invitation by link: whoever gets one may first have to install the app. */
const CODE_MS = 7 * DAY_MS;
/** How long somebody who has accepted waits for the issuer. */
const DECISION_MS = 30 * DAY_MS;
/** So many on a day become contacts of somebody who isn't asked: two hundred more, and the copy of an account is full. */
const MOST_UNASKED = 50;
const ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';

type State = 'ready' | 'claimed' | 'accepted' | 'declined' | 'expired';

type CodeRow = {
  readonly id: string;
  readonly issuer: string;
  readonly issuer_name: string;
  readonly automatic: 0 | 1;
  readonly state: State;
  /** Nothing for an accepted code. */
  readonly expires: number | null;
  readonly waiting: string | null;
  readonly waiting_name: string | null;
  readonly claimer: string | null;
  readonly claimer_name: string | null;
  readonly epoch: string | null;
};

type CodeItem = {
  id: string;
  state: State;
  outgoing: boolean;
  autoAccept: true;
  expires?: number;
  peer?: Card;
  waitingPeer?: { accountId: string; name: string };
  code?: string;
  setupToken?: string;
};

/**
 * Short codes by which two people with a login become contacts. None is ever forgotten: devices ask again and again under
 * the same id, and a code that had run out would work again for everybody who still has it.
 */
export const contactCodes: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS contact_codes (
      id TEXT PRIMARY KEY,
      issuer TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      issuer_name TEXT NOT NULL,
      code_hash TEXT UNIQUE,
      automatic INTEGER NOT NULL,
      state TEXT NOT NULL,
      expires INTEGER,
      waiting TEXT REFERENCES people ON DELETE SET NULL,
      waiting_name TEXT,
      claimer TEXT REFERENCES people ON DELETE CASCADE,
      claimer_name TEXT,
      epoch TEXT
    ) STRICT;
    CREATE INDEX IF NOT EXISTS contact_codes_by_issuer ON contact_codes (issuer);
    CREATE INDEX IF NOT EXISTS contact_codes_by_claimer ON contact_codes (claimer);
    CREATE INDEX IF NOT EXISTS contact_codes_by_waiting ON contact_codes (waiting);`,
  open(server) {
    const { sql } = server;

    return {
      routes: {
        'GET /api/contact-codes': forAccounts((_request, caller) => {
          const rows = sql<CodeRow>(
            `SELECT * FROM contact_codes WHERE issuer = ? OR claimer = ? OR (waiting = ? AND state = 'ready')
             ORDER BY rowid`,
          ).all(caller.key, caller.key, caller.key);
          const items = rows.filter(row => isListed(server, row)).map(row => itemFor(server, caller.key, row));
          return { items, accountId: caller.accountId };
        }),

        'POST /api/contact-codes/create': forAccounts(({ body }, caller) => {
          const id = readId(body.id);
          const name = readContactName(body.name);
          const isAutomatic = body.automatic === true ? 1 : 0;
          const held = findCode(server, id);
          if (held && held.issuer !== caller.key) throw usedCode();
          if (!held) {
            server.tries.spend(`codes of ${caller.key}`, 100, DAY_MS);
            sql(
              `INSERT INTO contact_codes (id, issuer, issuer_name, code_hash, automatic, state, expires)
               VALUES (?, ?, ?, ?, ?, 'ready', ?)`,
            ).run(id, caller.key, name, digest(codeOf(server, caller.key, id)), isAutomatic, server.now() + CODE_MS);
            server.events.changed([caller.key], 'personal');
          }
          const row = findCode(server, id)!;
          const item = itemFor(server, caller.key, row);
          if (row.state !== 'ready') return item;
          return {
            ...item,
            code: codeOf(server, caller.key, id).replace(/.{4}(?=.)/g, '$&-'),
            setupToken: setupTokenOf(server, caller.key, id),
          };
        }),

        'POST /api/contact-codes/preview': forAccounts(({ body }, caller) => {
          const row = findTypedCode(server, caller.key, body.code);
          if (row.state !== 'ready') throw usedCode();
          return {
            peer: { name: row.issuer_name, login: personByKey(server, row.issuer)?.login },
            exists: isPaired(server, caller.key, row.issuer),
          };
        }),

        'POST /api/contact-codes/claim': forAccounts(({ body }, caller) => {
          const name = readContactName(body.name);
          const row = findTypedCode(server, caller.key, body.code);
          // The answer to the first try may have been lost.
          if (row.state !== 'ready' && !isClaimedBy(server, caller.key, row)) throw usedCode();
          if (row.state === 'ready') {
            sql(
              `UPDATE contact_codes SET state = 'claimed', claimer = ?, claimer_name = ?, expires = ? WHERE id = ?`,
            ).run(caller.key, name, server.now() + DECISION_MS, row.id);
            if (row.automatic && body.automatic === true) accept(server, row.id, row.issuer, caller.key);
            server.events.changed([row.issuer, caller.key], 'personal');
          }
          return itemFor(server, caller.key, findCode(server, row.id)!);
        }),

        'POST /api/contact-codes/decide': forAccounts(({ body }, caller) => {
          const isAccepted = readFlag(body.accept);
          const row = findCode(server, readId(body.id));
          // A code that is gone needs no cancelling.
          if (row?.issuer !== caller.key) {
            if (isAccepted) throw usedCode();
            return {};
          }
          if (!isAccepted) {
            sql(`UPDATE contact_codes SET state = 'declined' WHERE id = ? AND state IN ('ready', 'claimed')`).run(
              row.id,
            );
          } else if (row.state === 'claimed') {
            accept(server, row.id, caller.key, row.claimer!);
          } else if (row.state !== 'accepted' || !isListed(server, row)) {
            throw usedCode();
          }
          // Told again and again, the other's phone would look for news without end.
          if (row.state === 'ready' || row.state === 'claimed') {
            server.events.changed([caller.key, row.claimer ?? row.waiting ?? caller.key], 'personal');
          }
          const { peer } = itemFor(server, caller.key, findCode(server, row.id)!);
          return isAccepted && peer ? { peer } : {};
        }),

        'POST /api/contact-codes/ready': forAccounts(({ body }, caller) => {
          const name = readContactName(body.name);
          const token = readText(body.token, 97, 97);
          const row = findCode(server, token.slice(0, 32));
          if (!row || !isSame(token, setupTokenOf(server, row.issuer, row.id))) throw usedInvitation();
          if (row.issuer === caller.key) throw new Refusal(410, 'Это ваше приглашение. Отправьте его близкому.');
          const peer = { name: row.issuer_name };
          if (isPaired(server, caller.key, row.issuer)) return { state: 'accepted', peer };
          if (row.state === 'ready') {
            sql('UPDATE contact_codes SET waiting = ?, waiting_name = ?, expires = ? WHERE id = ?').run(
              caller.key,
              name,
              server.now() + DECISION_MS,
              row.id,
            );
            if (row.waiting !== caller.key) server.events.changed([row.issuer, caller.key], 'personal');
          } else if (!isClaimedBy(server, caller.key, row)) {
            throw usedInvitation();
          }
          return { state: row.state, peer };
        }),

        'POST /api/native/contacts/phone': forAccounts(({ body }, caller) => {
          const phone = internationalPhone(readText(body.phone, 1, 200), body.region);
          server.tries.spend(`phones of ${caller.key}`, 60, 60 * 60_000);
          const found = phone && sql<{ key: string }>('SELECT key FROM logins WHERE phone = ?').get(phone);
          if (!found || found.key === caller.key || hasBlocked(server, found.key, caller.key)) return { found: false };
          return { found: true, contact: connectDirectly(server, found.key, caller.key) };
        }),
      },
    };
  },
};

/** Makes two people contacts who need no code. Both find each other in their lists like after an accepted one. */
export function connectDirectly(server: Server, peer: string, caller: string): CodeItem {
  if (!isPaired(server, peer, caller)) server.tries.spend(`contacts for ${peer}`, MOST_UNASKED, DAY_MS);
  const { epoch } = connectPair(server, peer, caller);
  const { sql } = server;
  const find = () =>
    sql<CodeRow>(
      `SELECT * FROM contact_codes WHERE epoch = ? AND
         ((issuer = ? AND claimer = ?) OR (issuer = ? AND claimer = ?)) LIMIT 1`,
    ).get(epoch, peer, caller, caller, peer);
  if (!find()) {
    sql(
      `INSERT INTO contact_codes (id, issuer, issuer_name, automatic, state, claimer, claimer_name, epoch)
       VALUES (?, ?, ?, 1, 'accepted', ?, ?, ?)`,
    ).run(randomHex(32), peer, publishedName(server, peer), caller, publishedName(server, caller), epoch);
    server.events.changed([peer, caller], 'personal');
  }
  return itemFor(server, caller, find()!);
}

function accept(server: Server, id: string, issuer: string, claimer: string): void {
  const { epoch } = connectPair(server, issuer, claimer);
  server.sql(`UPDATE contact_codes SET state = 'accepted', expires = NULL, epoch = ? WHERE id = ?`).run(epoch, id);
}

function findCode({ sql, now }: Server, id: string): CodeRow | undefined {
  const row = sql<CodeRow>('SELECT * FROM contact_codes WHERE id = ?').get(id);
  const isOver = row?.expires != null && row.expires <= now();
  return row && isOver ? { ...row, state: 'expired' } : row;
}

/** The code that somebody typed. Tries are counted, and a wrong code looks the same whether it ever existed or not. */
function findTypedCode(server: Server, caller: string, typed: unknown): CodeRow {
  const letters = readText(typed, 1, 100)
    .toUpperCase()
    .replace(/[^0-9A-Z]/g, '')
    .replace(/O/g, '0')
    .replace(/[IL]/g, '1');
  server.tries.spend(`codes typed by ${caller}`, 40, 10 * 60_000);
  const found = server.sql<{ id: string }>('SELECT id FROM contact_codes WHERE code_hash = ?').get(digest(letters));
  const row = found && findCode(server, found.id);
  if (!row || row.state === 'expired' || row.state === 'declined') {
    throw new Refusal(404, 'Код не найден или устарел. Попросите новый.');
  }
  if (row.issuer === caller) throw new Refusal(409, 'Это ваш код. Отправьте его близкому.');
  return row;
}

function usedCode(): Refusal {
  return new Refusal(409, 'Код уже использован. Попросите новый.');
}

/** By this status a device knows that it can forget the invitation. */
function usedInvitation(): Refusal {
  return new Refusal(410, 'Приглашение уже использовано или устарело. Попросите новое.');
}

/** An accepted code leaves the list with its pair: one card with an old epoch would stop the reader's whole run. */
function isListed(server: Server, row: CodeRow): boolean {
  if (row.state !== 'accepted') {
    return (row.state === 'ready' || row.state === 'claimed') && (row.expires ?? 0) > server.now();
  }
  const pair = findPair(server, row.issuer, row.claimer!);
  return pair?.active === 1 && pair.epoch === row.epoch;
}

/** Whether somebody only repeats what they did with the code. Once the contact has ended, the code is of no more use. */
function isClaimedBy(server: Server, caller: string, row: CodeRow): boolean {
  return row.claimer === caller && isListed(server, row);
}

function itemFor(server: Server, viewer: string, row: CodeRow): CodeItem {
  const isOutgoing = row.issuer === viewer;
  const peer = isOutgoing ? row.claimer : row.issuer;
  const name = isOutgoing ? row.claimer_name : row.issuer_name;
  const waiting = isOutgoing && row.state === 'ready' && row.waiting ? personByKey(server, row.waiting) : undefined;
  return {
    id: row.id,
    state: row.state,
    outgoing: isOutgoing,
    autoAccept: true,
    ...(row.expires !== null && { expires: row.expires }),
    ...(peer !== null && name !== null && { peer: cardFor(server, viewer, peer, name) }),
    ...(waiting && { waitingPeer: { accountId: waiting.accountId, name: row.waiting_name ?? '' } }),
  };
}

/**
 * 16 characters that can't be mistaken for each other. The server works them out and stores no code. The issuer counts:
 * when an account is gone, nobody else may get its codes by their ids, and be taken for that person.
 */
function codeOf({ secret }: Server, issuer: string, id: string): string {
  const bytes = Buffer.from(secret.derive('contact code', issuer + id), 'hex');
  return Array.from(bytes.subarray(0, 16), byte => ALPHABET[byte % ALPHABET.length]).join('');
}

function setupTokenOf({ secret }: Server, issuer: string, id: string): string {
  return `${id}.${secret.derive('setup token', issuer + id)}`;
}
