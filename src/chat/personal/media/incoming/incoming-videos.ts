import type { PeerPacket, SealedBox } from '@/core/crypto/sealed-packets';
import { isMediaRemoved } from '@/core/storage/media/personal-media-guards';
import { promoteContact } from '@/model/contacts/contact-order';
import type { ChatMessage } from '@/model/messages/message-records';
import { MEDIA_V2_PHONE_REQUIRED } from '@/model/messages/streaming-video-card';
import { statusOf } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { parseMediaV2Status } from '@/net/api/frames/media-v2-records';
import { keyValueStore } from '@/platform/key-value-store';
import type { MediaV2ReceiveJournal } from '../../../media/streaming/receive-journal';
import type { ChatCore } from '../../conversation/chat-core';
import type { DeliveryReceipts } from '../../reception/delivery-receipts';
import type { SecureSource } from '../../reception/receive-packet';
import { FailedVideos } from './failed-videos';
import { isTransferGone, type RunningReceive, startReceiving } from './receive-video';
import { addressOf, askStatus, bindReceiver } from './receiver-binding';
import { readSecureHeader } from './secure-header';
import { incomingCard, isAwaited, isComplete, isJournalOf, isOfMessage, tellProcessed } from './video-card';
import { assertSameHeader, keepHeader, readHeader } from './video-header';
import { loadMediaV2ReceiveJournal, mediaV2ReceiveJournalKey, removeMediaV2ReceiveJournal } from './video-journal';

const NO_SERVER = 'Сервер потокового видео недоступен.';
const NO_COPY = 'Локальная копия видео недоступна.';
const MOST_RECEIVES = 2;
const MOST_WAITING = 64;
/** How the server refuses what its sender has taken back. */
const WITHDRAWN = 410;
const PAUSE_MS = 15_000;
/** After a video has stopped because its sender did: it may go on any moment. */
const FAST_PAUSE_MS = 3000;
const FAST_WINDOW_MS = 12_000;

/** The streamed videos of the peer. Each is shown at once, and fetched behind its message while its sender may still encode it. */
export class IncomingVideos {
  /** Those that are coming in. */
  readonly mediaV2Receives = new Map<string, RunningReceive>();
  /** Those that stopped because their sender did, with the segments that the server had by then. */
  private readonly mediaV2Waiting = new Map<string, number>();
  /** Until then the server is often asked for news of them. */
  private mediaV2FastReconcileUntil = 0;
  private mediaV2ReconcileTimer?: ReturnType<typeof setTimeout> | undefined;
  private mediaV2ReconcileBusy = false;
  /** Those of which the user knows that this device can't play them. */
  private readonly unsupportedMediaV2 = new Set<string>();
  readonly failed = new FailedVideos();

  constructor(
    readonly chat: ChatCore,
    private readonly receipts: DeliveryReceipts,
  ) {}

  /** Takes the header of a video. True when nothing is left to do for it. Until then it stays at the server and comes again. */
  async receivePairMediaV2Open(packet: PeerPacket, envelope: SealedBox): Promise<boolean> {
    const { chat } = this;
    const { server } = chat;
    if (!server) throw new Error(NO_SERVER);
    const journal = readHeader(chat, server, packet, envelope);
    const isNew = await keepHeader(chat, journal);
    return this.take(server, journal, isNew);
  }

  /**
   * Takes the message of a video in a secure chat. It comes once, so all that is needed later is stored by the end. Nothing of
   * the video is awaited: that asks the relay, which waits until this message has been taken.
   */
  async receiveSecureMediaV2(packet: PeerPacket, source: SecureSource): Promise<void> {
    const { chat } = this;
    const { server } = chat;
    if (!server) throw new Error(NO_SERVER);
    const journal = await readSecureHeader(chat, server, packet, source);
    const isNew = await keepHeader(chat, journal);
    const reception = isNew ? this.take(server, journal, true) : this.retryMediaV2Incoming(journal.id);
    reception.catch(() => {});
  }

  /** Goes on with a video from what is stored of its header. */
  async retryMediaV2Incoming(id: string): Promise<void> {
    const { chat } = this;
    chat.assertOpen();
    const { server } = chat;
    const runtime = chat.hooks.mediaV2();
    const card = incomingCard(chat, id);
    if (!card?.mediaV2 || card.mediaV2Unavailable || this.mediaV2Receives.has(id)) return;
    if (!runtime || !server) throw new Error('Получение потокового видео сейчас недоступно.');
    const journal = await loadMediaV2ReceiveJournal(chat, id);
    if (!journal) throw new Error('Нет проверенного заголовка для возобновления видео.');
    if (!isOfMessage(journal, card)) throw new Error('Карточка видео относится к другой беседе.');
    if (isComplete(card)) await this.assertReceivedCopy(card);
    else if (!isJournalOf(journal, card)) throw new Error('Описание потокового видео изменилось.');
    if (journal.kind === 'pair') assertSameHeader(chat, journal);

    try {
      const { transport } = bindReceiver(chat, runtime, journal);
      parseMediaV2Status(await transport.status({ ...addressOf(chat, journal), after: -1 }));
    } catch (error) {
      if (!isTransferGone(error) || !(await this.confirmedMediaV2TerminalStatus(journal, server))) throw error;
      // The server forgets a video once it was acknowledged: the reply was lost then.
      const held = incomingCard(chat, id);
      return held && isComplete(held) ? this.acknowledgeFinalMediaV2(id) : this.end(id);
    }
    this.mediaV2Waiting.delete(id);
    await this.take(server, journal, false);
  }

  /** Tells the sender that their video is here, and the server with `acknowledge`. Last of all the journal goes. */
  async acknowledgeFinalMediaV2(id: string, acknowledge?: () => Promise<unknown>): Promise<void> {
    const { chat } = this;
    const card = incomingCard(chat, id);
    if (!card || !isComplete(card)) throw new Error(NO_COPY);
    await this.receipts.confirm(id, card.readAt !== undefined, card.secureRoom !== undefined);
    await acknowledge?.();
    await removeMediaV2ReceiveJournal(chat, id);
  }

  /** One refusal may be a passing fault of the server. Whether it also says no to a second question. */
  async confirmedMediaV2TerminalStatus(journal: MediaV2ReceiveJournal, server: ServerClient): Promise<boolean> {
    const { chat } = this;
    const { owner, peer, mode, origin } = journal;
    const isCurrent = () => !chat.closed && chat.server === server;
    const isOfThisChat =
      owner === chat.identity.publicKey && peer === chat.peer && mode === chat.mode && origin === server.origin;
    if (!isCurrent() || !isOfThisChat) return false;
    const failure = await askStatus(chat, server, journal).then(
      () => undefined,
      (error: unknown) => error,
    );
    return isCurrent() && isTransferGone(failure);
  }

  /** The server has confirmed that a video is gone: it will never be whole, and nobody needs its beginning. */
  async end(id: string): Promise<void> {
    const { chat } = this;
    await chat.changeMessage({ id, from: 'peer' }, card =>
      isAwaited(card) ? { ...card, mediaDownload: 'failed', mediaV2Unavailable: true } : undefined,
    );
    await removeMediaV2ReceiveJournal(chat, id);
    if (!incomingCard(chat, id)?.mediaV2Unavailable) return;
    this.mediaV2Receives.get(id)?.cancel();
    await chat.hooks.mediaV2()?.removeTransfer(id, 'receive');
  }

  /** The chat can receive videos, or can again. */
  mediaReceiverReady(): void {
    const { closed, server } = this.chat;
    if (closed || !server) return;
    this.scheduleMediaV2OpenReconciliation(server, 0);
    this.recoverFinalMediaV2Incoming().catch(() => {});
  }

  /** One look at every video that is still to come, the newest first. Some begin again, others turn out to be gone. */
  async reconcileMediaV2OpenCards(server: ServerClient): Promise<void> {
    const { chat } = this;
    const arrival = ({ receivedAt, time }: ChatMessage) => receivedAt ?? time;
    const cards = [...chat.pendingWork().awaitedVideos].sort((one, other) => arrival(other) - arrival(one));
    for (const card of cards) {
      if (chat.closed || chat.server !== server) return;
      await this.reconcile(server, card).catch(() => {});
    }
  }

  /** A sender has stopped for so long that nobody waits any more. With `server`, it is asked for news at once and often. */
  rememberMediaV2Waiting(id: string, segmentCount: number, server?: ServerClient): void {
    const { chat, mediaV2Waiting: waiting } = this;
    waiting.delete(id);
    waiting.set(id, segmentCount);
    if (waiting.size > MOST_WAITING) waiting.delete(waiting.keys().next().value!);
    if (!server || chat.closed || chat.server !== server) return;
    this.mediaV2FastReconcileUntil = Date.now() + FAST_WINDOW_MS;
    this.reconcileNow(server);
  }

  /** Doesn't wait for the next look at the videos that are still to come. */
  reconcileNow(server: ServerClient): void {
    clearTimeout(this.mediaV2ReconcileTimer);
    this.mediaV2ReconcileTimer = undefined;
    this.scheduleMediaV2OpenReconciliation(server, 0);
  }

  /** The user wants a video that couldn't be fetched. */
  retry(id: string): Promise<void> {
    this.failed.forget(id);
    return this.retryMediaV2Incoming(id);
  }

  /** The network is back: nothing that it cut off waits for its next turn. */
  goOnAfterOutage(): void {
    const { server } = this.chat;
    this.failed.endPauses();
    if (server) this.reconcileNow(server);
  }

  /** Its message is being deleted. */
  cancel(id: string): void {
    this.mediaV2Receives.get(id)?.cancel();
    this.mediaV2Waiting.delete(id);
    this.failed.forget(id);
    this.chat.hooks.mediaV2()?.forgetPlayable(id);
  }

  close(): void {
    for (const id of this.mediaV2Waiting.keys()) this.chat.hooks.mediaV2()?.forgetPlayable(id);
    clearTimeout(this.mediaV2ReconcileTimer);
  }

  /** Looks after the videos that are still to come, now and again, for as long as there are any. */
  private scheduleMediaV2OpenReconciliation(server: ServerClient, delayMs?: number): void {
    const { chat } = this;
    const isCurrent = () => !chat.closed && chat.server === server;
    const isIdle = this.mediaV2ReconcileTimer === undefined && !this.mediaV2ReconcileBusy;
    if (!isCurrent() || !isIdle || !chat.pendingWork().awaitedVideos.length) return;
    const pause = Date.now() < this.mediaV2FastReconcileUntil ? FAST_PAUSE_MS : PAUSE_MS;
    this.mediaV2ReconcileTimer = setTimeout(async () => {
      this.mediaV2ReconcileTimer = undefined;
      if (!isCurrent()) return;
      this.mediaV2ReconcileBusy = true;
      await this.reconcileMediaV2OpenCards(server).catch(() => {});
      this.mediaV2ReconcileBusy = false;
      this.scheduleMediaV2OpenReconciliation(server);
    }, delayMs ?? pause);
  }

  /** Begins to fetch a video whose header is stored, or finishes one that is here. True when nothing is left to do for it. */
  private async take(server: ServerClient, journal: MediaV2ReceiveJournal, isNew: boolean): Promise<boolean> {
    const { chat } = this;
    const { id } = journal;
    const runtime = chat.hooks.mediaV2();
    const card = incomingCard(chat, id);
    // The user has deleted it: a header that nobody takes would come again for ever. Nothing else would tell its sender.
    if (!card) {
      await this.receipts.confirm(id, false, journal.kind === 'secure');
      return true;
    }
    this.scheduleMediaV2OpenReconciliation(server, 0);
    if (isNew) {
      promoteContact(chat.peer, chat.identity.publicKey).catch(() => {});
      void tellProcessed(chat, id);
    }
    if (card.mediaV2Unavailable) return true;
    if (!runtime) {
      await this.noteMissingRuntime(id);
      return false;
    }
    if (isComplete(card)) {
      await this.assertReceivedCopy(card);
      const { transport } = bindReceiver(chat, runtime, journal);
      await this.acknowledgeFinalMediaV2(id, () => transport.acknowledge(addressOf(chat, journal)));
      return true;
    }

    const mayStart = () =>
      !chat.closed &&
      chat.server === server &&
      !this.mediaV2Receives.has(id) &&
      this.mediaV2Receives.size < MOST_RECEIVES;
    if (this.mediaV2Waiting.has(id) || !mayStart() || !(await this.failed.isDue(id))) return false;
    await chat.changeMessage({ id, from: 'peer' }, ({ mediaV2NativeOnly: _, ...waiting }) =>
      isAwaited(waiting) && waiting.mediaDownload === 'failed' ? { ...waiting, mediaDownload: 'pending' } : undefined,
    );
    const awaited = incomingCard(chat, id);
    if (awaited && isAwaited(awaited) && mayStart()) startReceiving(this, runtime, server, journal);
    return false;
  }

  private async reconcile(server: ServerClient, card: ChatMessage): Promise<void> {
    const { chat, mediaV2Receives: receives } = this;
    const { id } = card;
    const journal = await loadMediaV2ReceiveJournal(chat, id);
    if (!journal || !isJournalOf(journal, card)) return;
    try {
      const status = await askStatus(chat, server, journal);
      const known = this.mediaV2Waiting.get(id);
      if (known !== undefined && status.state === 'open' && status.segmentCount <= known) return;
    } catch (error) {
      const isGone = isTransferGone(error) && (await this.confirmedMediaV2TerminalStatus(journal, server));
      // A receive that runs finds out by itself. What was withdrawn won't come back for it.
      if (isGone && (statusOf(error) === WITHDRAWN || !receives.has(id))) await this.end(id);
      return;
    }
    const mayStart = receives.size < MOST_RECEIVES && !receives.has(id) && (await this.failed.isDue(id));
    if (mayStart) await this.retryMediaV2Incoming(id);
  }

  /** Videos that were stored right before the app ended: the server and their senders are still to hear of it. */
  private async recoverFinalMediaV2Incoming(): Promise<void> {
    const { chat } = this;
    if (!chat.hooks.mediaV2()) return;
    const prefix = mediaV2ReceiveJournalKey(chat, '');
    for (const key of await keyValueStore.getKeys(prefix)) {
      const id = key.slice(prefix.length);
      const card = incomingCard(chat, id);
      if (card && isComplete(card)) await this.retryMediaV2Incoming(id).catch(() => {});
    }
  }

  /** Fails when the file of a video that counts as received isn't there, unless the user has removed it from this device. */
  private async assertReceivedCopy({ id, from, mediaV2 }: ChatMessage): Promise<void> {
    const { chat } = this;
    if (await isMediaRemoved(chat.identity.publicKey, chat.peer, { id, from })) return;
    const runtime = chat.hooks.mediaV2();
    if (!runtime || mediaV2?.state !== 'final') throw new Error(NO_COPY);
    const { digest, actualBytes: bytes } = mediaV2;
    await runtime.resource({ transferId: id, direction: 'receive', digest, bytes, signal: chat.historySignal() });
  }

  /** This device can't play it; said once. */
  private async noteMissingRuntime(id: string): Promise<void> {
    const { chat, unsupportedMediaV2 } = this;
    await chat.changeMessage({ id, from: 'peer' }, card =>
      card.mediaV2?.state === 'open' && !card.mediaV2NativeOnly
        ? { ...card, mediaDownload: 'failed', mediaV2NativeOnly: true }
        : undefined,
    );
    if (unsupportedMediaV2.has(id)) return;
    unsupportedMediaV2.add(id);
    chat.hooks.error(MEDIA_V2_PHONE_REQUIRED);
  }
}
