import { isRecord } from '@/basics/record-checks';
import { failureText } from '@/core/i18n/failure-text';
import { accessClient } from '@/net/api/access/access-client';
import type { Conversation } from '../conversation/conversation';
import type { InboxEnvelope } from '../reception/inbox';

const POLL_MS = 1500;

export const serverLinkOperations = {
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
    this.incomingFiles.start();
    this.secureFiles.resume();
    this.incomingVideos.mediaReceiverReady();
    this.outgoingVideos.finishDeliveredVideos();
    this.outgoingVideos.finishReplacements().catch(() => {});
    this.outbox.sendDue();
    flushTheRest(this);
    this.hooks.status('VPS подключён · ожидание собеседника');
    if (!skipInbox) void this.poll();
  },

  /** The network is back: nothing that it cut off waits for its next turn. */
  goOnAfterOutage(this: Conversation): void {
    this.departures.goOn();
    this.incomingFiles.goOn();
    this.incomingVideos.goOnAfterOutage();
    this.secureFiles.goOn();
  },

  /** People are connected by invitations only. */
  async importCode(this: Conversation, _code: string): Promise<void> {
    throw new Error('Прямые соединения отключены. Используйте ссылку-приглашение обновлённой версии.');
  },

  /** Reads the chat's part of the inbox, again and again. */
  async poll(this: Conversation): Promise<void> {
    if (this.closed || !this.server) return;
    this.outbox.sendDue();
    try {
      for (const item of await this.server.inbox(this.peer)) {
        if (this.closed) return;
        if (isRecord(item) && item.sender === this.peer) await deliverItem(this, item as InboxEnvelope);
      }
    } catch (failure) {
      report(this, failure, 'Не удалось получить сообщения.');
    }
    if (this.closed) return;
    flushTheRest(this);
    this.timer = setTimeout(() => this.poll(), POLL_MS);
  },
};

/** One that can't be read doesn't hold back the next. */
async function deliverItem(conversation: Conversation, item: InboxEnvelope): Promise<void> {
  try {
    await conversation.inbox.receive(item);
  } catch (failure) {
    report(conversation, failure, 'Не удалось прочитать конверт.');
  }
}

function report({ closed, hooks }: Conversation, failure: unknown, otherwise: string): void {
  if (!closed) hooks.error(failureText(failure, otherwise));
}

/** Sends all that waits beside messages. What fails is tried again the next time. */
function flushTheRest(conversation: Conversation): void {
  const flushes = [
    conversation.reads.flush(),
    conversation.receipts.flush(),
    conversation.reactions.flush(),
    conversation.locations.flushLocations(),
    conversation.publications.flushSpecialMessages(),
    conversation.deletions.flush(),
  ];
  for (const flush of flushes) flush.catch(() => {});
}
