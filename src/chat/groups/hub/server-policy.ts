import { isIntegerWithin } from '@/basics/record-checks';
import { supportsFilePartBinary } from '@/core/formats/file-part-batch';
import type { GroupHub } from './group-hub';
import type { GroupServerPolicy } from './hub-records';

export const serverPolicyOperations = {
  /** Asks what the server can do, shows the stored groups, and refreshes for the first time. */
  async initialize(this: GroupHub): Promise<void> {
    const [policy] = await Promise.all([this.api.groupRequest('/api/groups/policy'), this.loadLocal()]);
    this.assertOpen();
    this.applyPolicy((policy ?? {}) as GroupServerPolicy);
    this.liveInboxReady = this.protocol === 2 && this.conversations.size > 0;
    await this.refresh();
  },

  applyPolicy(this: GroupHub, policy: GroupServerPolicy): void {
    this.protocol = policy.protocol === 1 ? 1 : 2;
    this.groupVideoStream = policy.groupVideoStream === 1;
    this.progressiveFiles = policy.progressiveFiles === 1;
    this.groupFileReadBatch = supportsFilePartBinary(policy.filePartReadBatch);
    this.messageDeletion = policy.messageDeletion === 2 ? 2 : 0;
    this.deliverySnapshot =
      policy.deliverySnapshot === 1 && this.messageDeletion === 2 && this.api.supportsGroupDeliverySnapshot;
    if (isIntegerWithin(policy.retentionDays, 1)) this.retentionDays = policy.retentionDays;
  },
};
