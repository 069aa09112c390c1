import type { UnknownRecord } from '@/basics/record-checks';
import { invalid, readId, readKey, readText } from '../ground/fields';
import { type Area, forPeople, OK, type Server } from '../ground/server';
import { hasBlocked, requirePair } from '../records/pairs';
import { grantRelayAccess } from '../relay/relay-access';

/** Without an answer for so long a call is over. */
const UNANSWERED_MS = 75_000;
/** A device that says nothing of its call for so long has lost it. */
const LEASE_MS = 20_000;
/** How a call has ended is told for so long. */
const REMEMBERED_MS = 120_000;

/** One person's part in a call: the device that holds it. */
type Side = {
  readonly key: string;
  readonly instance: string;
  readonly since: number;
};

type Call = {
  readonly session: string;
  readonly caller: Side;
  readonly called: string;
  answered?: Side;
  end?: { readonly time: number; readonly reason?: string };
};

/** Which device holds which call. Kept in memory, but for those that ring: they ring on when the server is started anew. */
export const calls: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS ringing_calls (
      session TEXT PRIMARY KEY,
      caller TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      instance TEXT NOT NULL,
      called TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      expires INTEGER NOT NULL
    ) STRICT;`,
  expiring: ['ringing_calls'],
  open(server) {
    const { sql, now } = server;
    const held = new Map<string, Call>();
    const ringing = sql<{ session: string; caller: string; instance: string; called: string }>(
      'SELECT session, caller, instance, called FROM ringing_calls WHERE expires > ?',
    );
    for (const { session, caller, instance, called } of ringing.all(now())) {
      held.set(session, { session, caller: { key: caller, instance, since: now() }, called });
    }
    const stopRinging = (session: string) => sql('DELETE FROM ringing_calls WHERE session = ?').run(session);

    function find(session: string): Call | undefined {
      for (const [id, call] of held) {
        if (!call.end && isOver(server, call)) call.end = { time: server.now() };
        if (call.end && call.end.time + REMEMBERED_MS <= server.now()) held.delete(id);
      }
      return held.get(session);
    }

    /** A call of a person that is under way with somebody else than `other`. */
    const isTalking = (person: string, other: string) =>
      [...held.values()].some(
        ({ caller, called, answered, end }) =>
          !end && (caller.key === person ? called !== other : answered?.key === person && caller.key !== other),
      );

    /** The call of this session, where the caller of the request belongs to it. */
    function findOwn(session: string, person: string): Call | undefined {
      const call = find(session);
      return call && (call.caller.key === person || call.called === person) ? call : undefined;
    }

    function end(call: Call, reason?: string): void {
      stopRinging(call.session);
      call.end = { time: server.now(), ...(reason !== undefined && { reason }) };
      server.instances.endCall(call.session);
    }

    /** Of two who call each other one gives up the own call for that of the other, who hasn't missed it then. */
    const isReplaced = ({ caller, called }: Call) =>
      [...held.values()].some(other => !other.end && other.caller.key === called && other.called === caller.key);

    /** The devices that still ring look how the call stands. */
    function tellRinging({ called }: Call): void {
      server.events.changed([called], 'personal');
    }

    /** Whether this device has the call: the first one of the person who is called takes it. */
    function take(call: Call, side: Side): boolean {
      if (call.end) return false;
      if (call.called === side.key && !call.answered) {
        call.answered = side;
        stopRinging(call.session);
        tellRinging(call);
      }
      return holderOf(call, side.key)?.instance === side.instance;
    }

    return {
      routes: {
        'POST /api/calls/claim': forPeople(({ body }, { key }) => {
          const { session, instance } = readCall(body);
          const peer = readKey(body.peer);
          requirePair(server, key, peer, body.pairEpoch);
          const side = { key, instance, since: server.now() };
          const call = find(session);
          if (call) {
            if (findOwn(session, key) !== call) throw invalid();
            return take(call, side) ? OK : { ok: false, busy: !call.end, party: 'self' };
          }
          if (isTalking(key, peer)) return { ok: false, busy: true, party: 'self' };
          // Whom they have blocked hears it ring, whatever they do.
          if (isTalking(peer, key) && !hasBlocked(server, peer, key)) return { ok: false, busy: true, party: 'peer' };
          // Whoever calls anew has given the last attempt up.
          for (const [id, { caller, called }] of held) if (caller.key === key && called === peer) held.delete(id);
          held.set(session, { session, caller: side, called: peer });
          sql('DELETE FROM ringing_calls WHERE caller = ? AND called = ?').run(key, peer);
          sql('INSERT INTO ringing_calls (session, caller, instance, called, expires) VALUES (?, ?, ?, ?, ?)').run(
            session,
            key,
            instance,
            peer,
            now() + UNANSWERED_MS,
          );
          return OK;
        }),

        'POST /api/calls/release': forPeople(({ body }, { key }) => {
          const { session, instance } = readCall(body);
          const call = findOwn(session, key);
          // Another device of the same person may be talking.
          if (call && !call.end && holderOf(call, key)?.instance === instance) {
            end(call, isReplaced(call) ? 'answered' : undefined);
          }
          return OK;
        }),

        'POST /api/native/calls/status': forPeople(({ body }, { key }) => {
          const { session, instance } = readCall(body);
          const call = findOwn(session, key);
          const holder = call && holderOf(call, key);
          if (holder && holder.instance !== instance) return { active: false, reason: 'answered' };
          return { active: call !== undefined && !call.end, ...reasonOf(call) };
        }),

        'POST /api/native/calls/reserve': forPeople(({ body }, { key }) => {
          const { session, instance } = readCall(body);
          const call = findOwn(session, key);
          return { allowed: call !== undefined && take(call, { key, instance, since: server.now() }) };
        }),

        'POST /api/native/calls/end': forPeople(({ body }, { key }) => {
          const { session, instance } = readCall(body);
          const reason = readText(body.reason, 1, 40);
          const call = findOwn(session, key);
          const isAllowed = call !== undefined && !call.end && (holderOf(call, key)?.instance ?? instance) === instance;
          if (isAllowed) {
            end(call, reason);
            if (call.called === key) tellRinging(call);
          }
          return { allowed: isAllowed, ...reasonOf(call) };
        }),

        'GET /api/calls/capabilities': forPeople(() => ({ protocol: 2 })),

        'GET /api/turn': forPeople(({ headers }, { key }) => {
          // Whoever asks has reached the server there.
          const host = new URL(`http://${headers.host}`).hostname;
          const { expiresAt, ...access } = grantRelayAccess(server, key);
          const iceServers = [{ urls: [`turn:${host}:${server.relayPort}?transport=udp`], ...access }];
          return { iceServers, serverTime: server.now(), expiresAt };
        }),
      },
    };
  },
};

const readCall = ({ session, instance }: UnknownRecord) => ({ session: readId(session), instance: readId(instance) });

const holderOf = ({ caller, answered }: Call, person: string) => (caller.key === person ? caller : answered);

function reasonOf(call: Call | undefined): { reason?: string } {
  return call?.end?.reason === undefined ? {} : { reason: call.end.reason };
}

function isOver(server: Server, { session, caller, answered }: Call): boolean {
  if (!answered && caller.since + UNANSWERED_MS <= server.now()) return true;
  return [caller, answered].some(side => side && !isHeld(server, session, side));
}

function isHeld({ instances, now }: Server, session: string, { key, instance, since }: Side): boolean {
  const report = instances.find(key, instance);
  return since + LEASE_MS > now() || (report?.callSession === session && report.until > now());
}
