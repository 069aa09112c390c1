import { digestFile, encodeUtf8 } from '@/core/crypto/codecs';
import { supportDraftRepository } from '@/model/letters/drafts/draft-repository';
import { draftStores } from '@/model/letters/drafts/draft-stores';
import { findSocialLetter, removeSocialLetter } from '@/model/letters/letter-store';
import { mailboxOpened, type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import type { Messenger } from '../personal/messenger/messenger';
import { prepareMailboxDraftCopy } from './copy-letter';
import { byLetter, supportRef } from './letter-refs';
import { reconcileSupport } from './reconcile';
import { applySocialState, socialRuntime } from './social-runtime';
import { envelopeWithdrawalPending } from './withdrawal-list';
import { withdrawOutgoingEnvelope } from './withdrawals';

/**
 * How a letter goes: here alone ("hide"), for both with a copy among the drafts ("recall") or without one
 * ("recall-delete"). "legacy" is for a letter to open together that lies in a chat: an own one goes for both until it is
 * opened, a received one is declined.
 */
export type RemovalMode = 'legacy' | 'recall' | 'recall-delete' | 'hide';

type Options = {
  /** The user was warned that there may be something valuable in it. */
  isConfirmedTwice?: boolean;
  /** Called when a recalled letter lies among the drafts, and when it doesn't after all. */
  onDraftSaved?: (() => void) | undefined;
};

/** Nothing is removed before the user has confirmed it once more. */
export class ValuableLetterError extends Error {
  constructor() {
    super('В конверте могут быть ценные подарки. Подтвердите удаление ещё раз.');
  }
}

/** Whether an own letter can be taken back before its recipient knows of it, and so without the server's consent. */
export function canWithdrawPendingEnvelope(letter: SocialLetter): boolean {
  const { from, status, recipientSeenAt, declinedAt } = letter;
  const isKnown = status === 'delivered' || mailboxOpened(letter) || recipientSeenAt !== undefined;
  return from === 'me' && !isKnown && declinedAt === undefined;
}

export async function removeMailboxEnvelope(
  hub: Messenger,
  letter: SocialLetter,
  mode: RemovalMode,
  { isConfirmedTwice = false, onDraftSaved }: Options = {},
): Promise<void> {
  const identity = hub.identity!;
  const isCurrent = () => !hub.closed;
  assertOpen(hub);
  const api = socialRuntime.current().online ? hub.api : undefined;
  const isPending = canWithdrawPendingEnvelope(letter);
  if (mode === 'legacy' && isPending) {
    if (letter.mode === 'together' && !isConfirmedTwice) throw new ValuableLetterError();
    return withdrawOutgoingEnvelope(identity, letter, api, isCurrent);
  }
  const isRecall = mode === 'recall' || mode === 'recall-delete';
  if (isRecall && (letter.from !== 'me' || mailboxOpened(letter))) {
    throw new Error('Отозвать невозможно, конверт просмотрен');
  }
  if (!api && !(isRecall && isPending)) throw new Error('Для удаления подключитесь к серверу.');
  if (isRecall) {
    const recall = () => withdrawOutgoingEnvelope(identity, letter, api, isCurrent, true);
    return mode === 'recall' ? recallToDrafts(hub, letter, recall, onDraftSaved) : recall();
  }

  const ref = supportRef(letter, identity.publicKey);
  // One that the server doesn't know, as from an older backup, is only here.
  if (letter.mode === 'support') {
    const control = await api!.supportHide(ref);
    return control.missing ? removeSocialLetter(identity, letter) : reconcileSupport(identity, [control]);
  }
  const { owner, id } = ref;
  const state = await (mode === 'hide' ? api!.socialHide(owner, id) : api!.socialDelete(owner, id, isConfirmedTwice));
  await applySocialState(hub, state);
  if (!byLetter(identity, state.sessions).has(socialLetterRef(letter))) await removeSocialLetter(identity, letter);
}

/**
 * All of a letter lies among the drafts before it is recalled, once, however often that is tried. One that can't be recalled any
 * more, as when it has just been opened, stays a letter alone.
 */
async function recallToDrafts(
  hub: Messenger,
  letter: SocialLetter,
  recall: () => Promise<void>,
  onDraftSaved = () => {},
): Promise<void> {
  const { peer, id, mode } = letter;
  const identity = hub.identity!;
  const drafts = supportDraftRepository(draftStores[mode], hub.publicKey!);
  const draftId = (await digestFile(encodeUtf8(`rivu-recalled-draft:${peer}:${id}`))).slice(0, 32);
  const isNew = (await drafts.list()).every(draft => draft.id !== draftId);
  if (isNew) await drafts.saveCopy(draftId, await prepareMailboxDraftCopy(hub, letter, peer), () => assertOpen(hub));
  onDraftSaved();
  try {
    await recall();
  } catch (failure) {
    const isWaiting = await envelopeWithdrawalPending(identity, peer, id, false, true);
    if (isNew && !isWaiting && (await findSocialLetter(identity, letter))) {
      await drafts.removeCopy(draftId);
      onDraftSaved();
    }
    throw failure;
  }
}

function assertOpen({ closed }: Messenger): void {
  if (closed) throw new Error('Профиль изменился.');
}
