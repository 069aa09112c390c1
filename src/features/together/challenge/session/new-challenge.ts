import { useEffect } from 'react';
import type { ChallengeDraft } from '@/model/activities/challenge/drafts';
import type { ChallengeThread } from '@/model/activities/challenge/threads';
import { entryRef, sameRef } from '@/model/activities/packet-text';
import type { MessageRef } from '@/model/messages/message-records';
import type { TogetherSource } from '../../recipients/sources';
import { keepMedium, type Medium } from '../media/medium';
import { chosenPeople } from '../sending/put-steps';
import { carriedForm, formOf } from './challenge-form';
import type { ChallengeSession } from './use-challenge-session';
import { hasSavedDraft } from './use-saved-draft';

const DRAFT_EXISTS = 'В этом чате уже есть незавершённый челендж. Сначала продолжите его подготовку.';

export function beginChallenge({ draft, show }: ChallengeSession): void {
  draft.clear();
  show(['list', 'config']);
}

/** Goes on with the challenge that the device has kept. */
export function resumeChallenge({ draft, show }: ChallengeSession, { plan, participants }: ChallengeDraft): void {
  draft.media.clear();
  draft.begin(formOf(plan, participants));
  show(['list', 'config', 'first']);
}

/** Does so at once where the window opens with what stands in the chat already of that challenge. */
export function useResumedChallenge(session: ChallengeSession, initialRoot: MessageRef | undefined): void {
  const { saved } = session.draft;
  const isInitial = !!saved.started && sameRef(entryRef(saved.started.root.entry), initialRoot);
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked when a draft is found, and while nothing is being sent
  useEffect(() => {
    if (isInitial && !session.work.isBusy && session.pages.length === 1) resumeChallenge(session, saved.draft!);
  }, [isInitial]);
}

/** Goes on with an own challenge that was never launched, and of which there is no draft any more. */
export function takeUpChallenge(session: ChallengeSession, { root }: ChallengeThread): Promise<void> {
  const { chat, work, draft, show } = session;
  return work.perform(async signal => {
    const first = await mediumOf(session, root, signal);
    if (!first) return;
    draft.media.put('first', first);
    draft.begin(formOf(root.packet, chosenPeople(chat, root)));
    show(['list', 'config']);
  });
}

/** Shows the selected step as the beginning of a challenge in another group. */
export function carryStep(session: ChallengeSession, target: TogetherSource): Promise<void> {
  const { chat, thread, playback, work, draft, destination, open } = session;
  return work.perform(async signal => {
    const step = playback.selected!;
    if (await hasSavedDraft(target.chat)) throw new Error(DRAFT_EXISTS);
    const medium = await mediumOf(session, step, signal);
    if (!medium) return;
    draft.media.put('first', medium);
    draft.begin(carriedForm(chat, thread!, step));
    destination.setTarget(target.id);
    open('transfer');
  });
}

/** From here on all is about the group into which the step was carried. */
export function settleInTarget({ destination, setRoot, show }: ChallengeSession): void {
  destination.move();
  setRoot(undefined);
  show(['list', 'config', 'order']);
}

/** The photo or video of a step, for another challenge; nothing once the window has closed. */
async function mediumOf(
  { chat, work }: ChallengeSession,
  { entry }: ChallengeThread['contributions'][number],
  signal: AbortSignal,
): Promise<Medium | undefined> {
  const { meta, bytes } = await chat.attachmentData(entry.message, signal);
  const medium = await keepMedium({ meta: { ...meta, caption: undefined }, bytes });
  if (work.isShown.current) return medium;
  medium.dispose();
  return undefined;
}
