import { isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import {
  CALL_ANSWERED_ELSEWHERE,
  CALL_DECLINED,
  CALL_ENDED,
  CALL_ENDED_BY_PEER,
  CALL_MISSED,
  CALL_OVER,
  CALL_TAKEN_BACK,
} from '@/calls/state/call-ends';
import { isMissedCall } from '@/calls/state/call-log-entry';
import { type CallState, hasBrokenOff, isStartCallFailure, liveCall } from '@/calls/state/call-state';
import type { SessionDescription } from '@/model/calls/session-description';
import { everyAwake } from '@/platform/device-sleep';
import { callLine, isUnderWay } from './call-log';
import type { Dialog } from './dialog';
import type { Messenger } from './messenger';

/** How a call ended here that the contact gave up: before this device could ring, or while it did. */
const GIVEN_UP = [CALL_OVER, CALL_TAKEN_BACK];
const KEPT_EVERY_MS = 20_000;
const MISSED_NOTICE = 'Пропущенный звонок: ';
/** How a video call ends when all went well: nothing has to be said of it. */
const ORDINARY_ENDS = [CALL_ENDED, CALL_ENDED_BY_PEER, CALL_DECLINED, CALL_ANSWERED_ELSEWHERE];

/** Takes the call part of a chat from its conversation. */
export function changeCall(hub: Messenger, dialog: Dialog, call: CallState): void {
  const { publicKey: peer, name } = dialog.contact;
  const session = hub.calls.activeReceptionSession;
  const before = dialog.call;
  dialog.call = call;
  if (call.phase === 'ended' && isStartCallFailure(call.reason)) hub.callLog.noteFailure(dialog);
  hub.calls.note(peer, before, call);
  if (liveCall(call)) {
    dialog.error = '';
    // How the call before ended is old by now.
    const last = hub.callLog.entries.find(entry => entry.peer === peer);
    if (hub.toast.text === last?.reason || hub.toast.text === MISSED_NOTICE + name) hub.toast.say('');
  }
  // A conversation that is closed tells once more of its last call: the log has that already.
  if (liveCall(before) && call.session === before.session && call.phase === 'ended') endCall(hub, dialog, before, call);
  if (isUnderWay(call) && (call.phase !== before.phase || call.background !== before.background)) {
    hub.saveLocal().catch(() => {});
  }
  if (call.voice && call.phase === 'active' && before.phase !== 'active') followTalk(hub, dialog, call.session);
  // The server learns at once whether this device is busy.
  if (hub.calls.activeReceptionSession !== session) hub.timetable.askForPresence();
  hub.emit();
}

/** Whoever is gone before a talk is over, or shuts the device in it, still finds in the list how long it was. */
function followTalk(hub: Messenger, dialog: Dialog, session: string): void {
  const end = everyAwake(KEPT_EVERY_MS, asleepSince => {
    if (hub.closed || dialog.call.session !== session || dialog.call.phase !== 'active') end();
    else if (asleepSince === undefined) hub.saveLocal().catch(() => {});
    // The contact has given up long ago.
    else dialog.conversation.calls.finish(CALL_ENDED, undefined, asleepSince);
  });
}

function endCall(hub: Messenger, dialog: Dialog, before: CallState, call: CallState): void {
  const { name } = dialog.contact;
  const { session, video, startedAt, reason = CALL_ENDED } = call;
  const hasNotBegun = video && startedAt === undefined && !ORDINARY_ENDS.includes(reason);
  if (hasBrokenOff(call) || hasNotBegun) hub.toast.say(reason);
  // The phone's call service tells the server of the calls that it ends.
  if (!hub.calls.isEndedByService(session)) hub.api?.releaseCall(session, hub.instance).catch(() => {});
  if (before.voice && isMissedCall(hub.callLog.recordCallLog(callLine(dialog, call)))) {
    hub.toast.say(MISSED_NOTICE + name);
    hub.sound('missed', () => dialog.contact.notificationSound);
  }
  hub.saveLocal().catch(() => {});
}

/** The contact has called while nobody could hear it. `time` is by their clock. */
export function recordMissedCall(hub: Messenger, dialog: Dialog, session: string, time: number, video = false): void {
  const logged = hub.callLog.entries.find(({ id }) => id === session);
  if (logged && !GIVEN_UP.includes(logged.reason)) return;
  const { publicKey: peer, name } = dialog.contact;
  // A time ahead would count as unseen whatever the user opens.
  const known = Math.min(time, sharedTime());
  hub.callLog.recordCallLog({
    id: session,
    peer,
    name,
    time: known,
    incoming: true,
    video,
    reason: CALL_MISSED,
    duration: 0,
  });
  hub.toast.say(MISSED_NOTICE + name);
  hub.saveLocal().catch(() => {});
  hub.emit();
}

/** Whether an incoming call may ring here: this device is free, and no other one of the same person has taken it. */
export async function reserveIncomingCall(
  hub: Messenger,
  dialog: Dialog,
  { voice, session }: SessionDescription,
): Promise<'ok' | 'busy' | 'elsewhere'> {
  const { api, calls } = hub;
  const { publicKey: peer } = dialog.contact;
  if (!calls.makeWay(peer)) return 'busy';
  const isCurrent = calls.follow();
  // A ringing call is taken at the server by whoever answers it.
  const isLocal = voice && hub.system?.reserveOnAnswer;
  const claim = isLocal ? { ok: true } : await api?.claimCall(peer, session, hub.instance);
  if (!isRecord(claim) || claim.ok !== true) return 'elsewhere';
  // Of a contact who was removed meanwhile nobody would ever end the call.
  if (hub.closed || !isCurrent() || hub.dialogs.get(peer) !== dialog) {
    api?.releaseCall(session, hub.instance).catch(() => {});
    return 'elsewhere';
  }
  calls.enter(peer);
  return 'ok';
}
