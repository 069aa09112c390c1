import { deviceTime, sharedTime } from '@/basics/shared-time';
import { CALL_DECLINED, CALL_ENDED } from '@/calls/state/call-ends';
import { type CallLogEntry, isMissedCall } from '@/calls/state/call-log-entry';
import { type CallState, isCalling, isStartCallFailure, liveCall } from '@/calls/state/call-state';
import type { Dialog } from './dialog';
import type { HubCore } from './hub-core';
import { type LocalRecord, MOST_CALLS, type Times } from './local-record-format';

type CallsRecord = Pick<LocalRecord, 'logs' | 'dismissedCallFailures'>;

/** The list of calls, and which failures to call a contact are no news any more. Callers save and report the changes. */
export class CallLog {
  private list: readonly CallLogEntry[] = [];
  /** Up to which time the failures to call a contact were dismissed. */
  private dismissed: Times = new Map();

  constructor(private readonly hub: HubCore) {}

  /** Newest first, at most 100. Always replaced, never changed in place. */
  get entries(): readonly CallLogEntry[] {
    return this.list;
  }

  load({ logs, dismissedCallFailures }: CallsRecord): void {
    this.list = logs;
    this.dismissed = dismissedCallFailures;
  }

  /** What the next start has to know: the app may be gone before a call that is under way has ended. */
  record(): CallsRecord {
    const { active } = this.hub.calls;
    const dialog = active === undefined ? undefined : this.hub.dialogs.get(active);
    const running: CallLogEntry[] = [];
    if (dialog && isUnderWay(dialog.call)) {
      running.push({ ...callLine(dialog, dialog.call), untold: isCalling(dialog.call) ? 'missed' : 'ended' });
    }
    return { logs: [...running, ...this.list], dismissedCallFailures: new Map(this.dismissed) };
  }

  /** Gives what the list says of the call now. */
  recordCallLog(entry: CallLogEntry): CallLogEntry {
    const others = this.list.filter(known => !isSameCall(known, entry));
    const known = this.list.find(other => isSameCall(other, entry));
    const listed = known ? merge(known, entry) : entry;
    this.list = withinRoom([listed, ...others]);
    if (isMissedCall(entry)) this.hub.seen.endAhead(entry.peer, deviceTime(entry.time));
    return listed;
  }

  change(session: string, change: (entry: CallLogEntry) => CallLogEntry): void {
    this.list = this.list.map(entry => (entry.id === session ? change(entry) : entry));
  }

  /** Does save and report it. What could not be deleted on the disk comes back. */
  async deleteCallLogs(entries: readonly CallLogEntry[]): Promise<void> {
    const { hub } = this;
    const { identity } = hub;
    if (hub.closed || !identity) return;
    const isDeleted = (call: CallLogEntry) =>
      entries.some(entry => isSameCall(call, entry) && call.time === entry.time);
    const deleted = this.list.filter(isDeleted);
    if (deleted.length === 0) return;
    this.list = this.list.filter(call => !isDeleted(call));
    hub.emit();
    try {
      await hub.saveLocal();
    } catch (failure) {
      if (!hub.closed && hub.identity === identity) {
        const lost = deleted.filter(call => !this.list.some(known => isSameCall(known, call)));
        this.list = withinRoom([...this.list, ...lost].sort((one, other) => other.time - one.time));
        hub.emit();
      }
      throw failure;
    }
  }

  /** 0 when none was dismissed. */
  failuresDismissedAt(peer: string): number {
    return this.dismissed.get(peer) ?? 0;
  }

  /** A call to the contact could not begin: that is news, whatever was dismissed before. */
  noteFailure(dialog: Dialog): void {
    const dismissedAt = this.failuresDismissedAt(dialog.contact.publicKey);
    dialog.failureTime = Math.max(dialog.failureTime ?? 0, sharedTime(), dismissedAt + 1);
  }

  /** Whether there was any failure to dismiss. */
  dismissFailures({ contact: { publicKey: peer }, failureTime = 0 }: Dialog): boolean {
    const failures = this.list.filter(call => call.peer === peer && isStartCallFailure(call.reason));
    const latest = Math.max(failureTime, ...failures.map(({ time }) => time));
    if (latest <= this.failuresDismissedAt(peer)) return false;
    this.dismissed.set(peer, Math.max(sharedTime(), latest));
    return true;
  }

  forget(peer: string): void {
    this.list = this.list.filter(call => call.peer !== peer);
    this.dismissed.delete(peer);
  }
}

/** A full list lets go of the last line of whoever has the most: nobody calls so often that others are gone from it. */
function withinRoom(logs: readonly CallLogEntry[]): readonly CallLogEntry[] {
  if (logs.length <= MOST_CALLS) return logs;
  const counts = new Map<string, number>();
  for (const { peer } of logs) counts.set(peer, (counts.get(peer) ?? 0) + 1);
  const most = Math.max(...counts.values());
  const last = logs.findLastIndex(({ peer }) => counts.get(peer) === most);
  return withinRoom(logs.filter((_, at) => at !== last));
}

/** What the list says of a call that has ended, or ends now. */
export function callLine({ contact }: Dialog, call: CallState): CallLogEntry {
  const { session, video = false, incoming = false, startedAt, endedAt = Date.now(), reason = CALL_ENDED } = call;
  return {
    id: session,
    peer: contact.publicKey,
    name: contact.name,
    time: sharedTime(endedAt),
    incoming,
    video,
    reason,
    duration: startedAt === undefined ? 0 : Math.max(0, Math.floor((endedAt - startedAt) / 1000)),
  };
}

/** Whether a call will have its line however it ends. One that still rings here may be missed. */
export const isUnderWay = (call: CallState) => call.voice && liveCall(call) && call.phase !== 'incoming';

const isSameCall = (one: CallLogEntry, other: CallLogEntry) => one.id === other.id && one.peer === other.peer;

/** A declined call stays declined, whatever its end says later. */
function merge(known: CallLogEntry, entry: CallLogEntry): CallLogEntry {
  if (known.reason !== CALL_DECLINED) return entry;
  return { ...known, name: entry.name || known.name, video: known.video || entry.video };
}
