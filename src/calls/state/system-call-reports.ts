/*
 * Brings the phone's call service in line with the calls of all chats, one pass at a time. A pass
 * loads the alert settings, announces missed calls, clears outdated ones and then goes through the
 * chats. `told` remembers by session what the service last heard, so that an unchanged call isn't
 * reported again. Incoming calls and checks with the server run beside the pass, which is why
 * nearly every await is followed by a check that the call is still the same.
 */
import { syncAndroidBackground } from '@/android/reception/background-sync';
import { isRecord } from '@/basics/record-checks';
import { resultWithin } from '@/basics/settles-within';
import { timePassed } from '@/basics/time-passed';
import { androidRuntime } from '@/native/android-runtime';
import { nativeReceptionTrace } from '@/net/events/reception-trace';
import { CALL_ANSWERED_ELSEWHERE, CALL_DECLINED } from './call-ends';
import { callLabel, callRouteLabel } from './call-labels';
import { type CallState, isCalling, liveCall, remoteCallEnd, unansweredEnd } from './call-state';
import { isCallVisible } from './call-visibility';
import type { HeldCalls } from './held-calls';
import { missedCallNotices } from './missed-call-notices';
import { callAlerts, type SystemCallDialog, type SystemCallHost } from './system-call-host';
import type { Runs } from './system-call-runs';

/** So long the server may take to say whether a call is still on; then it rings. */
const ASKING_MS = 1000;
/** The messenger tells of itself far more often. */
const CHECK_EVERY = 2500;

/** Gives the step that tells the phone's service of all calls: which there are, and how they stand. It ends with the first failure. */
export function callReports(host: SystemCallHost, end: AbortSignal, work: Runs, held: HeldCalls): () => Promise<void> {
  const runtime = androidRuntime();
  /** How a call stood when the service was last told of it, by its session. */
  const told = new Map<string, string>();
  // The state for which an incoming call is being reported now, by its session. Changing or
  // deleting the entry makes the running report stop at its next check.
  const preparing = new Map<string, string>();
  let checkedAt = 0;
  let hasAlerts = false;

  // Compares session and phase, not the record itself: muting replaces the record, too, but
  // mustn't stop a report.
  const isCurrent = (dialog: SystemCallDialog, { session, phase }: CallState) =>
    !end.aborted &&
    host.dialogs.get(dialog.contact.publicKey) === dialog &&
    dialog.call.session === session &&
    dialog.call.phase === phase;

  /** Whoever is told of it anew shows and rings by what has changed. */
  const stateOf = ({ call, contact }: SystemCallDialog) => {
    // Whatever is joined here causes a new report when it changes. `hasAlerts` is part of it, so a
    // call reported silently because the settings failed to load is reported again once they are
    // there.
    const { sound, vibration, incomingCalls, ringtone } = callAlerts().current();
    return [call.phase, hasAlerts, sound, vibration, incomingCalls, ringtone, contact.notificationSound].join(':');
  };

  const hold = async (dialog: SystemCallDialog, call: CallState): Promise<boolean> => {
    const { session, video = false } = call;
    if (held.has(session)) return true;
    const { publicKey: peer, name } = dialog.contact;
    await runtime.outgoingCall({ session, peer, name, video, expiresAt: held.expiryOf(session) });
    // If the phase has moved from connecting to active meanwhile, the call stays held but this
    // gives false. `told` is then not set, and the next pass goes on from the held call.
    return (await held.keep(session, peer, isTalking)) && isCurrent(dialog, call);
  };

  async function reportIncoming(dialog: SystemCallDialog, state: string): Promise<void> {
    const call = dialog.call;
    const { session, video = false, togetherEnvelope } = call;
    const { publicKey: peer, name, notificationSound } = dialog.contact;
    const isValid = () => preparing.get(session) === state && isCurrent(dialog, call) && stateOf(dialog) === state;
    const asked = statusOf(host, session, peer).catch(() => undefined);
    // A call that already rings can wait for the answer. A new one waits ASKING_MS at most, and a
    // failed question counts as no answer, so that a slow server doesn't keep it from ringing.
    const status = await (told.get(session) === state ? asked : resultWithin(asked, ASKING_MS));
    if (!isValid()) return;
    const over = unansweredEnd(status);
    if (over) {
      await held.finish(session);
      // Checked again, as the call may have been answered or ended while the service let go of it.
      if (isValid()) endRinging(dialog, over);
      return;
    }
    // The service knows this state already; this run was only to ask the server.
    if (told.get(session) === state) return;
    nativeReceptionTrace('js-ring-prepare');
    const ringtoneUri = hasAlerts
      ? await callAlerts()
          .ringtone()
          .catch(() => '')
      : '';
    nativeReceptionTrace('js-ring-ready');
    if (!isValid()) return;
    await syncAndroidBackground({ forceService: true });
    if (!isValid()) return;
    nativeReceptionTrace('js-report-call');
    const { sound, vibration, incomingCalls } = callAlerts().current();
    // The contact's own switch goes before the general one: false there silences the call even if
    // `incomingCalls` is true. Without loaded settings the call is reported without sound and
    // vibration.
    const isWanted = hasAlerts && (notificationSound ?? incomingCalls);
    await runtime.reportIncomingCall({
      session,
      peer,
      name,
      video,
      expiresAt: held.expiryOf(session),
      ringtoneUri,
      sound: isWanted && sound,
      vibration: isWanted && vibration,
      preferred: video || togetherEnvelope ? 'speaker' : 'receiver',
    });
    // Noted only after the service has kept the call and nothing has changed; otherwise a later
    // pass reports it again.
    if ((await held.keep(session, peer, liveCall)) && isValid()) told.set(session, state);
  }

  function prepareIncoming(dialog: SystemCallDialog): void {
    const { session } = dialog.call;
    const state = stateOf(dialog);
    if (preparing.get(session) === state) return;
    preparing.set(session, state);
    const report = reportIncoming(dialog, state).finally(() => {
      // A newer state may have taken the entry over, and its report must not be stopped by the end
      // of this one.
      if (preparing.get(session) === state) preparing.delete(session);
    });
    work.note(report);
  }

  /** An own call may be over at the server before its contact could say so. */
  async function checkOutgoing(dialog: SystemCallDialog): Promise<void> {
    const { call } = dialog;
    const status = await statusOf(host, call.session, dialog.contact.publicKey);
    // Only a clear `active: false` ends the call. No answer, or an odd one, leaves it on.
    if (!isCurrent(dialog, call) || !held.has(call.session) || status?.active !== false) return;
    await held.finish(call.session);
    if (!isCurrent(dialog, call)) return;
    // As the contact's own signal would end it, which may still be on its way.
    const end = remoteCallEnd(dialog.call, status.reason === 'declined' ? 'declined' : undefined);
    // For a call that is still ringing, 'declined' gives 'Звонок отклонён' with that end reason;
    // any other reason gives 'Собеседник завершил звонок' without one.
    dialog.conversation.calls.finish(end.reason, end.endReason);
  }

  async function tell(dialog: SystemCallDialog): Promise<void> {
    const { call } = dialog;
    const { session, phase, video = false, incoming } = call;
    if (!call.voice || !session) return;
    const isUnanswered = !incoming && (isCalling(call) || phase === 'connecting');
    if (isUnanswered && held.has(session) && timePassed(checkedAt) >= CHECK_EVERY) {
      // Set before asking and shared by all chats, so that the passes that follow quickly don't
      // ask again.
      checkedAt = Date.now();
      work.note(checkOutgoing(dialog));
    }
    if (phase === 'incoming') return prepareIncoming(dialog);
    // The call no longer rings, so a report still being prepared finds its entry gone and stops.
    preparing.delete(session);
    const greet = () => runtime.callConnectedSound?.(session, hasAlerts && callAlerts().current().sound);
    // Done before the comparison with `told`: mute, camera and route change what is shown but are
    // no part of `stateOf`.
    if (isTalking(call) && held.has(session)) {
      await runtime.presentCall?.(session, presentationOf(dialog));
      if (!isCurrent(dialog, call)) return;
      if (phase === 'active') await greet();
    }
    const state = stateOf(dialog);
    if (told.get(session) === state) return;
    if (isTalking(call)) {
      if (!(await hold(dialog, call))) return;
      if (phase === 'connecting') await runtime.answeringCall?.(session);
      else {
        nativeReceptionTrace('js-call-active');
        await runtime.connectedCall(session, video);
        await greet();
      }
    }
    if (phase === 'ended') await held.finish(session);
    // The ended state is noted, too, so the service is told of the end once and not in every pass.
    if (isCurrent(dialog, call)) told.set(session, state);
  }

  const announceMissed = missedCallNotices(host, end);
  return async () => {
    nativeReceptionTrace('js-pump-start');
    // Called for its side effect, which is to note whether the phone's call screen shows; the
    // result isn't needed here.
    await isCallVisible(end);
    hasAlerts = await callAlerts()
      .load()
      .then(
        () => true,
        () => false,
      );
    if (end.aborted) return;
    await announceMissed();
    await held.clear();
    for (const dialog of host.dialogs.values()) {
      if (end.aborted) return;
      await tell(dialog);
    }
    nativeReceptionTrace('js-pump-done');
  };
}

/** What the server says of a call; nothing while there is no server to ask. */
async function statusOf({ api }: SystemCallHost, session: string, peer: string) {
  // Anything but a record counts as no answer, which nobody here takes for the end of a call.
  const status = await api?.nativeCallStatus(session, peer);
  return isRecord(status) ? status : undefined;
}

/** Both have agreed on the call. */
function isTalking({ phase }: CallState): boolean {
  return phase === 'connecting' || phase === 'active';
}

/** What rings here is over at the server. */
export function endRinging(
  { conversation: { calls } }: SystemCallDialog,
  end: NonNullable<ReturnType<typeof unansweredEnd>>,
): void {
  // For example, `active: false` with the reason 'ended' has become 'missed' in `unansweredEnd`
  // and so leads to `giveUpRinging`.
  if (end === 'answered') calls.leaveToOther(CALL_ANSWERED_ELSEWHERE);
  else if (end === 'declined') calls.finish(CALL_DECLINED);
  else calls.giveUpRinging();
}

function presentationOf({ call, contact, conversation }: SystemCallDialog) {
  const { startedAt = 0, localMuted = false, camera = 'off', cameraFacing = 'user', peerCamera } = call;
  const { local, remote } = conversation.calls.videoStreams();
  // An unknown state counts as seen, so a peer that hasn't told of its camera is still shown if
  // there is a stream. The own picture needs exactly 'on'.
  const isPeerSeen = peerCamera !== 'off' && peerCamera !== 'interrupted';
  return {
    label: callLabel(call),
    route: callRouteLabel(call),
    startedAt,
    muted: localMuted,
    camera,
    // A browser's streams have no such name.
    localStream: (camera === 'on' && local?.toURL?.()) || '',
    remoteStream: (isPeerSeen && remote?.toURL?.()) || '',
    cameraFacing,
    photo: contact.photo ?? '',
    ...callAlerts().look(),
  };
}
