import { type CallEndReason, type CallState, liveCall } from '@/calls/state/call-state';
import { t } from '@/core/i18n/language';
import type { Conversation } from './conversation';

export const callDeadlineOperations = {
  setCall(this: Conversation, call: CallState): void {
    if (call.session !== this.call.session) {
      this.mediaSequence = 0;
      this.receivedMediaSequence = -1;
    }
    this.call = call;
    if (!this.closed) this.hooks.call({ ...call });
  },

  /** While a call is being connected or brought back, its signals are asked for more often. */
  needsFastPolling(this: Conversation): boolean {
    return this.recoveringIce || (liveCall(this.call) && this.call.phase !== 'active');
  },

  /** Hangs up when the call is still unanswered after this time. */
  expiresIn(this: Conversation, milliseconds: number): void {
    clearTimeout(this.deadline);
    const { session } = this.call;
    this.deadline = setTimeout(() => {
      if (this.call.session !== session || !liveCall(this.call)) return;
      this.hangup(this.call.phase === 'incoming' ? 'Пропущенный звонок' : 'Нет ответа').catch(() => {});
    }, milliseconds);
  },

  /** Ends the call on this side. `reason` is for the user. */
  finish(this: Conversation, reason: string, endReason?: CallEndReason): void {
    this.epoch++;
    this.recoveringIce = false;
    this.togetherAdaptiveSession = undefined;
    clearTimeout(this.deadline);
    this.cleanupQuality?.();
    this.cleanupQuality = undefined;
    if (this.wakeId) this.server?.cancelWake(this.wakeId).catch(() => {});
    this.wakeId = undefined;
    this.peerSession?.close();
    this.peerSession = undefined;
    this.pendingOffer = undefined;
    this.hooks.offer();
    this.setCall({ ...this.call, phase: 'ended', reason, endReason });
    this.hooks.status(t('Соединение завершено · {0}', [t(reason)]));
  },
};
