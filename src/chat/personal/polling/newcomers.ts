import { hearOtherDevices } from '@/account/vault/vault-sync';
import { timePassed } from '@/basics/time-passed';
import type { Messenger } from '../messenger/messenger';
import type { InboxEnvelope } from '../reception/inbox';
import { inBackground } from './background-work';
import { hasLists } from './server-state';

const PAUSE_MS = 60_000;

/**
 * Whoever writes without being a contact here may have become one on another of the user's devices: their message or call
 * waits until this one has heard of that.
 */
export function lookForNewcomers(hub: Messenger, envelopes: readonly InboxEnvelope[]): void {
  const isUnknown = ({ sender }: InboxEnvelope) => !hub.dialogs.has(sender) && !hub.blocked.has(sender);
  if (!hasLists(hub) || timePassed(hub.newcomersAt) < PAUSE_MS || !envelopes.some(isUnknown)) return;
  hub.newcomersAt = Date.now();
  inBackground(hub, 'newcomers', hearOtherDevices);
}
