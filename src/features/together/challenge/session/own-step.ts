import { useEffect } from 'react';
import { refKey } from '@/model/activities/packet-text';
import type { PickedMedia } from '@/platform/media-picker';
import { takenMeanwhile } from '@/screens/media/picking/camera-app';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { type MediumSource, pickMedium } from '../media/medium';
import { challengeThread } from '../sending/put-steps';
import { answerChallenge, finishChallenge, launchChallenge } from '../sending/send-challenge';
import { type ChallengeSession, openThread } from './use-challenge-session';

export function beginAnswer({ draft, open }: ChallengeSession): void {
  draft.clear();
  open('first', 'source');
}

/** Takes or chooses the photo or video of the own step, or that of the example. */
export function pickStep(
  session: ChallengeSession,
  source: MediumSource | PickedMedia[],
  slot: 'first' | 'example' = 'first',
): Promise<void> {
  const { work, draft, leave, open } = session;
  return work.perform(async signal => {
    const medium = await pickMedium(source, cameraPlace(session), signal);
    if (!medium) return;
    if (!work.isShown.current) return medium.dispose();
    draft.media.put(slot, medium);
    if (slot === 'example') return;
    leave('source', 'preview', 'retry');
    open('preview');
  });
}

/** Takes up what the camera took while the device had ended the app behind it. */
export function useTakenStep(session: ChallengeSession): void {
  const takeUp = useSteadyHandler(async () => {
    const taken = await takenMeanwhile(cameraPlace(session));
    if (taken.length) await pickStep(session, taken);
  });
  useEffect(() => {
    takeUp().catch(() => {});
  }, [takeUp]);
}

/** What the camera is opened for. */
function cameraPlace({ own, chat, isCreating, root }: ChallengeSession): string {
  return `${own}:${chat.contextKey}:${isCreating || !root ? 'challenge' : refKey(root)}`;
}

/** Sends the own step, or launches the challenge that begins with it. */
export function sendStep(session: ChallengeSession): Promise<void> {
  const { chat, root, work, draft, isCreating, leave, open } = session;
  return work.perform(async () => {
    leave('retry');
    try {
      if (isCreating) openThread(session, await launchChallenge(work.sending, await draft.keep(), draft.media));
      else {
        await answerChallenge(work.sending, root!, draft.media.first, draft.form.comment.trim());
        leave('first', 'source', 'preview');
      }
      draft.clear();
    } catch (failure) {
      // The page itself says that it is over.
      if (!isCreating && challengeThread(chat, root!).completed) return;
      open('retry');
      throw failure;
    }
  });
}

/** Ends the open challenge, whoever hasn't answered yet. */
export function finishEarly({ root, work, leave }: ChallengeSession): Promise<void> {
  return work.perform(async () => {
    await finishChallenge(work.sending, root!);
    leave('finish', 'details');
  });
}
