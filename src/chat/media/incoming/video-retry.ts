import { open } from '@/core/crypto/sealed-packets';
import { sameRecord } from '@/model/messages/history-lists';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { ServerClient } from '@/net/api/client/server-client';
import { parseMediaV2Status } from '@/net/api/frames/media-v2-records';
import { keyValueStore } from '@/platform/key-value-store';
import type { Conversation } from '../../personal/conversation/conversation';
import { assertSameMediaV2Manifest, type MediaV2ReceiveJournal } from '../transfer/receive-journal';
import { pairMediaV2OpenControl, parseMediaV2OpenControl } from '../transfer/sealed-headers';
import { isTransferGone, pairReceiver } from './receive-video';
import { endIncoming, incomingCard, isComplete, isJournalOf } from './video-card';

export const videoRetryOperations = {
  /** Goes on with an incoming video from what is stored of its header. */
  async retryMediaV2Incoming(this: Conversation, id: string): Promise<void> {
    this.assertOpen();
    const { server, identity, peer } = this;
    const runtime = this.hooks.mediaV2();
    const card = incomingCard(this, id);
    if (!card?.mediaV2 || card.mediaV2Unavailable || this.mediaV2Receives.has(id)) return;
    if (!runtime || !server) throw new Error('Получение потокового видео сейчас недоступно.');
    const journal = await this.loadMediaV2ReceiveJournal(id);
    if (!journal) throw new Error('Нет проверенного заголовка для возобновления видео.');
    if (journal.kind !== 'pair' || card.time !== journal.time || card.secureRoom || card.secureSender) {
      throw new Error('Карточка видео относится к другой беседе.');
    }
    if (isComplete(card)) await this.assertReceivedCopy(card);
    else if (!isJournalOf(journal, card)) throw new Error('Описание потокового видео изменилось.');

    const { box, checkpoint, time, mode, options, manifest } = journal;
    const receiver = pairReceiver(this, runtime, journal);
    const packet = open(box, identity, peer);
    const isSame =
      packet.id === id &&
      packet.time === time &&
      packet.mode === mode &&
      sameRecord(parseMessageOptions(packet.data, [identity.publicKey, peer]), options);
    if (!isSame) throw new Error('Сохранённый конверт видео изменился.');
    assertSameMediaV2Manifest(parseMediaV2OpenControl(pairMediaV2OpenControl(packet)).manifest, manifest);

    const address = { sender: peer, recipient: identity.publicKey, id, checkpoint, signal: this.historySignal() };
    try {
      parseMediaV2Status(await receiver.status({ ...address, after: -1 }));
    } catch (error) {
      if (!isTransferGone(error) || !(await this.confirmedMediaV2TerminalStatus(journal, server))) throw error;
      // The server forgets a video once it was acknowledged: the reply was lost then.
      const held = incomingCard(this, id);
      return held && isComplete(held) ? this.acknowledgeFinalMediaV2(id) : endIncoming(this, id);
    }
    this.mediaV2Waiting.delete(id);
    await this.receivePairMediaV2Open(packet, box);
  },

  /** One refusal may be a passing fault of the server. Whether it also says no to a second question. */
  async confirmedMediaV2TerminalStatus(
    this: Conversation,
    { owner, peer, mode, origin, id, checkpoint }: MediaV2ReceiveJournal,
    server: ServerClient,
  ): Promise<boolean> {
    const isCurrent = () => !this.closed && this.server === server;
    const isOfThisChat =
      owner === this.identity.publicKey &&
      peer === this.peer &&
      mode === this.mode &&
      origin === server.origin &&
      checkpoint.protocol === 'pair-v2' &&
      checkpoint.epoch === this.mediaV2PairEpoch();
    if (!isCurrent() || !isOfThisChat) return false;
    const failure = await server.mediaV2Status(peer, id, { signal: this.historySignal() }).then(
      () => undefined,
      (error: unknown) => error,
    );
    return isCurrent() && isTransferGone(failure);
  },

  /** Videos that were stored right before the app ended: the server and their senders are still to hear of it. */
  async recoverFinalMediaV2Incoming(this: Conversation): Promise<void> {
    if (!this.hooks.mediaV2()) return;
    const prefix = this.mediaV2ReceiveJournalKey('');
    for (const key of await keyValueStore.getKeys(prefix)) {
      const id = key.slice(prefix.length);
      const card = incomingCard(this, id);
      if (card && isComplete(card)) await this.retryMediaV2Incoming(id).catch(() => {});
    }
  },
};
