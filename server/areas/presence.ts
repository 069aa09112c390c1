/*
 * Answers who is there and who is writing. A client reports its own state together with the list
 * of people it asks about. Later requests may name that list by its version alone, which
 * `requireAudience` compares with the one held for the same caller and instance. `page` hands the
 * list out in slices and checks again each time who is reachable. Typing has a map of its own: one
 * request both leaves the caller's signal and reads those of the others.
 */
import { readFlag, readId, readInteger, readKey, readList, readRecord, readText } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { digest } from '../ground/secret';
import { type Area, forPeople } from '../ground/server';
import { noteAppVersion } from '../records/app-versions';
import { listMembers, requireMember } from '../records/groups';
import { isReachable, reachablePeers } from '../records/pairs';
import type { Instance, Presence } from '../records/presence';

const PAGE = 200;
const LONGEST_AUDIENCE = 8192;
const TYPING_MS = 4000;
const MOST_WRITERS = 50;

/** Who is there, and who is writing. Nothing of it is stored but the time when a person was last seen. */
export const presence: Area = {
  open(server) {
    const { instances } = server;

    // Cuts the slice before dropping unreachable peers, so offsets stay positions in the client's
    // own list and a page may hold fewer than 200 entries. With 450 peers, offset 0 gives next
    // 200, 200 gives 400, and 400 gives none, as 600 is past the end.
    function page(caller: string, { version, peers }: Instance['audience'], offset: number): object {
      const reachable = reachablePeers(server, caller);
      const entries: ({ publicKey: string } & Presence)[] = peers
        .slice(offset, offset + PAGE)
        .filter(peer => reachable.has(peer))
        .map(publicKey => ({ publicKey, ...instances.presence(publicKey) }));
      const next = offset + PAGE;
      return {
        audienceVersion: version,
        peers: entries,
        serverTime: server.now(),
        ...(next < peers.length && { next }),
      };
    }

    /** The list that a client sent before, as long as both sides mean the same one. */
    function requireAudience(caller: string, instance: string, version: unknown): Instance['audience'] {
      const audience = instances.find(caller, instance)?.audience;
      if (!audience || audience.version !== version) {
        throw new Refusal(409, 'Обновите список контактов и повторите действие.');
      }
      return audience;
    }

    /** The last signal of each writer to each reader or group. */
    const signals = new Map<string, { instance: string; seq: number; isWriting: boolean; until: number }>();

    return {
      routes: {
        'POST /api/presence': forPeople(({ body, headers }, caller) => {
          noteAppVersion(server, caller.key, headers);
          const instance = readText(body.instance, 1, 64);
          const audience =
            body.peers === undefined
              ? requireAudience(caller.key, instance, body.audienceVersion)
              : readAudience(body.peers);
          // The list goes along with each report, so that a later request can refer to it by
          // version.
          instances.report(caller.key, instance, {
            visible: readFlag(body.visible),
            busy: readFlag(body.busy),
            ...(body.callSession != null && { callSession: readText(body.callSession, 1, 64) }),
            audience,
          });
          return page(caller.key, audience, 0);
        }),

        'POST /api/presence/page': forPeople(({ body }, caller) => {
          const audience = requireAudience(caller.key, readText(body.instance, 1, 64), body.audienceVersion);
          return page(caller.key, audience, readInteger(body.offset, 0, LONGEST_AUDIENCE));
        }),

        'POST /api/typing': forPeople(({ body }, { key }) => {
          const isGroup = body.groupId !== undefined;
          const place = isGroup ? readId(body.groupId) : readKey(body.peer);
          if (isGroup) requireMember(server, place, key);
          else if (!isReachable(server, key, place)) return { peers: [] };
          // Lapsed signals must go first: the lookups below don't look at `until`.
          for (const [name, { until }] of signals) if (until <= server.now()) signals.delete(name);
          if (body.active !== undefined) {
            const name = `${key} ${place}`;
            const instance = readText(body.instance, 1, 64);
            const seq = readInteger(body.seq, 0);
            const isWriting = readFlag(body.active);
            const held = signals.get(name);
            // Order counts within one instance: with 7 held, 6 and 7 are ignored and 8 is taken,
            // while another instance replaces the signal whatever its number. A stop is stored as
            // well, so that an older start arriving late can't undo it.
            const isOvertaken = held?.instance === instance && held.seq >= seq;
            if (!isOvertaken) signals.set(name, { instance, seq, isWriting, until: server.now() + TYPING_MS });
          }
          // Names run from writer to reader, so the peer's signal has the two keys swapped.
          if (!isGroup) return { peers: signals.get(`${place} ${key}`)?.isWriting ? [place] : [] };
          const others = listMembers(server, place).filter(({ person }) => person !== key);
          const writing = others.filter(({ person }) => signals.get(`${person} ${place}`)?.isWriting);
          return { peers: writing.slice(0, MOST_WRITERS).map(({ person }) => person) };
        }),
      },
    };
  },
};

function readAudience(value: unknown): Instance['audience'] {
  // The version depends on the order of the keys: the same people in another order are another
  // list.
  const peers = readList(value, 0, LONGEST_AUDIENCE, peer => readKey(readRecord(peer).publicKey));
  return { version: digest(peers.join()), peers };
}
