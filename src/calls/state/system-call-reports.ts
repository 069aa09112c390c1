import { nativeBackgroundAccess } from '@/android/reception/background-access';
import { syncAndroidBackground } from '@/android/reception/background-sync';
import { setNativeCallActivityVisible } from '@/android/reception/reception-state';
import { isRecord } from '@/basics/record-checks';
import { resultWithin } from '@/basics/settles-within';
import { timePassed } from '@/basics/time-passed';
import { androidRuntime } from '@/native/android-runtime';
import { nativeReceptionTrace } from '@/net/events/reception-trace';
import { CALL_ANSWERED_ELSEWHERE, CALL_DECLINED } from './call-ends';
import { callLabel, callRouteLabel } from './call-labels';
import { isUnansweredCall } from './call-log-entry';
import { type CallState, isCalling, liveCall, remoteCallEnd, unansweredEnd } from './call-state';
import { callAlerts, type SystemCallDialog, type SystemCallHost } from './system-call-host';
import type { Runs } from './system-call-runs';

/** So long the service rings, or holds a call that it didn't know. */
const RINGING_MS = 45_000;
/** So long the server may take to say whether a call is still on; then it rings. */
const ASKING_MS = 1000;
/** The messenger tells of itself far more often. */
const CHECK_EVERY = 2500;
const MOST_ANNOUNCED = 512;

export type Reports = ReturnType<typeof createReports>;

/** Tells the phone's service of the calls: which there are, and how they stand. */
export function createReports(host: SystemCallHost, end: AbortSignal, work: Runs) {
  const runtime = androidRuntime();
  /** The calls that the service holds, and with whom they are. */
  const held = new Map<string, string>();
  /** How a call stood when the service was last told of it, by its session. */
  const told = new Map<string, string>();
  /** Until when a call rings: what is reported again rings no longer for that. */
  const expiries = new Map<string, number>();
  const preparing = new Map<string, string>();
  let checkedAt = 0;
  /** Missed calls of which the user was told, or that stood in the log at the start. */
  const announced = new Set(host.callLog.entries.filter(isUnansweredCall).map(({ id }) => id));
  let hasAlerts = false;

  const isCurrent = (dialog: SystemCallDialog, { session, phase }: CallState) =>
    !end.aborted &&
    host.dialogs.get(dialog.contact.publicKey) === dialog &&
    dialog.call.session === session &&
    dialog.call.phase === phase;

  /** Whoever is told of it anew shows and rings by what has changed. */
  const stateOf = ({ call, contact }: SystemCallDialog) => {
    const { sound, vibration, incomingCalls, ringtone } = callAlerts().current();
    return [call.phase, hasAlerts, sound, vibration, incomingCalls, ringtone, contact.notificationSound].join(':');
  };

  const finish = async (session: string) => {
    held.delete(session);
    await runtime.finishCall(session);
  };

  /** Whether the service keeps the call that was just reported: it may have ended meanwhile. */
  const keep = async (session: string, peer: string, isWanted: (call: CallState) => boolean): Promise<boolean> => {
    const call = host.dialogs.get(peer)?.call;
    if (end.aborted || call?.session !== session || !isWanted(call)) {
      await finish(session);
      return false;
    }
    held.set(session, peer);
    return true;
  };

  const expiryOf = (session: string) => {
    const expiry = expiries.get(session) ?? Date.now() + RINGING_MS;
    expiries.set(session, expiry);
    return expiry;
  };

  const hold = async (dialog: SystemCallDialog, call: CallState): Promise<boolean> => {
    const { session, video = false } = call;
    if (held.has(session)) return true;
    const { publicKey: peer, name } = dialog.contact;
    await runtime.outgoingCall({ session, peer, name, video, expiresAt: expiryOf(session) });
    return (await keep(session, peer, isTalking)) && isCurrent(dialog, call);
  };

  /** What the server says of a call; nothing while there is no server to ask. */
  const statusOf = async ({ session }: CallState, peer: string) => {
    const status = await host.api?.nativeCallStatus(session, peer);
    return isRecord(status) ? status : undefined;
  };

  async function reportIncoming(dialog: SystemCallDialog, state: string): Promise<void> {
    const call = dialog.call;
    const { session, video = false, togetherEnvelope } = call;
    const { publicKey: peer, name, notificationSound } = dialog.contact;
    const isValid = () => preparing.get(session) === state && isCurrent(dialog, call) && stateOf(dialog) === state;
    const asked = statusOf(call, peer).catch(() => undefined);
    const status = await (told.get(session) === state ? asked : resultWithin(asked, ASKING_MS));
    if (!isValid()) return;
    const over = unansweredEnd(status);
    if (over) {
      await finish(session);
      if (isValid()) endRinging(dialog, over);
      return;
    }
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
    const isWanted = hasAlerts && (notificationSound ?? incomingCalls);
    await runtime.reportIncomingCall({
      session,
      peer,
      name,
      video,
      expiresAt: expiryOf(session),
      ringtoneUri,
      sound: isWanted && sound,
      vibration: isWanted && vibration,
      preferred: video || togetherEnvelope ? 'speaker' : 'receiver',
    });
    if ((await keep(session, peer, liveCall)) && isValid()) told.set(session, state);
  }

  function prepareIncoming(dialog: SystemCallDialog): void {
    const { session } = dialog.call;
    const state = stateOf(dialog);
    if (preparing.get(session) === state) return;
    preparing.set(session, state);
    const report = reportIncoming(dialog, state).finally(() => {
      if (preparing.get(session) === state) preparing.delete(session);
    });
    work.note(report);
  }

  /** An own call may be over at the server before its contact could say so. */
  async function checkOutgoing(dialog: SystemCallDialog): Promise<void> {
    const { call } = dialog;
    const status = await statusOf(call, dialog.contact.publicKey);
    if (!isCurrent(dialog, call) || !held.has(call.session) || status?.active !== false) return;
    await finish(call.session);
    if (!isCurrent(dialog, call)) return;
    // As the contact's own signal would end it, which may still be on its way.
    const end = remoteCallEnd(dialog.call, status.reason === 'declined' ? 'declined' : undefined);
    dialog.conversation.calls.finish(end.reason, end.endReason);
  }

  async function tell(dialog: SystemCallDialog): Promise<void> {
    const { call } = dialog;
    const { session, phase, video = false, incoming } = call;
    if (!call.voice || !session) return;
    const isUnanswered = !incoming && (isCalling(call) || phase === 'connecting');
    if (isUnanswered && held.has(session) && timePassed(checkedAt) >= CHECK_EVERY) {
      checkedAt = Date.now();
      work.note(checkOutgoing(dialog));
    }
    if (phase === 'incoming') return prepareIncoming(dialog);
    preparing.delete(session);
    const greet = () => runtime.callConnectedSound?.(session, hasAlerts && callAlerts().current().sound);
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
    if (phase === 'ended') await finish(session);
    if (isCurrent(dialog, call)) told.set(session, state);
  }

  async function announceMissed(): Promise<void> {
    for (const entry of host.callLog.entries) {
      const { id, peer, name, video } = entry;
      if (!isUnansweredCall(entry) || announced.has(id)) continue;
      const access = await nativeBackgroundAccess();
      if (end.aborted) return;
      if (!access || !runtime.notifyMissedCall) continue;
      await runtime.notifyMissedCall({ owner: access.owner, session: id, peer, name, video });
      announced.add(id);
      if (announced.size > MOST_ANNOUNCED) announced.delete(announced.values().next().value!);
    }
  }

  /** Whether the phone's own call screen shows, or else the app. */
  async function isVisible(): Promise<boolean | undefined> {
    const { callScreen = false, appForeground } = await (runtime.callVisibility ?? runtime.notificationStatus)();
    if (!end.aborted) setNativeCallActivityVisible(callScreen);
    return callScreen || appForeground;
  }

  return {
    keep,
    finish,

    isVisible,

    /** One look at all calls. It ends with the first failure. */
    async pass(): Promise<void> {
      nativeReceptionTrace('js-pump-start');
      await isVisible();
      hasAlerts = await callAlerts()
        .load()
        .then(
          () => true,
          () => false,
        );
      if (end.aborted) return;
      await announceMissed();
      for (const [session, peer] of held) {
        if (host.dialogs.get(peer)?.call.session !== session) await finish(session);
      }
      for (const dialog of host.dialogs.values()) {
        if (end.aborted) return;
        await tell(dialog);
      }
      nativeReceptionTrace('js-pump-done');
    },

    /** The service lets go of every call. */
    close(): void {
      const live = [...host.dialogs.values()].filter(({ call }) => call.voice && liveCall(call));
      for (const session of new Set([...held.keys(), ...live.map(({ call }) => call.session)])) {
        finish(session).catch(() => {});
      }
    },
  };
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
  if (end === 'answered') calls.leaveToOther(CALL_ANSWERED_ELSEWHERE);
  else if (end === 'declined') calls.finish(CALL_DECLINED);
  else calls.giveUpRinging();
}

function presentationOf({ call, contact, conversation }: SystemCallDialog) {
  const { startedAt = 0, localMuted = false, camera = 'off', cameraFacing = 'user', peerCamera } = call;
  const { local, remote } = conversation.calls.videoStreams();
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
