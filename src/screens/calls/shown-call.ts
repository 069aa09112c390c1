import type { VideoStreams } from '@/calls/session/peer-session';
import { callLabel } from '@/calls/state/call-labels';
import { busyCall, type CallState } from '@/calls/state/call-state';
import type { ConversationCalls } from '@/chat/personal/calls/conversation-calls';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';

/** A call with all that its screens draw. */
export type ShownCall = CallState &
  VideoStreams & {
    readonly contact: Contact;
    readonly calls: ConversationCalls;
    /** The contact's voice can't be played now. */
    readonly audioBlocked: boolean;
    /** The two can't hear each other until a new way is found. */
    readonly isRecovering: boolean;
  };

/** What the buttons of a call do. */
export type CallActions = {
  /** Runs a step of the call. A failure becomes the `error` of its screen. */
  act(step: () => Promise<unknown>): void;
  accept(): void;
  hangup(): void;
  /** Calls the same contact once more, in the same way. */
  callAgain(): void;
  minimize(): void;
  openChat(): void;
  /** Takes a call that is over off the screen. */
  dismiss(): void;
};

export type CallScreenProps = {
  call: ShownCall;
  /** Why the last action failed, translated; or the empty text. */
  error: string;
  actions: CallActions;
};

/** The live call, or the one that has just ended unanswered. */
export function shownCall(hub: Messenger | undefined): ShownCall | undefined {
  const peer = hub?.calls.active ?? hub?.calls.busyFeedback?.peer;
  const dialog = peer === undefined ? undefined : hub!.dialogs.get(peer);
  if (!dialog) return undefined;
  const { call, contact, audioBlocked } = dialog;
  const { calls } = dialog.conversation;
  if (hub!.calls.active === undefined && (call.session !== hub!.calls.busyFeedback!.session || !busyCall(call)))
    return undefined;
  return { ...call, ...calls.videoStreams(), contact, calls, audioBlocked, isRecovering: calls.recoveringIce };
}

/** How a call stands, for those who look at it. */
export function callStatus(call: ShownCall): string {
  if (call.isRecovering) return t('Восстанавливаем соединение…');
  return call.audioBlocked && !busyCall(call) ? t('Звук временно недоступен') : callLabel(call);
}

/** Whether the contact's picture can be seen. */
export function hasPeerVideo({ phase, remote, peerCamera }: ShownCall): boolean {
  return phase === 'active' && !!remote && peerCamera !== 'off' && peerCamera !== 'interrupted';
}

/** People know themselves from the mirror; what the back camera sees is no mirror. */
export function isOwnVideoMirrored({ cameraFacing }: ShownCall): boolean {
  return cameraFacing !== 'environment';
}
