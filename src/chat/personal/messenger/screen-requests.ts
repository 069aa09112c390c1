import type { Messenger } from './messenger';

export const screenRequestsOperations = {
  dismissToast(this: Messenger): void {
    this.toast = '';
    this.emit();
  },

  /** The list of calls is on screen: its missed calls are no news any more. */
  dismissHomeCallAlerts(this: Messenger): void {
    this.homeCallAlertsSeenAt = Math.max(Date.now(), this.homeCallAlertsSeenAt);
    this.saveLocal().catch(() => {});
    this.emit();
  },

  /** The contact's own switch was stored; from now on it counts. */
  updateContactSound(this: Messenger, peer: string, notificationSound: boolean): void {
    const dialog = this.dialogs.get(peer);
    if (dialog) dialog.contact = { ...dialog.contact, notificationSound };
    this.emit();
  },

  async linkPreview(this: Messenger, url: string, signal?: AbortSignal): Promise<unknown> {
    return this.api ? this.api.linkPreview(url, signal) : null;
  },
};
