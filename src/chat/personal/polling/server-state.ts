import type { ServerState } from '@/chat/presence-labels';
import type { Messenger } from '../messenger/messenger';

/** Whether that is news. */
export function setServer(hub: Messenger, server: ServerState): boolean {
  const isNews = hub.server !== server;
  hub.server = server;
  return isNews;
}

/** Without the server nobody knows who is there. Whether anything was known. */
export function forgetPresence(hub: Messenger): boolean {
  let hasForgotten = false;
  for (const [peer, presence] of hub.presence) {
    if (presence.state === 'unknown') continue;
    hub.presence.set(peer, { ...presence, state: 'unknown' });
    hasForgotten = true;
  }
  return hasForgotten;
}
