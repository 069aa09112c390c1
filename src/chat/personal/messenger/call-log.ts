import { deviceTime, sharedTime } from '@/basics/shared-time';
import { CALL_DECLINED, CALL_ENDED } from '@/calls/state/call-ends';
import { type CallLogEntry, isMissedCall } from '@/calls/state/call-log-entry';
import { type CallState, isCalling, liveCall } from '@/calls/state/call-state';
import type { Dialog } from './dialog';
import type { HubCore } from './hub-core';
import { MOST_CALLS } from './local-record-format';
import type { Messenger } from './messenger';
import { endMarksAhead } from './read-marks';

export const callLogOperations = {
  /** Callers save and report the change. */
  recordCallLog(this: Messenger, entry: CallLogEntry): void {
    const others = this.logs.filter(known => !isSameCall(known, entry));
    const known = this.logs.find(other => isSameCall(other, entry));
    this.logs = withinRoom([known ? merge(known, entry) : entry, ...others]);
    if (isMissedCall(entry)) endMarksAhead(this, entry.peer, deviceTime(entry.time));
  },

  deleteCallLog(this: Messenger, entry: CallLogEntry): Promise<void> {
    return this.deleteCallLogs([entry]);
  },

  /** What could not be deleted on the disk comes back. */
  async deleteCallLogs(this: Messenger, entries: readonly CallLogEntry[]): Promise<void> {
    const { identity } = this;
    if (this.closed || !identity) return;
    const isDeleted = (call: CallLogEntry) =>
      entries.some(entry => isSameCall(call, entry) && call.time === entry.time);
    const deleted = this.logs.filter(isDeleted);
    if (deleted.length === 0) return;
    this.logs = this.logs.filter(call => !isDeleted(call));
    this.emit();
    try {
      await this.saveLocal();
    } catch (failure) {
      if (!this.closed && this.identity === identity) {
        const lost = deleted.filter(call => !this.logs.some(known => isSameCall(known, call)));
        this.logs = withinRoom([...this.logs, ...lost].sort((one, other) => other.time - one.time));
        this.emit();
      }
      throw failure;
    }
  },
};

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

/** What the next start would have to know: the app may be gone before a call that is under way has ended. */
export function callsToStore({ logs, calls: { active }, dialogs }: HubCore): readonly CallLogEntry[] {
  const dialog = active === undefined ? undefined : dialogs.get(active);
  if (!dialog || !isUnderWay(dialog.call)) return logs;
  return [{ ...callLine(dialog, dialog.call), untold: isCalling(dialog.call) ? 'missed' : 'ended' }, ...logs];
}

/** Whether a call will have its line however it ends. One that still rings here may be missed. */
export const isUnderWay = (call: CallState) => call.voice && liveCall(call) && call.phase !== 'incoming';

const isSameCall = (one: CallLogEntry, other: CallLogEntry) => one.id === other.id && one.peer === other.peer;

/** A declined call stays declined, whatever its end says later. */
function merge(known: CallLogEntry, entry: CallLogEntry): CallLogEntry {
  if (known.reason !== CALL_DECLINED) return entry;
  return { ...known, name: entry.name || known.name, video: known.video || entry.video };
}
