/*
 * Sets the muted flag of a group in its open conversation first, then in the stored directory, and
 * finally tells listeners; a group without a conversation is left alone.
 */
import { parseDirectory } from '../hub/directory-merge';
import type { GroupHub } from '../hub/group-hub';
import { changeRecord } from '../storage/sealed-record';

export const mutingOperations = {
  /** On this device. */
  async setMuted(this: GroupHub, groupId: string, muted: boolean): Promise<void> {
    const chat = this.conversations.get(groupId);
    if (!chat) return;
    await chat.setMuted(muted);
    // Who announces messages while the app is closed reads it there.
    await changeRecord(this.storage, this.directory.key, this.identity, value => {
      this.assertOpen();
      // Before anything was stored, the groups in memory become the record.
      const groups = value === undefined ? [...this.groups] : parseDirectory(value, this.groups);
      return groups.map(group => (group.id === groupId ? { ...group, muted } : group));
    });
    this.emit();
  },
};
