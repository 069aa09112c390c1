import { isRecord } from '@/basics/record-checks';
import type { TogetherEnvelopeRef } from '@/model/messages/message-records';
import { CALL_ENDED_BY_PEER, CALL_MISSED, CALL_TAKEN_BACK } from './call-ends';

export type CallPhase = 'idle' | 'preparing' | 'calling' | 'ringing' | 'incoming' | 'connecting' | 'active' | 'ended';
export type MicrophoneState = 'ready' | 'muted' | 'interrupted' | 'recovering';
export type CameraState = 'off' | 'starting' | 'on' | 'interrupted';
export type CallEndReason = 'busy' | 'declined' | 'cancelled';

/** The call part of a chat. Every change replaces the whole record. */
export type CallState = {
  phase: CallPhase;
  /** 32 hex characters; empty before the first call. */
  session: string;
  /** False for a session without sound, which only a peer's offer opens. */
  voice: boolean;
  video?: boolean;
  /** The peer placed the call. */
  incoming?: boolean;
  /** The envelope from which the call was placed. */
  togetherEnvelope?: TogetherEnvelopeRef;
  /** When the call was first connected; it stays for the rest of the session. */
  startedAt?: number;
  /** When it was over, if this device has noticed that late. */
  endedAt?: number;
  /** Why the call ended, as a Russian text. */
  reason?: string;
  endReason?: CallEndReason;
  localMuted?: boolean;
  microphone?: MicrophoneState;
  peerMicrophone?: MicrophoneState;
  background?: boolean;
  peerBackground?: boolean;
  screenAwake?: boolean;
  camera?: CameraState;
  /** Why it can't be had, as a Russian text. */
  cameraTrouble?: string;
  cameraFacing?: 'user' | 'environment';
  peerCamera?: CameraState;
  videoAdaptation?: { mode: 'video' | 'audio' | 'recovering' };
  quality?: { mode: string; target: number; applied?: number; error?: string };
  route?: 'unknown' | 'turn' | 'direct';
};

export const emptyCall: Readonly<CallState> = { phase: 'idle', session: '', voice: false };

export function liveCall({ phase }: Pick<CallState, 'phase'>): boolean {
  return phase !== 'idle' && phase !== 'ended';
}

/** An own call that the contact hasn't answered yet. */
export function isCalling({ phase }: Pick<CallState, 'phase'>): boolean {
  return phase === 'preparing' || phase === 'calling' || phase === 'ringing';
}

/**
 * Whether the other one didn't take a call, or has taken it back: it can be placed anew from the screen that stays open for
 * that. Who has declined or given up by themselves doesn't want it.
 */
export function busyCall({ phase, voice, incoming = false, endReason }: CallState): boolean {
  return phase === 'ended' && voice && endReason !== undefined && incoming === (endReason === 'cancelled');
}

/** Whether the two could talk until their connection was lost. */
export function hasBrokenOff({ startedAt, reason = '' }: CallState): boolean {
  return startedAt !== undefined && /^Не удалось/.test(reason);
}

/** Whether a text tells that a call could not be placed. */
export function isStartCallFailure(text = ''): boolean {
  return /^Не удалось начать звонок([.!]|$)/.test(text);
}

/**
 * What the server says of a contact's call that nobody has answered on this device; nothing while it is on. Unless another
 * device of the user has dealt with it, the user has missed it.
 */
export function unansweredEnd(status: unknown): 'answered' | 'declined' | 'missed' | undefined {
  if (!isRecord(status) || status.active !== false) return undefined;
  const { reason } = status;
  return reason === 'answered' || reason === 'declined' ? reason : 'missed';
}

/** How the contact's hang-up is told here. `reason` is what they sent. */
export function remoteCallEnd(call: CallState, reason: unknown): { reason: string; endReason?: CallEndReason } {
  const isIncoming = call.phase === 'incoming';
  if (call.startedAt === undefined && (isIncoming || isCalling(call))) {
    if (reason === 'busy' && !isIncoming) return { reason: 'Абонент разговаривает', endReason: 'busy' };
    if (reason === 'declined') return { reason: 'Звонок отклонён', endReason: 'declined' };
    if (reason === 'ended') return { reason: CALL_TAKEN_BACK, endReason: 'cancelled' };
  }
  if (reason === 'declined') return { reason: 'Звонок отклонён' };
  return { reason: isIncoming ? CALL_MISSED : CALL_ENDED_BY_PEER };
}

/**
 * What to do with a contact's offer. When two call each other at the same moment both sides must keep the same call: it is
 * that of the smaller key.
 */
export function incomingDecision(
  call: CallState,
  session: string,
  ownKey: string,
  peerKey: string,
): 'take' | 'duplicate' | 'replace-outgoing' | 'busy' {
  if (!liveCall(call)) return 'take';
  if (call.session === session) return 'duplicate';
  return isCalling(call) && ownKey > peerKey ? 'replace-outgoing' : 'busy';
}
