import type { Dialog } from './dialog';
import type { Messenger } from './messenger';

const READY_CHECK_MS = 250;
const READY_CHECKS = 40;

export const screenRequestsOperations = {
  async readyDialog(this: Messenger, peer: string): Promise<Dialog> {
    this.wake();
    for (let check = 0; !this.closed && !this.blocked.has(peer); check++) {
      const dialog = this.dialogs.get(peer);
      if (dialog?.initialized) return dialog;
      if (check === READY_CHECKS) throw new Error('Переписка ещё подключается. Попробуйте снова.');
      await new Promise(resolve => setTimeout(resolve, READY_CHECK_MS));
    }
    throw new Error('Контакт недоступен.');
  },

  dismissToast(this: Messenger): void {
    this.toast.say('');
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
