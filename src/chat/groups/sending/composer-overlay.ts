import type { GroupConversation } from '../conversation/group-conversation';

export const composerOverlayOperations = {
  composerRecoveryChange(this: GroupConversation, change: (stored: string | null) => string | null): Promise<void> {
    return this.hub.storage.change(this.composerRecoveryKey, change);
  },
};
