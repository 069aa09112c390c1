import type { ChatMessage } from '@/model/messages/message-records';
import type { ServerClient } from '@/net/api/client/server-client';
import type { Conversation } from '../../personal/conversation/conversation';
import { MOST_RECEIVES } from './pair-video';
import { isTransferGone } from './receive-video';
import { endIncoming, isAwaited, isJournalOf } from './video-card';

const PAUSE_MS = 15_000;
/** After a video has stopped because its sender did: it may go on any moment. */
const FAST_PAUSE_MS = 3000;
const FAST_WINDOW_MS = 12_000;
const MOST_WAITING = 64;

export const reconciliationOperations = {
  /** Looks after the videos that are still to come, now and again, for as long as there are any. */
  scheduleMediaV2OpenReconciliation(this: Conversation, server: ServerClient, delayMs?: number): void {
    const isIdle = this.mediaV2ReconcileTimer === undefined && !this.mediaV2ReconcileBusy;
    if (this.closed || this.server !== server || !isIdle || !this.messages.some(isAwaited)) return;
    const pause = Date.now() < this.mediaV2FastReconcileUntil ? FAST_PAUSE_MS : PAUSE_MS;
    this.mediaV2ReconcileTimer = setTimeout(async () => {
      this.mediaV2ReconcileTimer = undefined;
      if (this.closed || this.server !== server) return;
      this.mediaV2ReconcileBusy = true;
      await this.reconcileMediaV2OpenCards(server).catch(() => {});
      this.mediaV2ReconcileBusy = false;
      this.scheduleMediaV2OpenReconciliation(server);
    }, delayMs ?? pause);
  },

  /** One look at every video that is still to come, the newest first. Some begin again, others turn out to be gone. */
  async reconcileMediaV2OpenCards(this: Conversation, server: ServerClient): Promise<void> {
    const arrival = ({ receivedAt, time }: ChatMessage) => receivedAt ?? time;
    const cards = this.messages.filter(isAwaited).sort((one, other) => arrival(other) - arrival(one));
    for (const card of cards) {
      if (this.closed || this.server !== server) return;
      await reconcile(this, server, card).catch(() => {});
    }
  },

  /** A sender has stopped for so long that nobody waits any more. With `server`, it is asked for news at once and often. */
  rememberMediaV2Waiting(this: Conversation, id: string, segmentCount: number, server?: ServerClient): void {
    const waiting = this.mediaV2Waiting;
    waiting.delete(id);
    waiting.set(id, segmentCount);
    if (waiting.size > MOST_WAITING) waiting.delete(waiting.keys().next().value!);
    if (!server || this.closed || this.server !== server) return;
    this.mediaV2FastReconcileUntil = Date.now() + FAST_WINDOW_MS;
    clearTimeout(this.mediaV2ReconcileTimer);
    this.mediaV2ReconcileTimer = undefined;
    this.scheduleMediaV2OpenReconciliation(server, 0);
  },

  /** The chat can receive streamed videos, or can again. */
  mediaReceiverReady(this: Conversation): void {
    if (this.closed || !this.server) return;
    this.scheduleMediaV2OpenReconciliation(this.server, 0);
    this.recoverFinalMediaV2Incoming().catch(() => {});
  },
};

async function reconcile(chat: Conversation, server: ServerClient, card: ChatMessage): Promise<void> {
  const { id } = card;
  const isRunning = () => chat.mediaV2Receives.has(id);
  const journal = await chat.loadMediaV2ReceiveJournal(id);
  if (!journal || !isJournalOf(journal, card)) return;
  const { checkpoint } = journal;
  if (checkpoint.protocol !== 'pair-v2' || checkpoint.epoch !== chat.mediaV2PairEpoch()) return;
  try {
    const status = await server.mediaV2Status(chat.peer, id, { signal: chat.historySignal() });
    const known = chat.mediaV2Waiting.get(id);
    if (known !== undefined && status.state === 'open' && status.segmentCount <= known) return;
  } catch (error) {
    const isGone = isTransferGone(error) && (await chat.confirmedMediaV2TerminalStatus(journal, server));
    // A receive that runs finds out by itself. What was withdrawn won't come back for it.
    if (isGone && (isWithdrawn(error) || !isRunning())) await endIncoming(chat, id);
    return;
  }
  if (chat.mediaV2Receives.size < MOST_RECEIVES && !isRunning()) await chat.retryMediaV2Incoming(id);
}

const isWithdrawn = (error: unknown) => (error as { status?: unknown }).status === 410;
