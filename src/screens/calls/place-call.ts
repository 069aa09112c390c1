import { liveCall } from '@/calls/state/call-state';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { failureText } from '@/core/i18n/failure-text';
import { unlockSounds } from '@/ui/sounds/ringing';
import type { MessengerContext } from '../shell/messenger-context';

/** Whether a contact can be called now. During a call only its own contact can, while the two don't talk yet. */
export function canCall(hub: Messenger | undefined, peer: string): boolean {
  const dialog = hub?.dialogs.get(peer);
  if (!dialog?.initialized || hub?.server !== 'online' || hub.calls.upgrading || hub.blocked.has(peer)) return false;
  return (
    hub.calls.active === undefined ||
    (hub.calls.active === peer && dialog.call.phase === 'active' && !dialog.call.voice)
  );
}

/** Whether the buttons of a contact lead to a call: during one with them, back to it. */
export function canReachCall(hub: Messenger | undefined, peer: string): boolean {
  return canCall(hub, peer) || (hub !== undefined && hub.calls.active === peer);
}

/** Calls a contact, or shows the call with them that there is. Gives what kept it from that, in Russian, or the empty text. */
export async function placeCall({ hub, showCall }: MessengerContext, peer: string, isVideo: boolean): Promise<string> {
  const call = hub?.dialogs.get(peer)?.call;
  if (call && liveCall(call) && (call.voice || call.phase !== 'active')) {
    showCall();
    return '';
  }
  try {
    await unlockSounds();
    await hub?.call(peer, true, isVideo);
    return '';
  } catch (failure) {
    return failureText(failure);
  }
}
