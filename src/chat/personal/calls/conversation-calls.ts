import { type CallEndReason, isCalling, liveCall } from '@/calls/state/call-state';
import { hex } from '@/core/crypto/codecs';
import type { SessionDescription } from '@/model/calls/session-description';
import type { TogetherEnvelopeRef } from '@/model/messages/message-records';
import { randomBytes } from '@/platform/random';
import type { Conversation } from '../conversation/conversation';
import { traced } from '../polling/traced-step';
import { tellEnded } from './call-session';

const PREPARING_MS = 30_000;
/** So long a call rings. */
export const RINGING_MS = 45_000;
/** So long an answered call may take until the two hear each other. */
export const CONNECTING_MS = 30_000;

export const CALL_ENDED = 'Звонок завершён';
export const CALL_DECLINED = 'Вы отклонили звонок';

export const newCallSession = (): string => hex(randomBytes(16));

export const conversationCallsOperations = {
  /** Places a call, unless there is one. Fails with what kept the offer from leaving; the call has ended by then. */
  async start(
    this: Conversation,
    voice: boolean,
    session: string = newCallSession(),
    video = false,
    togetherEnvelope?: TogetherEnvelopeRef,
  ): Promise<void> {
    if (liveCall(this.call)) return;
    this.epoch++;
    const { epoch, server } = this;
    this.setCall({ phase: 'preparing', session, voice, video, incoming: false, togetherEnvelope });
    this.expiresIn(PREPARING_MS);
    this.hooks.status('Готовим соединение…');
    try {
      const [protocol, connection] = await Promise.all([server?.callProtocol(this.peer), this.newSession(epoch)]);
      if (this.epoch !== epoch) return;
      const offer = await connection.offer(session, voice, video, protocol === 2, togetherEnvelope);
      if (this.epoch !== epoch) return;
      this.setCall({ ...this.call, phase: 'calling' });
      this.expiresIn(RINGING_MS);
      const packet = this.packet('offer', offer);
      this.wakeId = packet.id;
      await this.transmit(packet);
      if (this.epoch === epoch) this.hooks.status('Ожидаем ответа собеседника');
      // The phone that it would wake has nobody to talk to any more.
      else server?.cancelWake(packet.id).catch(() => {});
    } catch (failure) {
      if (this.epoch !== epoch) return;
      this.finish(endOf(failure, video, 'Не удалось начать звонок. Попробуйте снова.'));
      throw failure;
    }
  },

  /** Answers the call that rings, if it is that of `offer`. Fails with what kept it from that; the call has ended by then. */
  async accept(this: Conversation, { session }: Pick<SessionDescription, 'session'>): Promise<void> {
    const offer = this.pendingOffer;
    if (this.call.phase !== 'incoming' || offer?.session !== session) return;
    this.epoch++;
    const { epoch } = this;
    this.setCall({ ...this.call, phase: 'connecting' });
    this.hooks.offer();
    this.expiresIn(CONNECTING_MS);
    try {
      const answer = await traced('answer-prepare', async () => (await this.newSession(epoch, offer)).accept(offer));
      if (this.epoch !== epoch) return;
      await traced('answer-send', () => this.transmit(this.packet('answer', answer)));
      if (this.epoch === epoch) this.pendingOffer = undefined;
    } catch (failure) {
      if (this.epoch !== epoch) return;
      this.finish(endOf(failure, offer.video, 'Не удалось соединить звонок. Попробуйте снова.'));
      tellEnded(this, session);
      throw failure;
    }
  },

  /** Ends the call at once, and tells the peer. Fails when they could not be told. */
  async hangup(this: Conversation, reason: string = CALL_ENDED): Promise<void> {
    const { session, phase, voice, video, startedAt } = this.call;
    const isLive = liveCall(this.call);
    const isIncoming = phase === 'incoming';
    const isUnanswered = startedAt === undefined && (isIncoming || isCalling(this.call));
    const isWished = reason === CALL_ENDED || reason === CALL_DECLINED;
    this.finish(reason, isUnanswered && isWished ? (isIncoming ? 'declined' : 'cancelled') : undefined);
    if (!isLive) return;
    try {
      await this.transmit(this.packet('hangup', { session, reason: isIncoming ? 'declined' : 'ended' }));
    } finally {
      if (voice && (phase === 'calling' || phase === 'ringing')) {
        await this.transmit(this.packet('missed', { session, ...(video && { video }) }));
      }
    }
  },

  /** Ends the call on this side alone. */
  dismiss(this: Conversation, reason: string, endReason?: CallEndReason): void {
    this.finish(reason, endReason);
  },
};

/** Calls with a picture have more that can go wrong, and that the user can mend. */
function endOf(failure: unknown, video: boolean | undefined, usual: string): string {
  return (video && (failure as Error).message) || usual;
}
