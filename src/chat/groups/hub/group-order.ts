import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { type Group, memberEpoch } from '@/model/messages/groups/group-record';
import {
  type GroupActivityOrder,
  parseGroupActivityOrder,
  promoteGroupActivity,
  sortGroupsByActivity,
} from '../activity/activity-order';
import { listedGroup } from '../members/server-change';
import type { GroupHub } from './group-hub';

/** The order of the groups by their last message, which is stored beside them. */
export class GroupOrder {
  private readonly key: string;
  private order: GroupActivityOrder = [];
  /** The storage's count of changes at which `order` was read. */
  private revision: number | undefined;

  constructor(private readonly hub: GroupHub) {
    this.key = `roda.group-activity.v1:${hub.publicKey}`;
  }

  sort(groups: readonly Group[]): readonly Group[] {
    return sortGroupsByActivity(groups, this.order, this.hub.publicKey);
  }

  /** Reads the stored order, if it has changed. Whether it has. */
  async read(): Promise<boolean> {
    const { storage } = this.hub;
    const revision = storage.revision(this.key);
    if (this.revision === revision) return false;
    this.order = this.decode(await storage.get(this.key));
    this.revision = revision;
    return true;
  }

  /** Brings a group to the front of the list, if it is still the membership in which something happened. */
  promoteGroup(groupId: string, epoch: string): Promise<void> {
    const { hub, key } = this;
    return hub.directory.serialize(async () => {
      hub.assertOpen();
      hub.hooks.guardProfile?.();
      const { storage } = hub;
      if (this.revision === storage.revision(key) && this.isFirst(groupId)) return;
      const identity = { ...hub.identity };
      let order = this.order;
      // To be read again, unless it is stored as it is here.
      let revision = -1;
      await storage.change(key, text => {
        revision = -1;
        hub.assertOpen();
        hub.hooks.guardProfile?.();
        const group = listedGroup(hub, groupId);
        const isCurrent =
          hub.sameDirectoryIdentity(identity) &&
          hub.conversations.get(groupId)?.epoch === epoch &&
          group &&
          memberEpoch(group, hub.publicKey) === epoch;
        if (!isCurrent) return text;
        const stored = this.decode(text);
        order = promoteGroupActivity(stored, group, hub.publicKey);
        revision = storage.revision(key) + (order === stored ? 0 : 1);
        return order === stored ? text : encryptLocal(order, identity, hub.random);
      });
      hub.assertOpen();
      if (!hub.sameDirectoryIdentity(identity)) return;
      this.order = order;
      this.revision = revision;
      const groups = this.sort(hub.groups);
      if (groups === hub.groups) return;
      hub.directory.reorder(groups);
      hub.emit();
    });
  }

  private isFirst(groupId: string): boolean {
    const group = listedGroup(this.hub, groupId);
    return group !== undefined && promoteGroupActivity(this.order, group, this.hub.publicKey) === this.order;
  }

  /** An order that can't be read counts as none. */
  private decode(text: string | null): GroupActivityOrder {
    if (text === null) return [];
    try {
      return parseGroupActivityOrder(decryptLocal(text, this.hub.identity));
    } catch {
      return [];
    }
  }
}
