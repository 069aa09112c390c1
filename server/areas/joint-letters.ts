/*
 * Runs letters that author and recipient open at one moment. A letter is announced, marked as
 * delivered once the recipient's side acknowledges it, and gets an opening time when both are
 * ready at once. Letters are kept in the database, while who is in the room of a letter lives only
 * in the map `rooms` and is gone after a restart. Most actions go through `onLetter` and answer
 * with the caller's whole state, so devices can replace what they hold.
 */
import { deleteSome } from '../ground/clearing';
import { readFlag, readId, readInteger, readKey, readList, readRecord, readText } from '../ground/fields';
import { type Area, forPeople, OK, type Request } from '../ground/server';
import {
  announceLetter,
  changeLetter,
  findLetter,
  hideLetter,
  type Letter,
  lettersOf,
  letterTables,
  newLetter,
  openedAt,
  openingOf,
  readRef,
  revokeLetter,
} from '../records/letters';
import { isReachable } from '../records/pairs';

/** A side that waits at a letter says so again every second or so. */
const READY_MS = 5000;
const COUNTDOWN_MS = 3000;
/**
 * How long a report of being in the room counts, and then how long its entry is still kept.
 */
const ROOM_MS = 10_000;

/** Letters that both sides open at one moment, and what all letters share. */
export const jointLetters: Area = {
  tables: letterTables,
  open(server) {
    const { now } = server;
    /** Until when a device is in the room of a letter, and its last report: each counts its own. */
    const rooms = new Map<string, { until: number; seq: number }>();

    /** A letter as the caller sees it: of one that they received, `peer` is the author as well. */
    function sessionOf(caller: string, letter: Letter): object {
      const { id, owner, recipient, ownerReady, recipientReady, seenAt, declinedAt } = letter;
      // Times and marks are stored by role and shown by side: `ownReadyUntil` is `ownerReady` for
      // the author and `recipientReady` for the recipient.
      const isOwn = caller === owner;
      const openAt = openingOf(server, letter);
      return {
        id,
        owner,
        peer: isOwn ? recipient : owner,
        delivered: letter.delivered === 1,
        ownReadyUntil: isOwn ? ownerReady : recipientReady,
        peerReadyUntil: isOwn ? recipientReady : ownerReady,
        ...(openAt !== undefined && { openAt }),
        ...(letter.revoked && { revoked: true }),
        ...((isOwn ? letter.ownerHidden : letter.recipientHidden) && { hidden: true }),
        ...(seenAt !== null && { recipientSeenAt: seenAt }),
        ...(declinedAt !== null && { declinedAt }),
      };
    }

    const state = (caller: string) => ({
      serverTime: now(),
      intents: [],
      matches: [],
      sessions: lettersOf(server, caller, 'together').map(letter => sessionOf(caller, letter)),
    });

    // A letter of another kind is treated as unknown, so these routes can't act on it.
    const find = (caller: string, { owner, id }: Request['body']) => {
      const letter = findLetter(server, caller, readKey(owner), readId(id));
      return letter?.kind === 'together' ? letter : undefined;
    };

    /** An action on a letter that the server knows. */
    const onLetter = (act: (letter: Letter, caller: string, body: Request['body']) => void) =>
      forPeople(({ body }, { key }) => {
        // An unknown letter isn't an error: the caller gets the state without it and can see that
        // it is gone.
        const letter = find(key, body);
        if (letter) act(letter, key, body);
        return state(key);
      });

    /** The caller's copy goes. Before the opening the author takes the letter back with it, and the recipient declines it. */
    function remove(letter: Letter, caller: string): void {
      // Once opened or declined, the letter is settled for both, so only the caller's own copy is
      // hidden.
      const isOver = openedAt(server, letter) !== undefined || letter.declinedAt !== null;
      if (isOver) hideLetter(server, letter, caller);
      else if (caller !== letter.owner) changeLetter(server, letter, { declinedAt: now(), recipientHidden: 1 });
      else revokeLetter(server, 'together', { ...letter, peer: letter.recipient });
    }

    function setReady(letter: Letter, caller: string, isReady: boolean): void {
      // An undelivered letter can't start a countdown, since the recipient may not have its
      // content yet.
      const canOpen = letter.delivered && !letter.revoked && letter.declinedAt === null;
      if (!canOpen || openedAt(server, letter) !== undefined) return;
      // Withdrawing stores 0, which is always in the past, so `areBoth` turns false and the
      // opening is set back to null.
      const until = isReady ? now() + READY_MS : 0;
      const next = { ...letter, ...(caller === letter.owner ? { ownerReady: until } : { recipientReady: until }) };
      const areBoth = next.ownerReady > now() && next.recipientReady > now();
      // If the author reports at 0 ms, that counts until 5000. The recipient reports at 2000, both
      // are ready, and the letter opens at 5000. A further report at 3000 keeps the time that
      // `openingOf` gives; without that, each repeat would push the opening away.
      const openAt = areBoth ? (openingOf(server, letter) ?? now() + COUNTDOWN_MS) : null;
      const { owner, recipient } = changeLetter(server, next, { openAt });
      // Nothing is stored when it opens, so nothing else would tell of it.
      if (openAt) setTimeout(() => server.events.changed([owner, recipient], 'social'), openAt - now()).unref();
    }

    function whereIs(person: string, room: string): 'here' | 'inApp' | 'away' {
      // The space at the end closes the key, so a person whose key merely begins the same isn't
      // matched. One device in the room is enough, whichever it is.
      const side = `${room} ${person} `;
      if ([...rooms].some(([device, { until }]) => until > now() && device.startsWith(side))) return 'here';
      return server.instances.presence(person).state === 'offline' ? 'away' : 'inApp';
    }

    return {
      routes: {
        'GET /api/social/state': forPeople((_request, { key }) => state(key)),

        'POST /api/social/session/create': forPeople(({ body }, { key }) => {
          announceLetter(server, 'together', body, key);
          return state(key);
        }),

        'POST /api/social/session/seen': onLetter((letter, caller) => {
          // Only the recipient's first look is noted; later ones keep the earlier time.
          if (caller === letter.recipient && letter.seenAt === null) changeLetter(server, letter, { seenAt: now() });
        }),
        'POST /api/social/session/hide': onLetter((letter, caller) => void hideLetter(server, letter, caller)),
        'POST /api/social/session/dismiss': onLetter((letter, caller) => void hideLetter(server, letter, caller)),
        'POST /api/social/session/ready': onLetter((letter, caller, body) =>
          setReady(letter, caller, readFlag(body.ready)),
        ),

        'POST /api/social/session/delete': forPeople(({ body }, { key }) => {
          const letter = find(key, body);
          if (letter) remove(letter, key);
          // A letter that was found has been dealt with by `remove`; what follows concerns one
          // that the server doesn't know.
          if (body.cancelPending !== true) return state(key);
          // Its author may have been quicker than the news of it.
          if (!letter) revokeLetter(server, 'together', readRef({ ...body, owner: key }, key));
          return { ...state(key), pendingPurged: true };
        }),

        'POST /api/social/session/recall': forPeople(({ body }, { key }) => {
          // `owner` is placed after the spread and overrides what the body says, so callers can
          // recall only letters of their own.
          revokeLetter(server, 'together', readRef({ ...body, owner: key }, key));
          return { ...state(key), pendingPurged: true };
        }),

        'POST /api/social/session/sync': forPeople(({ body }, { key }) => ({
          serverTime: now(),
          items: readList(body.items, 0, 1000, item => {
            const ref = readRef(readRecord(item), key);
            // `peer` in the reference is the other side as the caller sees it, while `newLetter`
            // needs the recipient. For a caller who isn't the author, that is the caller.
            const recipient = key === ref.owner ? ref.peer : key;
            return sessionOf(
              key,
              find(key, readRecord(item)) ?? newLetter(server, 'together', { ...ref, peer: recipient }),
            );
          }),
        })),

        'POST /api/social/foreground': forPeople(() => OK),

        'POST /api/social/session/presence': forPeople(({ body }, { key }) => {
          const seq = readInteger(body.seq, 0);
          const isHere = readFlag(body.here);
          const instance = readText(body.instance, 1, 64);
          const letter = find(key, body);
          if (!letter) return { self: 'away', peer: 'away' };
          const room = `${letter.owner} ${letter.id}`;
          // Entries outlive their time by ten seconds to remember `seq`. If a device leaves at
          // 20,000 ms with number 8, a delayed "here" with number 7 at 21,000 is still recognised
          // as old.
          for (const [device, { until }] of rooms) if (until + ROOM_MS <= now()) rooms.delete(device);
          const device = `${room} ${key} ${instance}`;
          // Without an entry -1 is compared, so a first report numbered 0 counts. An equal or
          // lower number is ignored.
          if ((rooms.get(device)?.seq ?? -1) < seq) rooms.set(device, { until: isHere ? now() + ROOM_MS : now(), seq });
          const peer = key === letter.owner ? letter.recipient : letter.owner;
          // A peer who can't be reached by the caller is shown as away, whatever their devices
          // report.
          return { self: whereIs(key, room), peer: isReachable(server, key, peer) ? whereIs(peer, room) : 'away' };
        }),
      },
      after: {
        acknowledged(recipient, owner, id) {
          const letter = findLetter(server, recipient, owner, id);
          // Goes to `findLetter` directly, so letters of each kind are marked. A repeated
          // acknowledgement finds 1 and writes nothing.
          if (letter?.delivered === 0) changeLetter(server, letter, { delivered: 1 });
        },
      },
      clear: {
        pair(one, other) {
          const between = 'letters WHERE owner = ? AND recipient = ?';
          // Letters go both ways between two people, so both orders are cleared. The second is
          // tried only when `deleteSome` returns nothing truthy for the first.
          return deleteSome(server, between, one, other) || deleteSome(server, between, other, one);
        },
      },
    };
  },
};
