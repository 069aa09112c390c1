/*
 * Finds out whether a live incoming voice call belongs to a letter, and opens that letter. A plain
 * lookup compares the hub's current call with the letters of the social runtime; an effect then
 * hands the arrivals a callback that opens what was found.
 */
import { useEffect } from 'react';
import { liveCall } from '@/calls/state/call-state';
import { openSocial } from '@/chat/letters/social-runtime';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { callEnvelopeLetter } from '@/model/calls/call-envelope';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { arrive } from '@/screens/shell/arrivals';
import { useHub } from '@/screens/shell/messenger-context';

/** Opens the letter from which somebody calls, once for each call. Gives whether there is such a call. */
export function useIncomingTogetherCall(): boolean {
  const letters = useSocialRuntime(({ letters }) => letters);
  const { session, letter, peer } = useHub(hub => calledLetter(hub, letters));
  useEffect(() => {
    // The dependencies are plain strings, so a change elsewhere in the hub doesn't announce the
    // same call again. What `arrive` returns becomes the effect's cleanup.
    if (session && letter) return arrive({ kind: 'call', go: () => openSocial(peer, letter, 'together') });
  }, [session, letter, peer]);
  return letter !== undefined;
}

function calledLetter(
  hub: Messenger | undefined,
  letters: readonly SocialLetter[],
): { session?: string; letter?: string; peer?: string } {
  const { publicKey, calls } = hub ?? {};
  const { active, current } = calls ?? {};
  // Without a hub the destructured values are undefined, which ends here, too.
  if (!publicKey || !active || !current?.togetherEnvelope) return {};
  const { incoming, voice, togetherEnvelope, session } = current;
  if (!incoming || !voice || !liveCall(current)) return {};
  const letter = callEnvelopeLetter(togetherEnvelope, publicKey, active, letters);
  return letter ? { session, letter: socialLetterRef(letter), peer: active } : {};
}
