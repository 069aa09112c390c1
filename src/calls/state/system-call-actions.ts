/*
 * Carries out what the user tapped outside the app: answer, hang up, mute, camera. Each step
 * drains the pending actions, matches them with the chats, and starts those that can be done now
 * without waiting for them. An action stays pending until it is acknowledged, so one that must
 * wait is simply left for a later step. `running` keeps such a later step from starting the same
 * thing twice.
 */
import {
  acknowledgeAndroidAction,
  clearAndroidActions,
  drainAndroidActions,
  pendingAndroidActions,
} from '@/android/reception/notification-actions';
import type { AndroidAction } from '@/native/android-runtime';
import { appState } from '@/platform/app-state';
import { liveCall } from './call-state';
import { isCallVisible } from './call-visibility';
import type { HeldCalls } from './held-calls';
import type { SystemCallDialog, SystemCallHost } from './system-call-host';
import type { Runs } from './system-call-runs';

/**
 * Gives 'true s1' for answering call s1 and 'false s1' for anything else, so a hang-up needn't
 * wait for an answer still under way.
 */
const classOf = ({ kind, session }: AndroidAction) => `${kind === 'answer'} ${session}`;

/** Gives the step that does what the user has asked for on the notices and the call screen of the phone's service. */
export function callActions(
  host: SystemCallHost,
  end: AbortSignal,
  work: Runs,
  held: HeldCalls,
  acted: () => void,
): () => Promise<void> {
  /** For each call one answer at a time, and one of all other things. */
  const running = new Set<string>();
  end.addEventListener('abort', clearAndroidActions);

  async function act({ kind, cameraEnabled }: AndroidAction, dialog: SystemCallDialog, isVisible: boolean) {
    const { call, conversation, contact } = dialog;
    if (kind === 'answer') return call.phase === 'incoming' ? host.accept(contact.publicKey) : undefined;
    if (kind === 'mute') return conversation.calls.mute(!call.localMuted);
    if (kind !== 'camera') return host.hangup(contact.publicKey);
    // Returning counts as done: unlike an answer, a camera action that comes at the wrong time is
    // acknowledged and not kept.
    if (call.phase !== 'active' || !call.video || !isVisible) return;
    await conversation.calls.setCameraEnabled(cameraEnabled ?? call.camera !== 'on');
  }

  async function run(action: AndroidAction, dialog: SystemCallDialog, isVisible: boolean): Promise<void> {
    const { id, kind, session } = action;
    const key = classOf(action);
    running.add(key);
    try {
      await act(action, dialog, isVisible);
      if (!end.aborted) acknowledgeAndroidAction(id);
    } catch {
      const { call } = dialog;
      // After a failure the action is given up only if its call is gone or no longer waits for an
      // answer. Otherwise it stays pending and can be tried again.
      const isPast = call.session !== session || !liveCall(call) || (kind === 'answer' && call.phase !== 'incoming');
      if (isPast && !end.aborted) acknowledgeAndroidAction(id);
    }
    // The key must be free before `acted`, or a step begun from there would pass over the next
    // action of this class.
    running.delete(key);
    if (!end.aborted) acted();
  }

  return async () => {
    await drainAndroidActions();
    const actions = end.aborted ? [] : pendingAndroidActions('call');
    if (actions.length === 0) return;
    // Undefined means that the phone couldn't tell; then the state of the app decides.
    const isVisible = (await isCallVisible(end)) ?? appState.current === 'active';
    for (const action of actions) {
      if (end.aborted) return;
      const { id, kind, session, peer } = action;
      const dialog = peer === undefined ? undefined : host.dialogs.get(peer);
      if (!session || !peer) acknowledgeAndroidAction(id);
      else if (!dialog?.initialized) host.wake();
      else if (dialog.call.session !== session || !liveCall(dialog.call)) {
        acknowledgeAndroidAction(id);
        await held.finish(session).catch(() => {});
      } else if (kind === 'answer' && !isVisible) continue;
      else if (kind === 'answer' && dialog.call.phase === 'incoming' && !dialog.offer) host.wake();
      else if (!running.has(classOf(action))) work.note(run(action, dialog, isVisible));
    }
  };
}
