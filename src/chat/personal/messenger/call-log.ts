import { sharedTime } from '@/basics/shared-time';
import type { CallLogEntry } from '@/calls/state/call-log-entry';
import { type CallState, liveCall } from '@/calls/state/call-state';
import type { Dialog } from './dialog';
import { MOST_CALLS } from './local-record-format';
import type { Messenger } from './messenger';

const DECLINED = 'Вы отклонили звонок';

export const callLogOperations = {
  /** Callers save and report the change. */
  recordCallLog(this: Messenger, entry: CallLogEntry): void {
    const others = this.logs.filter(known => !isSameCall(known, entry));
    const known = this.logs.find(other => isSameCall(other, entry));
    this.logs = [known ? merge(known, entry) : entry, ...others].slice(0, MOST_CALLS);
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
        this.logs = [...this.logs, ...lost].sort((one, other) => other.time - one.time).slice(0, MOST_CALLS);
        this.emit();
      }
      throw failure;
    }
  },
};

/** What the list says of a call that ends now. */
export function callLine({ contact }: Dialog, call: CallState): CallLogEntry {
  const { session, video = false, incoming = false, startedAt, reason = 'Звонок завершён' } = call;
  return {
    id: session,
    peer: contact.publicKey,
    name: contact.name,
    time: sharedTime(),
    incoming,
    video,
    reason,
    duration: startedAt === undefined ? 0 : Math.max(0, Math.floor((Date.now() - startedAt) / 1000)),
  };
}

/** What the next start would have to know: the app may be gone before a call that is under way has ended. */
export function callsToStore({ logs, active, dialogs }: Messenger): readonly CallLogEntry[] {
  const dialog = active === undefined ? undefined : dialogs.get(active);
  return dialog && isUnderWay(dialog.call) ? [callLine(dialog, dialog.call), ...logs] : logs;
}

/** Whether a call will have its line however it ends. One that still rings here may be missed. */
export const isUnderWay = (call: CallState) => call.voice && liveCall(call) && call.phase !== 'incoming';

const isSameCall = (one: CallLogEntry, other: CallLogEntry) => one.id === other.id && one.peer === other.peer;

/** A declined call stays declined, whatever its end says later. */
function merge(known: CallLogEntry, entry: CallLogEntry): CallLogEntry {
  if (known.reason !== DECLINED) return entry;
  return { ...known, name: entry.name || known.name, video: known.video || entry.video };
}
