import { clearNativePeerNotifications } from '@/android/push/message-notices';
import { messagePresenceVisible } from '@/android/reception/reception-state';
import type { ChatMessage } from '@/model/messages/message-records';
import type { Messenger } from './messenger';

export const readMarksOperations = {
  /** Whether somebody looks at this chat now. */
  isForegroundChat(this: Messenger, peer: string): boolean {
    return this.visiblePeer === peer && !this.calls.isCalling && messagePresenceVisible();
  },

  /**
   * The chat screen tells whose chat it shows: that chat counts as read. Without a contact none is on screen. The other
   * side hears of it from the conversation.
   */
  markRead(this: Messenger, peer?: string): void {
    const before = this.visiblePeer;
    this.visiblePeer = peer;
    const dialog = peer === undefined ? undefined : this.dialogs.get(peer);
    if (peer === undefined || !dialog?.initialized || !messagePresenceVisible()) return;
    clearNativePeerNotifications(peer);
    if (this.toast.messagePeer === peer) this.dismissToast();
    const { text, voice } = this.alerts.homeAlerts(peer);
    const hadUnread = dialog.unread > 0 || text > 0 || voice > 0;
    // The phone's clock may have been ahead when a message came.
    this.seen.noteRead(peer, Math.max(Date.now(), latestReceipt(dialog.messages)));
    dialog.unread = 0;
    this.alerts.rememberHomeMessageAlerts(peer);
    this.saveLocal().catch(() => {});
    if (hadUnread) this.emit();
    if (peer !== before) this.refreshOpenedNativeChat(peer);
  },
};

/** When the newest of the contact's messages came to this device; 0 when there is none. */
export function latestReceipt(messages: readonly ChatMessage[]): number {
  let latest = 0;
  for (const { from, receivedAt, time } of messages) if (from === 'peer') latest = Math.max(latest, receivedAt ?? time);
  return latest;
}
