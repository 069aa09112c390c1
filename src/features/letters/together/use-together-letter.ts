import { useEffect, useState } from 'react';
import { supportRef } from '@/chat/letters/letter-refs';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import { visibleError } from '@/core/i18n/readable-errors';
import type { SocialLetter } from '@/model/letters/social-letter';
import { useHub, useMessenger } from '@/screens/shell/messenger-context';
import { useTask } from '@/ui/kit/hooks/use-task';
import { useOpening } from '../letter/use-opening';
import { useIsAhead } from './use-is-ahead';
import { useJointRoomPresence } from './use-joint-room';
import { useLetterCall } from './use-letter-call';
import { useLetterMedia } from './use-letter-media';
import { useReadiness } from './use-readiness';

/** A letter that two people open together, as it stands now on this side. Give the view the letter's reference as its key. */
export function useTogetherLetter(letter: SocialLetter) {
  const { peer, from, openedAt, declinedAt } = letter;
  const me = useHub(hub => hub?.publicKey);
  const online = useSocialRuntime(({ online }) => online);
  const session = useSocialRuntime(({ state }) => {
    if (!me) return undefined;
    const { owner, id } = supportRef(letter, me);
    return state.sessions.find(each => each.id === id && each.owner === owner && each.peer === peer);
  });
  const isCovered = useMessenger(({ chatCovered }) => chatCovered);
  // What the server says shows at once: the letter itself is stored a moment later.
  const isOpenNow = useSocialRuntime(({ state }) => (session?.openAt ?? Number.POSITIVE_INFINITY) <= state.serverTime);
  const isDeclined = declinedAt !== undefined || session?.declinedAt !== undefined;
  const isGone = Boolean(session?.revoked || session?.hidden);
  const isOpened = openedAt !== undefined || (isOpenNow && session?.delivered === true && !isDeclined && !isGone);
  const isWaiting = !isOpened && !isDeclined && !isGone;

  const [error, say] = useState('');
  // What the lost server has made fail is over when it is back.
  useEffect(() => {
    if (online) say('');
  }, [online]);
  const { isBusy, run } = useTask();
  const act = (task: () => Promise<void>) => void run(task, say);
  const media = useLetterMedia(letter);
  const room = useJointRoomPresence(letter, isWaiting && !isCovered);
  const canReady = isWaiting && online && !isCovered && media.items !== undefined && session?.delivered === true;
  const { ready, interrupted, setReady } = useReadiness(letter, canReady, say);
  const { call, isLost, continueWithoutCall, start, invite } = useLetterCall(letter, () => setReady(false));

  const isBesideOtherCall = useHub(hub => hub?.calls.isCalling ?? false) && !call;
  const canReachChat = useHub(hub => !hub?.blocked.has(peer) && hub?.dialogs.get(peer)?.initialized === true);
  const isDelivered = isWaiting && online && session?.delivered === true;

  const [isInvited, noteInvitation] = useState(false);
  const [isLookedInto, lookInto] = useState(false);
  useOpening(isOpened, () => lookInto(true));

  return {
    isOpened,
    isDeclined,
    isDelivered: session?.delivered === true,
    online,
    media,
    /** What went wrong last, in Russian. */
    error: visibleError(error || media.error),
    act,
    isBusy,
    room,
    ready,
    interrupted,
    canReady: canReady && !isBusy && !isLost,
    setReady(ready: boolean) {
      say('');
      setReady(ready);
    },
    /** The server counts this side, or the other one, as ready. */
    isOwnReady: useIsAhead(session?.ownReadyUntil ?? 0),
    isPeerReady: useIsAhead(session?.peerReadyUntil ?? 0),
    /** When both will open it, by the shared time. */
    openAt: session?.openAt,
    call,
    isCovered,
    isBesideOtherCall,
    canCall: isDelivered && !isBesideOtherCall && !isBusy && room.self === 'here' && room.peer !== 'away',
    startCall: (isVideo: boolean) => act(() => start(isVideo)),
    isCallLost: isLost && !isOpened,
    continueWithoutCall,
    canInvite: isDelivered && canReachChat && !isBusy,
    invite: () =>
      act(async () => {
        noteInvitation(false);
        await invite();
        noteInvitation(true);
      }),
    /** The other one has an invitation in the chat. */
    isInvited,
    /** What the letter holds is shown: to its sender when they want, to its recipient once it is open. */
    isReadable: from === 'me' ? isLookedInto : isOpened,
    isLookedInto,
    lookInto,
  };
}
