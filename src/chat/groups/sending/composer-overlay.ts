/*
 * Hands a change of the composer recovery record, wrapped together with the hub's identity, to
 * storage under the chat's recovery key.
 */
import { sealedPendingTexts } from '@/model/messages/unsent/pending-text';
import type { GroupConversation } from '../conversation/group-conversation';

export const composerOverlayOperations = {
  composerRecoveryChange(this: GroupConversation, change: (stored: string | null) => string | null): Promise<void> {
    return this.hub.storage.change(this.composerRecoveryKey, sealedPendingTexts(this.hub.identity, change));
  },
};
