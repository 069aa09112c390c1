import type { Messenger } from '@/chat/personal/messenger/messenger';

/** Whether a contact can be called now. During a call only its own contact can, while the two don't talk yet. */
export function canCall(hub: Messenger | undefined, peer: string): boolean {
  const dialog = hub?.dialogs.get(peer);
  if (!dialog?.initialized || hub?.server !== 'online' || hub.upgrading || hub.blocked.has(peer)) return false;
  return hub.active === undefined || (hub.active === peer && dialog.call.phase === 'active' && !dialog.call.voice);
}
