/*
 * Ties a call to the letter on screen. It picks out the messenger's shown call if that belongs to
 * this letter, registers the letter with togetherCallPresentation while the view is mounted, and
 * switches call adaptation on for a filmed call. When the session changes before the letter is
 * opened, it withdraws readiness through `stopWaiting` and notes whether the call was lost. The
 * returned `start` and `invite` read the hub when they are called, not when the view was drawn.
 */
import { useEffect, useRef, useState } from 'react';
import { togetherCallPresentation, togetherOwnsCall } from '@/calls/state/together-call';
import { supportRef } from '@/chat/letters/letter-refs';
import { awaitLocalMessageSave } from '@/chat/local-save';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { t } from '@/core/i18n/language';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { appState } from '@/platform/app-state';
import { type ShownCall, shownCall } from '@/screens/calls/shown-call';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { unlockSounds } from '@/ui/sounds/ringing';

/** The call beside a letter. It is shown there, and not by the view of calls. */
export function useLetterCall(letter: SocialLetter, stopWaiting: () => void) {
  const messenger = useMessengerSource();
  const isShown = useShown();
  const profile = useHub(hub => hub?.publicKey);
  const { peer, openedAt } = letter;
  const opened = openedAt !== undefined;
  const key = `${profile}:${socialLetterRef(letter)}`;
  const call = useHub(hub => callOf(hub, { key, peer }));

  // One object for the whole life of the view, so that `clear` names the same entry that `set`
  // made.
  const [token] = useState(() => ({}));
  useEffect(() => {
    if (profile) togetherCallPresentation.set(token, { key, profile, peer, opened });
  }, [token, key, profile, peer, opened]);
  // Clearing has an effect of its own: a change of `key` or `opened` only calls `set` again, and
  // the entry goes when the view does.
  useEffect(() => () => togetherCallPresentation.clear(token), [token]);

  const { session, video: isFilmed = false, calls } = call ?? {};
  useEffect(() => {
    if (!calls || !session || !isFilmed) return;
    calls.setTogetherCallAdaptation(session, true);
    // Switches it off for the session it was switched on for, even if another call has taken its
    // place by then.
    return () => calls.setTogetherCallAdaptation(session, false);
  }, [calls, session, isFilmed]);

  const [isLost, setLost] = useState(false);
  // Starts with the session found at mounting, so a view that opens during a call doesn't take it
  // for a new one.
  const last = useRef(session);
  const follow = useSteadyHandler(() => {
    if (last.current === session) return;
    last.current = session;
    // Whoever was ready to open the letter in another company is asked again.
    if (!opened) stopWaiting();
    // Having passed the check above, an undefined session means that there was one before: A →
    // undefined is a loss, while undefined → A and A → B are not.
    setLost(!opened && session === undefined);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a call begins or ends
  useEffect(follow, [follow, session]);

  return {
    call,
    isLost,
    continueWithoutCall: () => setLost(false),
    async start(isVideo: boolean): Promise<void> {
      const hub = messenger.current().hub!;
      const { owner, id } = supportRef(letter, hub.publicKey!);
      await unlockSounds();
      const { self, peer: other } = await hub.api!.socialRoomPresence(owner, id, hub.instance, true);
      // Both waits above take time. If the view, the hub or the app in front is gone by now, the
      // call is dropped without a message, unlike the absence of a person below.
      if (!isShown.current || hub.closed || appState.current !== 'active') return;
      if (self !== 'here' || other === 'away') throw new Error('Для звонка оба участника должны быть в Rivu.');
      stopWaiting();
      setLost(false);
      await hub.call(peer, true, isVideo, { owner, id });
    },
    async invite(): Promise<void> {
      const hub = messenger.current().hub!;
      const { owner, id } = supportRef(letter, hub.publicKey!);
      // Relies on a dialog with the peer; useTogetherLetter sets `canInvite` only when there is an
      // initialized one.
      const { conversation } = hub.dialogs.get(peer)!;
      const text = t('Приглашаю открыть вместе конверт «{0}».', [letter.title]);
      await awaitLocalMessageSave(saved => conversation.sendText(text, saved, { togetherInvite: { owner, id } }));
    },
  };
}

/**
 * A call that belongs to something else counts as none here, which is how useTogetherLetter can
 * tell that the user is busy with another call.
 */
function callOf(hub: Messenger | undefined, letter: { key: string; peer: string }): ShownCall | undefined {
  const profile = hub?.publicKey;
  const call = shownCall(hub);
  if (!profile || !call) return undefined;
  const isOwn = togetherOwnsCall({ ...letter, profile, opened: false }, profile, call.contact.publicKey, call);
  return isOwn ? call : undefined;
}
