import { type Identity, sameKeys } from '@/core/crypto/identity';
import type { GroupHub } from './group-hub';

export const hubLifeOperations = {
  assertOpen(this: GroupHub): void {
    if (this.closed) throw new Error('Общий чат закрыт.');
  },

  /** Tells the owner of a change; a closed hub tells nobody. */
  emit(this: GroupHub): void {
    if (!this.closed) this.hooks.changed?.();
  },

  /** Whether these are still the keys that the hub works with. */
  sameDirectoryIdentity(this: GroupHub, identity: Identity): boolean {
    return sameKeys(this.identity, identity);
  },

  /** When the app leaves the screen. */
  pausePendingMedia(this: GroupHub): void {
    this.pendingMedia.clear();
    for (const conversation of this.conversations.values()) conversation.incomingFiles.pausePendingMedia();
  },

  async clearHistory(this: GroupHub, groupId: string): Promise<void> {
    await this.conversations.get(groupId)?.deletions.clear();
  },

  /** For good. What is stored stays. */
  close(this: GroupHub): void {
    this.closed = true;
    this.directory.close();
    this.directorySync.close();
    this.pendingMedia.clear();
    this.wallpapers.clear();
    this.notices.close();
    for (const conversation of this.conversations.values()) conversation.close();
    this.conversations.clear();
    this.groups = [];
  },
};
