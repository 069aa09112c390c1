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
      const { storage, activityKey } = this;
      if (this.activityRevision === storage.revision(activityKey) && isFirst(this, groupId)) return;
      const identity = { ...this.identity };
      let order = this.activityOrder;
      // To be read again, unless it is stored as it is here.
      let revision = -1;
      await storage.change(activityKey, text => {
        revision = -1;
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
        revision = storage.revision(activityKey) + (order === stored ? 0 : 1);
        return order === stored ? text : encryptLocal(order, identity, this.random);
      });
      this.assertOpen();
      if (!this.sameDirectoryIdentity(identity)) return;
      this.activityOrder = order;
      this.activityRevision = revision;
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

function isFirst(hub: GroupHub, groupId: string): boolean {
  const group = listedGroup(hub, groupId);
  return group !== undefined && promoteGroupActivity(hub.activityOrder, group, hub.publicKey) === hub.activityOrder;
}
