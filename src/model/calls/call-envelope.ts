import type { SocialLetter } from '../letters/social-letter';
import type { TogetherEnvelopeRef } from '../messages/message-records';

/** The envelope that a call or an invitation is about; nothing once it was declined or taken back. */
export function callEnvelopeLetter(
  { owner, id }: TogetherEnvelopeRef,
  ownKey: string,
  peerKey: string,
  letters: readonly SocialLetter[],
): SocialLetter | undefined {
  const from = owner === ownKey ? 'me' : 'peer';
  if (from === 'peer' && owner !== peerKey) return undefined;
  return letters.find(
    letter =>
      letter.mode === 'together' &&
      letter.peer === peerKey &&
      letter.from === from &&
      letter.id === id &&
      !letter.senderCopyHidden &&
      letter.declinedAt === undefined,
  );
}
