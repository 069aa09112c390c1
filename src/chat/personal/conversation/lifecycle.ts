import { accessClient } from '@/net/api/access/access-client';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import { pollInbox } from '../reception/inbox-polling';
import type { Conversation } from './conversation';

export const lifecycleOperations = {
  /** Connects the chat, once, and starts to send what waits. With `skipInbox` somebody else hands it the envelopes. */
  async connectServer(
    this: Conversation,
    origin: string,
    invite = '',
    skipInbox = false,
    instance?: string,
  ): Promise<void> {
    if (this.server) throw new Error('VPS уже подключён. Для смены сервера закройте диалог.');
    const { identity, peer, pairGeneration: epoch } = this;
    const client = await accessClient(origin, this.mode, instance);
    try {
      client.bindOutboundOwner(identity.publicKey);
      client.pairScope = { peer, ...(epoch && { epoch }) };
      client.mayAsk = this.hooks.mayAsk;
      if (invite) await client.register(identity.publicKey, invite);
      else if (!skipInbox) await client.inbox();
    } catch (failure) {
      client.close();
      throw failure;
    }
    if (this.closed || this.server) return client.close();
    this.server = client;
    this.incomingFiles.resumePendingAttachments();
    this.incomingVideos.mediaReceiverReady();
    this.outgoingVideos.finishDeliveredVideos();
    this.outgoingVideos.finishReplacements().catch(() => {});
    this.flush().catch(() => {});
    this.hooks.status('VPS подключён · ожидание собеседника');
    if (!skipInbox) void pollInbox(this);
  },

  /** Sends what waits of all kinds, and goes on with files that are to be fetched. What fails is tried again the next time. */
  async flush(this: Conversation): Promise<void> {
    this.outbox.flushOutbox();
    this.secureFiles.start();
    const { reads, reactions, receipts, locations, publications, deletions } = this;
    await Promise.all([
      reads.flushReadReceipts(),
      reactions.flushReactions(),
      receipts.flushSecureReceipts(),
      locations.flushLocations(),
      publications.purgeExpiredStories(),
      publications.flushSpecialMessages(),
      deletions.flushMessageDeletions(),
    ]);
  },

  /** The network is back: nothing that it cut off waits for its next turn. */
  goOnAfterOutage(this: Conversation): void {
    this.departures.goOn();
    this.incomingFiles.goOn();
    this.incomingVideos.goOnAfterOutage();
    this.secureFiles.goOn();
  },

  /** Prepares a secure chat before its first message, where one is needed. */
  async prepareProtection(this: Conversation): Promise<void> {
    this.assertOpen();
    await prepareSecureChat(this.identity.publicKey, this.secureTarget);
    this.assertOpen();
  },

  /** People are connected by invitations only. */
  async importCode(this: Conversation, _code: string): Promise<void> {
    throw new Error('Прямые соединения отключены. Используйте ссылку-приглашение обновлённой версии.');
  },
};
