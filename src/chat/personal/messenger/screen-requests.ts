import type { HomeAlertCounts } from './home-alerts';
import type { Messenger } from './messenger';

export const screenRequestsOperations = {
  dismissToast(this: Messenger): void {
    this.toast = '';
    this.emit();
  },

  homeAlerts(this: Messenger, peer: string): HomeAlertCounts {
    return this.alerts.homeAlerts(peer);
  },

  missedHomeCalls(this: Messenger, peer: string): number {
    return this.alerts.missedHomeCalls(peer);
  },

  dismissHomeAlerts(this: Messenger, peer?: string): void {
    this.alerts.dismissHomeAlerts(peer);
  },

  dismissHomeCallAlerts(this: Messenger): void {
    this.alerts.dismissHomeCallAlerts();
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
