import { encryptLocal } from '@/core/crypto/local-sealing';
import { memberEpoch } from '@/model/messages/groups/group-record';
import { promoteGroupActivity, sortGroupsByActivity } from '../activity/activity-order';
import { listedGroup } from '../members/server-change';
import type { GroupHub } from './group-hub';

export const activityPromotionOperations = {
  /** Brings a group to the front of the list, if it is still the membership in which something happened. */
  promoteGroup(this: GroupHub, groupId: string, epoch: string): Promise<void> {
    return this.serializeDirectory(async () => {
      this.assertOpen();
      this.hooks.guardProfile?.();
      const identity = { ...this.identity };
      let order = this.activityOrder;
      await this.storage.change(this.activityKey, text => {
        this.assertOpen();
        this.hooks.guardProfile?.();
        const group = listedGroup(this, groupId);
        const isCurrent =
          this.sameDirectoryIdentity(identity) &&
          this.conversations.get(groupId)?.epoch === epoch &&
          group &&
          memberEpoch(group, this.publicKey) === epoch;
        if (!isCurrent) return text;
        const stored = this.decodeActivity(text);
        order = promoteGroupActivity(stored, group, this.publicKey);
        return order === stored ? text : encryptLocal(order, identity, this.random);
      });
      this.assertOpen();
      if (!this.sameDirectoryIdentity(identity)) return;
      this.activityOrder = order;
      const groups = sortGroupsByActivity(this.groups, order, this.publicKey);
      if (groups === this.groups) return;
      // The list says the same in another order: the next merge has as little to do as before.
      if (this.appliedDirectory?.output === this.groups) {
        this.appliedDirectory = { ...this.appliedDirectory, output: groups };
      }
      this.groups = groups;
      this.emit();
    });
  },
};
