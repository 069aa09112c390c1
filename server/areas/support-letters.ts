/*
 * Tracks the state of supportive letters: announced, opened, hidden or recalled. Each route reads
 * a reference to a letter, looks the letter up or changes it through the shared letter records,
 * and answers with the state as the caller sees it. Being hidden is kept separately for author and
 * recipient, so one side's choice doesn't show to the other.
 */
import { readInteger, readList, readRecord } from '../ground/fields';
import { type Area, forPeople, type Request } from '../ground/server';
import {
  announceLetter,
  changeLetter,
  findLetter,
  hideLetter,
  type Letter,
  type LetterRef,
  readRef,
  revokeLetter,
} from '../records/letters';

/** Supportive letters, which their recipient opens alone. */
export const supportLetters: Area = {
  open(server) {
    /** A letter as the caller sees it: of one that they received, `peer` is the author as well. */
    const controlOf = (caller: string, ref: LetterRef, letter: Letter | undefined) => ({
      ...ref,
      revoked: letter?.revoked === 1,
      hidden: (caller === ref.owner ? letter?.ownerHidden : letter?.recipientHidden) === 1,
      ...(!letter && { missing: true }),
      ...(letter?.openAt && { openedAt: letter.openAt }),
    });

    // A letter of another kind is treated as unknown, so these routes can't act on it.
    const find = (caller: string, { owner, id }: LetterRef) => {
      const letter = findLetter(server, caller, owner, id);
      return letter?.kind === 'support' ? letter : undefined;
    };

    /** An action on a letter that the server knows. */
    const onLetter = (act: (letter: Letter, caller: string, body: Request['body']) => Letter) =>
      forPeople(({ body }, { key }) => {
        // For an unknown letter `act` isn't called, and the answer says `missing` instead of
        // failing.
        const ref = readRef(body, key);
        const letter = find(key, ref);
        return controlOf(key, ref, letter && act(letter, key, body));
      });

    return {
      routes: {
        'POST /api/social/support/create': forPeople(({ body }, { key }) => {
          const letter = announceLetter(server, 'support', body, key);
          // The caller is set as owner after the body is spread, so an owner named in the body has
          // no effect.
          return controlOf(key, readRef({ ...body, owner: key }, key), letter);
        }),

        'POST /api/social/support/open': onLetter((letter, caller, body) => {
          // The author can't open their own letter, the first opening time stays, and a recalled
          // letter remains unopened. In these cases the current state is returned unchanged.
          if (caller === letter.owner || letter.openAt !== null || letter.revoked) return letter;
          // A client may report an earlier opening, but not a future one: with the clock at 1500,
          // a reported 2000 is stored as 1500 and a reported 1200 as 1200.
          const earlier = body.legacyOpenedAt === undefined ? server.now() : readInteger(body.legacyOpenedAt, 1);
          return changeLetter(server, letter, { openAt: Math.min(earlier, server.now()) });
        }),

        'POST /api/social/support/hide': onLetter((letter, caller) => hideLetter(server, letter, caller)),

        'POST /api/social/support/recall': forPeople(({ body }, { key }) => {
          const ref = readRef({ ...body, owner: key }, key);
          // The reference goes to `revokeLetter` without a lookup first, so a recall may also name
          // a letter that isn't known here.
          return controlOf(key, ref, revokeLetter(server, 'support', ref));
        }),

        'POST /api/social/support/delete': forPeople(({ body }, { key }) => {
          const ref = readRef(body, key);
          const letter = find(key, ref);
          if (body.cancelPending !== true) return controlOf(key, ref, letter && hideLetter(server, letter, key));
          // The recipient keeps a letter that has arrived.
          const isOnItsWay = ref.owner === key && !letter?.delivered;
          // An author's letter that is unknown or not delivered is recalled. Once it is delivered,
          // or when the recipient asks, it is only hidden for the caller.
          const changed = isOnItsWay ? revokeLetter(server, 'support', ref) : letter && hideLetter(server, letter, key);
          // Set after the spread, so the caller is told that the letter is hidden even when there
          // was none to hide.
          return { ...controlOf(key, ref, changed), hidden: true, pendingPurged: true };
        }),

        'POST /api/social/support/sync': forPeople(({ body }, { key }) => ({
          items: readList(body.items, 0, 1000, item => {
            // Only reads: unknown letters come back as `missing`, in their place in the list.
            const ref = readRef(readRecord(item), key);
            return controlOf(key, ref, find(key, ref));
          }),
        })),
      },
    };
  },
};
