import { sharedTime } from '@/basics/shared-time';
import type { PeerSession, VideoStreams } from '@/calls/session/peer-session';
import { CALL_DECLINED, CALL_ENDED, CALL_MISSED } from '@/calls/state/call-ends';
import {
  type CallEndReason,
  type CallState,
  emptyCall,
  isCalling,
  liveCall,
  remoteCallEnd,
} from '@/calls/state/call-state';
import { hex } from '@/core/crypto/codecs';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import type { SessionDescription } from '@/model/calls/session-description';
import type { TogetherEnvelopeRef } from '@/model/messages/message-records';
import type { CallAudioOutputs } from '@/native/android-runtime';
import { randomBytes } from '@/platform/random';
import type { ChatCore } from '../conversation/chat-core';
import { traced } from '../polling/traced-step';
import { newSession, releaseClaim, tellEnded } from './call-session';

const PREPARING_MS = 30_000;
/** So long a call rings. */
export const RINGING_MS = 45_000;
/** So long an answered call may take until the two hear each other. */
export const CONNECTING_MS = 30_000;

export const newCallSession = (): string => hex(randomBytes(16));

/** The calls with one contact. There is one at a time. */
export class ConversationCalls {
  call: CallState = { ...emptyCall };
  /** Rises with every end and beginning of a call; work that began before drops its result. */
  epoch = 0;
  peerSession?: PeerSession | undefined;
  /** The call of the peer that waits for an answer. */
  pendingOffer?: SessionDescription | undefined;
  /** When the peer placed it. */
  offeredAt = 0;
  recoveringIce = false;
  /** Ids of received call signals. */
  readonly seen = new Set<string>();
  receivedMediaSequence = -1;
  deadline?: ReturnType<typeof setTimeout>;
  cleanupQuality?: (() => void) | undefined;
  togetherAdaptiveSession?: string | undefined;
  private mediaSequence = 0;
  /** How the server says that a call stands which is about to ring; nothing without an answer. */
  private asked?: { readonly session: string; readonly status: Promise<unknown> } | undefined;
  /** The push that woke the other phone for a call. */
  private wakeId?: string | undefined;

  constructor(readonly chat: ChatCore) {}

  /** Places a call, unless there is one. Fails with what kept the offer from leaving; the call has ended by then. */
  async start(
    voice: boolean,
    session: string = newCallSession(),
    video = false,
    togetherEnvelope?: TogetherEnvelopeRef,
  ): Promise<void> {
    if (liveCall(this.call)) return;
    this.epoch++;
    const { epoch, chat } = this;
    const { server, hooks } = chat;
    this.setCall({ phase: 'preparing', session, voice, video, incoming: false, togetherEnvelope });
    this.expiresIn(PREPARING_MS);
    hooks.status('Готовим соединение…');
    try {
      const [protocol, connection] = await Promise.all([server?.callProtocol(chat.peer), newSession(this, epoch)]);
      if (this.epoch !== epoch) return;
      const offer = await connection.offer(session, voice, video, protocol === 2, togetherEnvelope);
      if (this.epoch !== epoch) return;
      this.setCall({ ...this.call, phase: 'calling' });
      this.expiresIn(RINGING_MS);
      const packet = chat.packet('offer', offer);
      this.wakeId = packet.id;
      await chat.transmit(packet);
      if (this.epoch === epoch) hooks.status('Ожидаем ответа собеседника');
      // The phone that it would wake has nobody to talk to any more.
      else server?.cancelWake(packet.id).catch(() => {});
    } catch (failure) {
      if (this.epoch !== epoch) return;
      this.finish(endOf(failure, video, 'Не удалось начать звонок. Попробуйте снова.'));
      throw failure;
    }
  }

  /** Answers the call that rings, if it is that of `offer`. Fails with what kept it from that; the call has ended by then. */
  async accept({ session }: Pick<SessionDescription, 'session'>): Promise<void> {
    const { pendingOffer: offer, chat } = this;
    if (this.call.phase !== 'incoming' || offer?.session !== session) return;
    this.epoch++;
    const { epoch } = this;
    this.setCall({ ...this.call, phase: 'connecting' });
    chat.hooks.offer();
    this.expiresIn(CONNECTING_MS);
    try {
      const answer = await traced('answer-prepare', async () => (await newSession(this, epoch, offer)).accept(offer));
      if (this.epoch !== epoch) return;
      await traced('answer-send', () => chat.transmit(chat.packet('answer', answer)));
      if (this.epoch === epoch) this.pendingOffer = undefined;
    } catch (failure) {
      if (this.epoch !== epoch) return;
      this.finish(endOf(failure, offer.video, 'Не удалось соединить звонок. Попробуйте снова.'));
      tellEnded(this, session);
      throw failure;
    }
  }

  /** Ends the call at once, and tells the peer. Fails when they could not be told. */
  async hangup(reason: string = CALL_ENDED): Promise<void> {
    const { chat, call } = this;
    const { session, phase, startedAt } = call;
    const isIncoming = phase === 'incoming';
    const isUnanswered = startedAt === undefined && (isIncoming || isCalling(call));
    const isWished = reason === CALL_ENDED || reason === CALL_DECLINED;
    this.finish(reason, isUnanswered && isWished ? (isIncoming ? 'declined' : 'cancelled') : undefined);
    if (!liveCall(call)) return;
    try {
      await tellHangup(this, call);
    } catch (failure) {
      chat.hooks.untold(session, isHeardRinging(call) ? 'missed' : 'ended');
      if (isIncoming) this.leaveSignals(session);
      throw failure;
    }
  }

  /** Ends the call on this side alone. `reason` is for the user; `endedAt` is for a call that was over before. */
  finish(reason: string, endReason?: CallEndReason, endedAt?: number): void {
    const { hooks } = this.chat;
    this.disconnect();
    this.recoveringIce = false;
    this.togetherAdaptiveSession = undefined;
    this.pendingOffer = undefined;
    hooks.offer();
    this.setCall({ ...this.call, phase: 'ended', reason, endReason, endedAt });
    hooks.status(t('Соединение завершено · {0}', [t(reason)]));
  }

  /** Ends the call here, where another device of the user has it, or may have it. */
  leaveToOther(reason: string): void {
    const { session } = this.call;
    this.finish(reason);
    this.leaveSignals(session);
  }

  /** What is still said in a call that is over here is for another device of the user alone. */
  leaveSignals(session: string): void {
    if (this.call.session === session && !liveCall(this.call)) this.setCall({ ...emptyCall });
  }

  /** Hangs up while the app is being closed. What rings here may ring on. */
  leave(): void {
    const { call } = this;
    if (!liveCall(call) || call.phase === 'incoming') return;
    tellEnded(this, call.session);
    // For who isn't there to hear it ring.
    if (call.voice && isCalling(call)) tellMissed(this, call).catch(() => {});
    releaseClaim(this);
    // There may be no time for more. Then the list of calls still has it as one that the next start must tell of.
    setTimeout(() => this.finish(CALL_ENDED));
  }

  /** Asks the server how a call of the peer stands, for the next `takeStatus`. */
  askStatus(session: string): void {
    const { server, peer } = this.chat;
    const isRinging = liveCall(this.call) && session === this.call.session;
    if (!server || isRinging || session === this.asked?.session) return;
    this.asked = { session, status: server.nativeCallStatus(session, peer).catch(() => undefined) };
  }

  /** What the server says of that call, which is asked now unless it was before. */
  takeStatus(session: string): Promise<unknown> {
    this.askStatus(session);
    const { asked } = this;
    this.asked = undefined;
    return asked?.status ?? Promise.resolve();
  }

  /** Ends a ringing call that the server calls over. The caller's own word may still be on its way, or never come. */
  giveUpRinging(): void {
    const { session, video } = this.call;
    const { reason, endReason } = remoteCallEnd(this.call, 'ended');
    this.finish(reason, endReason);
    this.chat.hooks.missed(session, sharedTime(), video);
  }

  /** Drops the connection of the call: what it still tells has no effect, and nobody waits for an answer any more. */
  disconnect(): void {
    this.epoch++;
    clearTimeout(this.deadline);
    this.cleanupQuality?.();
    this.cleanupQuality = undefined;
    if (this.wakeId) this.chat.server?.cancelWake(this.wakeId).catch(() => {});
    this.wakeId = undefined;
    this.peerSession?.close();
    this.peerSession = undefined;
  }

  /** Hangs up when the call is still unanswered after this time. */
  expiresIn(milliseconds: number): void {
    clearTimeout(this.deadline);
    const { session } = this.call;
    this.deadline = setTimeout(() => {
      if (this.call.session !== session || !liveCall(this.call)) return;
      this.hangup(this.call.phase === 'incoming' ? CALL_MISSED : 'Нет ответа').catch(() => {});
    }, milliseconds);
  }

  setCall(call: CallState): void {
    if (call.session !== this.call.session) {
      this.mediaSequence = 0;
      this.receivedMediaSequence = -1;
    }
    this.call = call;
    if (!this.chat.closed) this.chat.hooks.call({ ...call });
  }

  /** While a call is being connected or brought back, its signals are asked for more often. */
  needsFastPolling(): boolean {
    return this.recoveringIce || (liveCall(this.call) && this.call.phase !== 'active');
  }

  /** Tells the peer of the own microphone and camera, while the two are in a call. */
  shareMediaState(): void {
    const { call, chat } = this;
    if (!call.voice || !liveCall(call)) return;
    const { session, video, microphone = 'ready', background = false, camera = 'off', videoAdaptation } = call;
    const state = {
      session,
      sequence: ++this.mediaSequence,
      microphone,
      background,
      ...(video && { camera: videoAdaptation?.mode === 'audio' ? 'off' : camera }),
    };
    chat.transmit(chat.packet('media', state)).catch(() => {});
  }

  /** A call that has no connection yet begins like that. */
  mute(localMuted: boolean): void {
    this.peerSession?.mute(localMuted);
    this.setCall({ ...this.call, localMuted });
  }

  async recoverMicrophone(): Promise<void> {
    await this.peerSession?.recoverMicrophone();
  }

  /** Lets the peer be heard again. */
  async resumeAudio(): Promise<void> {
    await this.peerSession?.resumeAudio();
  }

  async audioOutputs(): Promise<CallAudioOutputs> {
    if (!this.peerSession) throw new Error('Сначала начните разговор.');
    return this.peerSession.audioOutputs();
  }

  /** Gives the outputs after the switch. */
  async selectAudioOutput(output: string): Promise<CallAudioOutputs> {
    return this.requireSession().selectAudioOutput(output);
  }

  videoStreams(): VideoStreams {
    return this.peerSession?.videoStreams() ?? {};
  }

  async setCameraEnabled(isEnabled: boolean): Promise<void> {
    await this.requireSession().setCameraEnabled(isEnabled);
  }

  async switchCamera(): Promise<void> {
    await this.requireSession().switchCamera();
  }

  /** While the two watch something together, the picture of their call gives way to it. */
  setTogetherCallAdaptation(session: string, isEnabled: boolean): void {
    const { call, chat } = this;
    if (chat.closed || session !== call.session || !call.video || !liveCall(call)) return;
    this.togetherAdaptiveSession = isEnabled ? session : undefined;
    this.peerSession?.setTogetherCallAdaptation(isEnabled);
  }

  private requireSession(): PeerSession {
    if (!this.peerSession) throw new Error('Разговор завершён.');
    return this.peerSession;
  }
}

/** An own call of which the peer may know: if they don't hear it, they have missed it. */
const isHeardRinging = ({ voice, phase }: CallState) => voice && (phase === 'calling' || phase === 'ringing');

async function tellHangup(calls: ConversationCalls, call: CallState): Promise<void> {
  const { chat } = calls;
  const reason = call.phase === 'incoming' ? 'declined' : 'ended';
  try {
    await chat.transmit(chat.packet('hangup', { session: call.session, reason }));
  } finally {
    if (isHeardRinging(call)) await tellMissed(calls, call);
  }
}

/** Reaches the peer also when they come back days later. */
export function tellMissed({ chat }: ConversationCalls, { session, video }: CallState): Promise<void> {
  return chat.transmit(chat.packet('missed', { session, ...(video && { video }) }));
}

/** Calls with a picture have more that can go wrong, and that the user can mend. */
function endOf(failure: unknown, video: boolean | undefined, usual: string): string {
  return video ? failureText(failure, usual) : usual;
}
