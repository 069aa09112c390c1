import type { Identity } from '@/core/crypto/identity';
import { changeSocialLetter, listSocialLettersFor, removeSocialLetter } from '@/model/letters/letter-store';
import { type LetterRef, mailboxOpened, type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { markPendingPersonalWithdrawal } from '@/model/messages/withdrawal-markers';
import { isRefusal, statusOf } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { byLetter } from './letter-refs';
import { reconcileSupport, reconcileTogether } from './reconcile';
import { addWithdrawal, dropWithdrawal, type EnvelopeWithdrawal, readWithdrawals } from './withdrawal-list';

/** For whom letters are taken back. Without a client it waits for the next flush. */
type Work = {
  identity: Identity;
  client: ServerClient | undefined;
  /** False once the profile or the server is another one: the work then ends quietly. */
  guard: () => boolean;
};

const flushes = new WeakMap<ServerClient, Promise<void>>();

/**
 * Takes an own letter back. A withdrawn one is gone here at once, whatever the server says; with `recallOnly` it is hidden
 * until the server has agreed.
 */
export async function withdrawOutgoingEnvelope(
  identity: Identity,
  letter: SocialLetter,
  client: ServerClient | undefined,
  guard: () => boolean,
  recallOnly = false,
): Promise<void> {
  if (letter.from !== 'me' || !guard()) throw new Error('Профиль изменился.');
  const { peer, id, mode, secureRoom: room, secureSender: device } = letter;
  const withdrawal: EnvelopeWithdrawal = {
    peer,
    id,
    mode,
    ...(recallOnly && { recallOnly }),
    ...(room && { room, device }),
  };
  await addWithdrawal(identity, withdrawal);
  await carryOut({ identity, client, guard }, withdrawal);
}

/** Carries out all that waits. One that fails doesn't stop the others; the last failure is reported. */
export function flushEnvelopeWithdrawals(
  identity: Identity,
  client: ServerClient,
  guard: () => boolean,
): Promise<void> {
  const running = flushes.get(client);
  if (running !== undefined) return running;
  const flush = carryOutAll({ identity, client, guard }).finally(() => flushes.delete(client));
  flushes.set(client, flush);
  return flush;
}

async function carryOutAll(work: Work): Promise<void> {
  const failures: unknown[] = [];
  for (const withdrawal of await readWithdrawals(work.identity)) {
    if (!work.guard()) return;
    await carryOut(work, withdrawal).catch(failure => failures.push(failure));
  }
  if (failures.length) throw failures.at(-1);
}

async function carryOut(work: Work, withdrawal: EnvelopeWithdrawal): Promise<void> {
  if (!work.guard()) return;
  if (!withdrawal.recallOnly) await withdraw(work, withdrawal);
  else if (withdrawal.mode === 'support') await recallSupport(work, withdrawal);
  else await recallTogether(work, withdrawal);
}

async function withdraw(work: Work, withdrawal: EnvelopeWithdrawal): Promise<void> {
  const { identity, client, guard } = work;
  await markSecureCopy(identity, withdrawal);
  if (!guard()) return;
  const isConfirmed = client?.withdrawPendingEnvelope(identity.publicKey, withdrawal).then(
    () => true,
    () => false,
  );
  const letter = ownLetter(withdrawal);
  const ref = socialLetterRef(letter);
  const letters = await listSocialLettersFor(identity);
  if (letters.some(each => socialLetterRef(each) === ref)) await removeSocialLetter(identity, letter);
  if (await isConfirmed) await dropWithdrawal(identity, withdrawal);
}

async function recallSupport(work: Work, withdrawal: EnvelopeWithdrawal): Promise<void> {
  const { identity, client, guard } = work;
  const { peer, id, room, device } = withdrawal;
  const owner = identity.publicKey;
  const control = await client
    ?.supportRecall({ owner, peer, id }, room, device)
    .catch(failure => acceptRefusal(work, withdrawal, failure));
  if (!guard()) return;
  if (!control) return hide(work, withdrawal);
  if (!control.revoked || control.owner !== owner || control.peer !== peer || control.id !== id) {
    throw new Error('Неверный статус конверта.');
  }
  await markSecureCopy(identity, withdrawal);
  await reconcileSupport(identity, [control]);
  await dropWithdrawal(identity, withdrawal);
}

async function recallTogether(work: Work, withdrawal: EnvelopeWithdrawal): Promise<void> {
  const { identity, client, guard } = work;
  const { peer, id, room, device } = withdrawal;
  const state = await client
    ?.socialRecall({ owner: identity.publicKey, peer, id }, room, device)
    .catch(failure => acceptRefusal(work, withdrawal, failure));
  if (!guard()) return;
  if (!state) return hide(work, withdrawal);
  await markSecureCopy(identity, withdrawal);
  await reconcileTogether(identity, state);
  const letter = ownLetter(withdrawal);
  if (!byLetter(identity, state.sessions).has(socialLetterRef(letter))) await removeSocialLetter(identity, letter);
  await dropWithdrawal(identity, withdrawal);
}

/** After a refusal for good the letter is shown again, and the failure goes on. Any other only means to wait. */
async function acceptRefusal(work: Work, withdrawal: EnvelopeWithdrawal, failure: unknown): Promise<undefined> {
  const { identity, client, guard } = work;
  if (!isRefusal(failure) || !guard()) return;
  if (statusOf(failure) === 409 && withdrawal.mode === 'support') {
    const { peer, id } = withdrawal;
    const [control] = await client!.supportSync([{ owner: identity.publicKey, peer, id }]);
    if (!guard()) return;
    // Only an opened letter can never be recalled.
    if (control?.openedAt === undefined || control.revoked) throw failure;
    await reconcileSupport(identity, [control]);
  } else {
    await changeSocialLetter(
      identity,
      socialLetterRef(ownLetter(withdrawal)),
      ({ senderCopyHidden: _, ...letter }) => letter,
    );
  }
  await dropWithdrawal(identity, withdrawal);
  throw failure;
}

/** While the server has not answered. An opened letter stays in sight. */
function hide({ identity }: Work, withdrawal: EnvelopeWithdrawal): Promise<void> {
  return changeSocialLetter(identity, socialLetterRef(ownLetter(withdrawal)), letter =>
    mailboxOpened(letter) ? letter : { ...letter, senderCopyHidden: true },
  );
}

/** The secure protocol then doesn't send its copy. */
async function markSecureCopy(identity: Identity, { room, peer, id }: EnvelopeWithdrawal): Promise<void> {
  if (room) await markPendingPersonalWithdrawal(identity, peer, id);
}

function ownLetter({ peer, id }: EnvelopeWithdrawal): LetterRef {
  return { peer, from: 'me', id };
}
