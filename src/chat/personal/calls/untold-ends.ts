import { CALL_DECLINED } from '@/calls/state/call-ends';
import { type CallLogEntry, isUnansweredCall, type UntoldEnd } from '@/calls/state/call-log-entry';
import { tryAll } from '@/chat/try-all';
import type { ChatCore } from '../conversation/chat-core';
import type { Messenger } from '../messenger/messenger';

export function noteUntold(hub: Messenger, session: string, end: UntoldEnd): void {
  changeLine(hub, session, line => ({ ...line, untold: end }));
}

/**
 * Tells the contacts of calls that have ended without a word: the network was gone, or the app, before the server had it.
 * Otherwise they would go on ringing or talking to nobody.
 */
export async function tellEnds(hub: Messenger): Promise<void> {
  const lines = hub.callLog.entries.filter(({ untold }) => untold);
  await tryAll(lines, async line => {
    const dialog = hub.dialogs.get(line.peer);
    if (!dialog) return;
    await hub.histories.initializeDialog(dialog);
    await tellEnd(dialog.conversation, line);
    changeLine(hub, line.id, ({ untold, ...told }) => told);
  });
}

async function tellEnd(chat: ChatCore, line: CallLogEntry): Promise<void> {
  const { id: session, time, video, reason, untold } = line;
  // What only rang here another device of the user may have answered since.
  const hasOnlyRung = reason === CALL_DECLINED || isUnansweredCall(line);
  await chat.transmit(chat.packet('hangup', { session, reason: hasOnlyRung ? 'declined' : 'ended' }));
  if (untold !== 'missed') return;
  // They read when it was.
  await chat.transmit({ ...chat.packet('missed', { session, ...(video && { video }) }), time });
}

function changeLine(hub: Messenger, session: string, change: (line: CallLogEntry) => CallLogEntry): void {
  hub.callLog.change(session, change);
  hub.saveLocal().catch(() => {});
}
