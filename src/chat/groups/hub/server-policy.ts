/*
 * Starts a hub: the server's policy and the stored groups are loaded side by side, the policy
 * becomes settings of the hub, and the first refresh follows. The settings must be there before
 * it, because the refresh chooses its way by `protocol`.
 */
import { isIntegerWithin } from '@/basics/record-checks';
import { supportsFilePartBinary } from '@/core/formats/file-part-batch';
import type { GroupHub } from './group-hub';
import type { GroupServerPolicy } from './hub-records';

export const serverPolicyOperations = {
  /** Asks what the server can do, shows the stored groups, and refreshes for the first time. */
  async initialize(this: GroupHub): Promise<void> {
    const [policy] = await Promise.all([this.api.groupRequest('/api/groups/policy'), this.loadLocal()]);
    this.assertOpen();
    applyPolicy(this, (policy ?? {}) as GroupServerPolicy);
    this.inbox.isReady = this.protocol === 2 && this.conversations.size > 0;
    await this.refresh();
  },
};

function applyPolicy(hub: GroupHub, policy: GroupServerPolicy): void {
  // Anything but 1, even a missing policy, means protocol 2.
  hub.protocol = policy.protocol === 1 ? 1 : 2;
  hub.groupVideoStream = policy.groupVideoStream === 1;
  hub.progressiveFiles = policy.progressiveFiles === 1;
  hub.groupFileReadBatch = supportsFilePartBinary(policy.filePartReadBatch);
  hub.messageDeletion = policy.messageDeletion === 2 ? 2 : 0;
  // Reads `messageDeletion` from the hub, so it has to come after the line that sets it.
  hub.deliverySnapshot =
    policy.deliverySnapshot === 1 && hub.messageDeletion === 2 && hub.api.supportsGroupDeliverySnapshot;
  if (isIntegerWithin(policy.retentionDays, 1)) hub.retentionDays = policy.retentionDays;
}
