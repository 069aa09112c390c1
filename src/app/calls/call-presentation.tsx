/*
 * Turns the messenger's current call into the pieces that `CallOverlayProvider` hands to the
 * windows: the whole call, or a strip and a small picture. `kept`, `together` and `expanded`
 * decide between the two, and effects write the result back to the messenger source for other
 * screens. Calls to the hub run through `act`, which stores a failure in the view, while
 * `minimize` and `showCall` change what is seen. `CallWindow` opens the whole call at the root
 * when no modal window shows it already.
 */
import { type ReactNode, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { busyCall, liveCall } from '@/calls/state/call-state';
import { togetherCallPresentation, togetherOwnsCall } from '@/calls/state/together-call';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { visibleError } from '@/core/i18n/readable-errors';
import { NOTICE_DURATION_MS } from '@/core/i18n/use-notice-visible';
import { AudioCallScreen } from '@/screens/calls/audio-call-screen';
import { type CallActions, type ShownCall, shownCall } from '@/screens/calls/shown-call';
import { MinimizedVideoCall } from '@/screens/calls/small/minimized-call';
import { CallReturnBanner } from '@/screens/calls/small/return-banner';
import { VideoCallView } from '@/screens/calls/video-call-view';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { useLook } from '@/ui/theme/look';
import { RuntimeNotices } from '../messenger/runtime-notices';
import { ArrivalStrip, useWaitingArrival } from '../router/arrival-strip';
import {
  CallOverlayCallContent,
  CallOverlayHost,
  CallOverlayProvider,
  CallOverlayRootPresentation,
  type CallPieces,
} from './call-overlay';

/** How the user sees one call. Another one, or its end, is seen anew. */
type View = { readonly of: string; readonly isMinimized: boolean; readonly error: string };

/**
 * The key joins session and end reason: session `a` gives `a undefined` while it runs and `a
 * cancelled` once it was cancelled. Without a call the key is empty, which no call can give
 * because of the space.
 */
function viewOf(call: ShownCall | undefined): View {
  return { of: call ? `${call.session} ${call.endReason}` : '', isMinimized: false, error: '' };
}

/**
 * Shows the call of the messenger over everything else, or its small forms beside it. `error` is what the messenger itself
 * has to say.
 */
export function CallPresentation({ error, children }: { error: string; children: ReactNode }) {
  const messenger = useMessengerSource();
  const call = useHub(shownCall);
  const [kept, setView] = useState(viewOf(undefined));
  const fresh = viewOf(call);
  // Chosen while drawing, not in an effect, so a new call isn't drawn minimized or with the
  // failure of the last one, not even once. An outdated `kept` is passed over, not erased.
  const view = kept.of === fresh.of ? kept : fresh;
  const { subscribe, snapshot } = togetherCallPresentation;
  const together = useSyncExternalStore(subscribe, snapshot);
  const profile = useHub(hub => hub?.publicKey);
  const isElsewhere = call !== undefined && togetherOwnsCall(together, profile, call.contact.publicKey, call);
  // `expanded` remembers the place that was opened, so a new session or another `key` no longer
  // matches, and the call is hidden again without a reset.
  const place = `${call?.session} ${together?.key}`;
  const [expanded, setExpanded] = useState('');
  const isHidden = isElsewhere ? !together?.opened || expanded !== place : view.isMinimized;
  const isCovering = call !== undefined && !isHidden;
  const togetherCallPeer = isElsewhere ? together?.peer : undefined;

  useEffect(() => {
    if (!kept.error) return;
    // No longer than its notice: what is drawn anew later would show it again.
    const timer = setTimeout(() => setView(before => ({ ...before, error: '' })), NOTICE_DURATION_MS);
    return () => clearTimeout(timer);
  }, [kept.error]);

  // Lays `next` over the kept view if its key still fits, and over an untouched view otherwise, so
  // a late failure doesn't bring along the `isMinimized` of an earlier call.
  const change = (next: Partial<View>) => {
    // By now the call may be another one than was drawn.
    const now = viewOf(shownCall(messenger.current().hub));
    setView(before => ({ ...(before.of === now.of ? before : now), ...next }));
  };
  const act = useSteadyHandler(async (step: (hub: Messenger) => Promise<unknown>) => {
    const { hub } = messenger.current();
    change({ error: '' });
    try {
      if (hub) await step(hub);
    } catch (failure) {
      const error = failureText(failure);
      // The call may have ended by it: then the messenger has said so.
      if (error !== hub?.toast.text) change({ error });
    }
  });
  const minimize = useSteadyHandler(() => {
    // Both states are reset, as either may be the one that `isHidden` goes by.
    change({ isMinimized: true });
    setExpanded('');
  });
  const showCall = useSteadyHandler(() => {
    if (!isElsewhere) change({ isMinimized: false });
    else if (together?.opened) setExpanded(place);
  });
  useEffect(() => messenger.change({ showCall }), [messenger, showCall]);
  useEffect(
    () => messenger.change({ chatCovered: isCovering, togetherCallPeer }),
    [messenger, isCovering, togetherCallPeer],
  );

  const arrival = useWaitingArrival();
  const look = useLook();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the pieces keep the colours and the language in which they were drawn
  const pieces = useMemo((): CallPieces => {
    const strip = arrival && <ArrivalStrip arrival={arrival} />;
    if (!call) return { banner: strip, onFullCallRequestClose() {} };
    const { session, video = false, phase, contact } = call;
    const peer = contact.publicKey;
    const actions: CallActions = {
      act: step => void act(step),
      accept: () => void act(hub => hub.accept(peer)),
      hangup: () => void act(hub => hub.hangup(peer)),
      callAgain: () => void act(hub => hub.call(peer, true, video)),
      minimize,
      // Made small first, or the chat would open beneath the whole call.
      openChat() {
        minimize();
        messenger.current().open(peer);
      },
      dismiss: () => messenger.current().hub?.dismissBusy(),
    };
    if (!isHidden) {
      const CallScreen = video ? VideoCallView : AudioCallScreen;
      // The session as `key` gives each call a fresh screen, so nothing a screen remembers passes
      // to the next call.
      return {
        fullCall: (
          <CallOverlayCallContent>
            <CallScreen key={session} call={call} error={t(visibleError(view.error))} actions={actions} />
          </CallOverlayCallContent>
        ),
        onFullCallRequestClose() {
          // Going back dismisses a busy call and makes others small, but does nothing to an
          // incoming one, which stays in sight while it rings.
          if (busyCall(call)) actions.dismiss();
          else if (phase !== 'incoming') minimize();
        },
      };
    }
    // No way back to the call is offered here: either it belongs to what the two do together, or
    // it is no longer live.
    if (isElsewhere || !liveCall(call)) return { banner: strip, onFullCallRequestClose() {} };
    return {
      banner: (
        <>
          <CallReturnBanner call={call} onReturn={showCall} onHangup={actions.hangup} />
          {strip}
        </>
      ),
      mini: video ? <MinimizedVideoCall key={session} call={call} onReturn={showCall} /> : undefined,
      onFullCallRequestClose() {},
    };
  }, [call, arrival, isHidden, isElsewhere, view.error, act, minimize, showCall, messenger, look]);

  // `CallWindow` stands outside the root's host and gives way when a modal host is registered:
  // that host draws `fullCall` itself, and the same call would otherwise be on two screens.
  return (
    <CallOverlayProvider pieces={pieces}>
      <CallOverlayHost>
        <RuntimeNotices error={call ? '' : view.error || error} />
        {children}
      </CallOverlayHost>
      <CallOverlayRootPresentation>
        {hasModal => <CallWindow pieces={pieces} isOpen={isCovering && !hasModal} />}
      </CallOverlayRootPresentation>
    </CallOverlayProvider>
  );
}

/** The window of the whole call. While it fades out it still shows what it did. */
function CallWindow({ pieces, isOpen }: { pieces: CallPieces; isOpen: boolean }) {
  // Minimizing takes `fullCall` out of the pieces at once, so the last one drawn while open is
  // held here. It is written during drawing, so an opening window has its content in the same
  // pass.
  const shown = useRef(pieces.fullCall);
  if (isOpen) shown.current = pieces.fullCall;
  // A modal host around this window would itself count as one and shut it again, hence
  // `callOverlayHost={false}`.
  return (
    <SequencedModal
      visible={isOpen}
      callOverlayHost={false}
      transparent
      animationType="fade"
      edgeToEdgeBarStyle="light-content"
      onRequestClose={pieces.onFullCallRequestClose}
    >
      {shown.current}
    </SequencedModal>
  );
}
