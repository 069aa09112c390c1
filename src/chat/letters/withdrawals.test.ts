/*
 * Takes own letters back against a server client made of mocks, and checks what remains of the
 * letter and of the list of withdrawals. Most cases first ask without a client, which changes
 * things on the device alone, and then flush with a server whose answers are scripted. A plain
 * withdrawal removes the letter at once, while a recall hides it until the server agrees or
 * refuses for good. The device is reset and the profile opened anew before each test, so no
 * withdrawal carries over.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Identity } from '@/core/crypto/identity';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { openProfile } from '@/model/contacts/contacts.fixture';
import { listSocialLettersFor, saveSocialLetter } from '@/model/letters/letter-store';
import { letter, peer } from '@/model/letters/letters.fixture';
import type { SocialLetter } from '@/model/letters/social-letter';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { envelopeWithdrawalPending, readWithdrawals } from './withdrawal-list';
import { flushEnvelopeWithdrawals, withdrawOutgoingEnvelope } from './withdrawals';

const { id } = letter('1');
/**
 * Hex of 64 and 32 characters, as the stored list accepts no other room and device.
 */
const secure = { secureRoom: 'd'.repeat(64), secureSender: 'e'.repeat(32) };
const always = () => true;
let me: Identity;

beforeEach(async () => {
  resetDevice();
  me = await openProfile();
});

/** What the server answers to each kind of request; one that is missing fails like a lost connection. */
function serverWith(answers: { [operation: string]: () => unknown }) {
  const lost = () => {
    throw new Error('No connection');
  };
  const operations = ['withdrawPendingEnvelope', 'supportRecall', 'supportSync', 'socialRecall'];
  // The async wrapper turns a thrown error into a rejected promise, which the code under test
  // handles with `catch` and `then`. As mocks, the operations also count their calls.
  const calls = operations.map(name => [name, vi.fn(async () => (answers[name] ?? lost)())] as const);
  return Object.fromEntries(calls) as unknown as ServerClient;
}

/**
 * The status decides what follows: after 500 or 429 the recall goes on waiting, 400 and 403 end
 * it.
 */
const refusedWith = (status: number) => () => {
  throw new ServerRequestError('The server refused', status);
};
/**
 * Reads `me` when called, for it is set just before each test. That is why the table below holds
 * functions instead of ready answers.
 */
const control = (more: object) => ({ owner: me.publicKey, peer, id, revoked: false, hidden: false, ...more });

/** What is left of the letter, and whether its withdrawal still waits. */
async function left(): Promise<[SocialLetter | undefined, boolean]> {
  const [stored] = await listSocialLettersFor(me);
  // The last argument counts recalls that still wait for consent; without it a hidden letter would
  // be reported as not pending.
  return [stored, await envelopeWithdrawalPending(me, peer, id, false, true)];
}

test('a withdrawn letter is gone at once, and the server hears of it when it can', async () => {
  const own = letter('1', secure);
  await saveSocialLetter(me, own);
  await withdrawOutgoingEnvelope(me, own, undefined, always);
  // The same letter again, now with a server that can't be reached. The list knows it by peer and
  // id, so it still has one entry.
  await withdrawOutgoingEnvelope(me, own, serverWith({}), always);
  expect(await left()).toEqual([undefined, true]);
  expect(await readWithdrawals(me)).toHaveLength(1);
  expect(await envelopeWithdrawalPending(me, peer, id, true)).toBe(true);

  const server = serverWith({ withdrawPendingEnvelope: () => {} });
  // Both flushes use the same client, so the second gets the promise of the first and the server
  // is asked once.
  await Promise.all([flushEnvelopeWithdrawals(me, server, always), flushEnvelopeWithdrawals(me, server, always)]);
  expect(server.withdrawPendingEnvelope).toHaveBeenCalledExactlyOnceWith(
    me.publicKey,
    expect.objectContaining({ peer, id, mode: 'support', room: secure.secureRoom, device: secure.secureSender }),
  );
  expect(await readWithdrawals(me)).toEqual([]);
});

const HIDDEN = { senderCopyHidden: true } as const;

// After the mode and the server's answers come what changes in the letter (null when it is gone,
// `{}` when it is back as it was), whether the recall still waits, and the error of the flush.
// When a recall meets 409 and the sync reports `openedAt` 8, the letter returns with
// `recipientOpenedAt` 8, the recall is dropped and the refusal is thrown. If the sync reports no
// opening, the refusal is thrown before anything is dropped, so the letter stays hidden and the
// recall waits.
test.each<
  [
    string,
    SocialLetter['mode'],
    () => { [operation: string]: () => unknown },
    Partial<SocialLetter> | null,
    boolean,
    string?,
  ]
>([
  ['support: agreed', 'support', () => ({ supportRecall: () => control({ revoked: true }) }), null, false],
  ['support: no connection', 'support', () => ({}), HIDDEN, true],
  ['support: a broken server', 'support', () => ({ supportRecall: refusedWith(500) }), HIDDEN, true],
  [
    'support: refused for good',
    'support',
    () => ({ supportRecall: refusedWith(403) }),
    {},
    false,
    'The server refused',
  ],
  [
    'support: opened meanwhile',
    'support',
    () => ({ supportRecall: refusedWith(409), supportSync: () => [control({ openedAt: 8 })] }),
    { recipientOpenedAt: 8 },
    false,
    'The server refused',
  ],
  [
    'support: another conflict',
    'support',
    () => ({ supportRecall: refusedWith(409), supportSync: () => [control({})] }),
    HIDDEN,
    true,
    'The server refused',
  ],
  [
    'support: an answer about something else',
    'support',
    () => ({ supportRecall: () => control({ revoked: true, id: letter('2').id }) }),
    HIDDEN,
    true,
    'Неверный статус конверта.',
  ],
  [
    'together: agreed',
    'together',
    () => ({ socialRecall: () => ({ serverTime: 5, intents: [], matches: [], sessions: [] }) }),
    null,
    false,
  ],
  ['together: too many requests', 'together', () => ({ socialRecall: refusedWith(429) }), HIDDEN, true],
  [
    'together: refused for good',
    'together',
    () => ({ socialRecall: refusedWith(409) }),
    {},
    false,
    'The server refused',
  ],
])('a recall that began offline: %s', async (_, mode, answers, after, isWaiting, failure) => {
  const own = letter('1', { mode });
  await saveSocialLetter(me, own);
  await withdrawOutgoingEnvelope(me, own, undefined, always, true);
  expect(await left()).toEqual([{ ...own, ...HIDDEN }, true]);
  // By default a recall doesn't count as pending, since the server may still refuse it.
  expect(await envelopeWithdrawalPending(me, peer, id)).toBe(false);

  const flush = flushEnvelopeWithdrawals(me, serverWith(answers()), always);
  if (failure) await expect(flush).rejects.toThrow(failure);
  else await flush;
  expect(await left()).toEqual([after ? { ...own, ...after } : undefined, isWaiting]);
});

test('one withdrawal that fails does not stop the next, a changed profile stops all', async () => {
  for (const each of [letter('1'), letter('2')]) {
    await saveSocialLetter(me, each);
    // The first letter is recalled, the second withdrawn outright, so the flush below takes both
    // paths.
    await withdrawOutgoingEnvelope(me, each, undefined, always, each.id === id);
  }
  const server = serverWith({ supportRecall: refusedWith(400), withdrawPendingEnvelope: () => {} });
  // The guard is asked before each withdrawal. When it says no, the flush ends without an error
  // and both stay on the list.
  await flushEnvelopeWithdrawals(me, server, () => false);
  expect(await readWithdrawals(me)).toHaveLength(2);
  // The refusal of the first is kept until the second is through, and then thrown. Both leave the
  // list: one was refused for good, the other confirmed.
  await expect(flushEnvelopeWithdrawals(me, server, always)).rejects.toThrow('The server refused');
  expect(await readWithdrawals(me)).toEqual([]);

  await expect(withdrawOutgoingEnvelope(me, letter('1'), server, () => false)).rejects.toThrow('Профиль изменился.');
  // A received letter is turned away with the same error even though the guard agrees.
  const received = letter('1', { from: 'peer' });
  await expect(withdrawOutgoingEnvelope(me, received, server, always)).rejects.toThrow('Профиль изменился.');
});
