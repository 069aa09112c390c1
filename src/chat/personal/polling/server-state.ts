import { nextNotice } from '@/basics/listeners';
import { outage } from '@/basics/outage';
import type { ServerState } from '@/chat/presence-labels';
import type { Messenger } from '../messenger/messenger';

/** Whether that is news. */
export function setServer(hub: Messenger, server: ServerState): boolean {
  const isNews = hub.server !== server;
  hub.server = server;
  return isNews;
}

/** Whether the server answers, and lets this profile do nothing. */
export const isShutOut = ({ server }: Messenger) => server === 'unauthorized' || server === 'deleted';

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

/**
 * Chats are open before the server has said who was removed or blocked elsewhere, and send nothing until that holds here: they
 * wait for the poll that asks, and not for the rest of it. Fails as a request does without a network. A server that takes
 * nothing says so itself.
 */
export async function waitForLists(hub: Messenger): Promise<void> {
  if (!hasLists(hub)) await Promise.race([nextNotice(hub.listsApplied), hub.pollWork]);
  if (!hasLists(hub) && !isShutOut(hub)) throw outage(new TypeError('Network request failed'));
}

/** Whether the server has said since the start who was removed or blocked. */
export const hasLists = ({ privacyApplied }: Messenger) => privacyApplied.blocks !== '';

/** Nothing that the lost network or server has cut off waits for its next turn. */
export function goOnAfterOutage({ dialogs }: Messenger): void {
  for (const { conversation, initialized } of dialogs.values()) if (initialized) conversation.goOnAfterOutage();
}
