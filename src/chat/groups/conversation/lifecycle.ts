import { parseGroupSecureLifecycle } from '@/model/messages/groups/group-record';
import { sameRecord } from '@/model/messages/history-lists';
import { registerSecureChatEndpoint } from '@/secure/protocol/chat/endpoints';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { failedSecure, publishedSecure } from '../receiving/delivery-outcome';
import { receiveSecure } from '../receiving/secure-reception';
import type { GroupConversation } from './group-conversation';

export const lifecycleOperations = {
  /** From now on the secure protocol's messages of the group come here. */
  attachSecure(this: GroupConversation): void {
    if (this.closed || this.unregisterSecure) return;
    this.unregisterSecure = registerSecureChatEndpoint(this.publicKey, this.secureTarget, {
      receive: message => receiveSecure(this, message),
      takeOrdinary: () => this.archive.takeLastRows(),
      published: (id, _sequence, guard) => publishedSecure(this, id, guard),
      failed: (failure, guard) => failedSecure(this, failure, guard),
    });
  },

  detachSecure(this: GroupConversation): void {
    this.unregisterSecure?.();
    this.unregisterSecure = undefined;
  },

  /** Takes over how far the leaving or closing of a secure group has come. From the first step on it can only be read. */
  async reconcileLifecycle(this: GroupConversation, value: unknown): Promise<void> {
    const lifecycle = parseGroupSecureLifecycle(value);
    if (lifecycle.room !== secureConversationId({ kind: 'group', groupId: this.summary.id })) {
      throw new Error('Неверный контекст завершения общего чата.');
    }
    if (this.readOnly) {
      this.departures.close();
      this.incomingFiles.pausePendingMedia();
      this.stopWakes();
    }
    if (sameRecord(this.applied?.secureLifecycle, lifecycle)) return;
    await this.serial(() =>
      this.change(record => {
        return sameRecord(record.secureLifecycle, lifecycle) ? record : { ...record, secureLifecycle: lifecycle };
      }),
    );
  },

  setVisible(this: GroupConversation, visible: boolean): void {
    if (this.visible === visible) return;
    this.visible = visible;
    if (!visible) return;
    this.hub.notices.dismissGroupMessageNotice(this.summary.id);
    if (!this.readOnly) this.archive.syncHistory().catch(() => {});
  },

  /** Sends what waits of all kinds, and goes on with files that are to be fetched. */
  async flush(this: GroupConversation): Promise<void> {
    if (this.readOnly) return;
    this.incomingFiles.startPendingMedia();
    this.outbox.flushOutbox();
    await this.deletions.withdraw();
    await this.reads.flushReadMarkers();
    await this.waitingChanges.flushControls();
  },

  async setMuted(this: GroupConversation, muted: boolean): Promise<void> {
    await this.serial(() => this.change(record => (record.muted === muted ? record : { ...record, muted })));
    if (muted) this.hub.notices.dismissGroupMessageNotice(this.summary.id);
  },

  /** Prepares a secure chat before its first message, where one is needed. */
  async prepareProtection(this: GroupConversation): Promise<void> {
    this.assertOpen();
    await prepareSecureChat(this.publicKey, this.secureTarget);
    this.assertOpen();
  },
};
