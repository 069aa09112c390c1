import type { Messenger } from '@/chat/personal/messenger/messenger';

/** From all contacts but the blocked ones, since the user last looked. */
export function missedCalls(hub: Messenger | undefined): number {
  if (!hub) return 0;
  let count = 0;
  for (const peer of new Set(hub.callLog.entries.map(call => call.peer))) {
    if (hub.dialogs.has(peer) && !hub.blocked.has(peer)) count += hub.alerts.missedHomeCalls(peer);
  }
  return count;
}
