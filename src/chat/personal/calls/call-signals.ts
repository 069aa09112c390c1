import { isHex, isIntegerWithin, isOneOf } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import {
  type CameraState,
  incomingDecision,
  liveCall,
  type MicrophoneState,
  remoteCallEnd,
} from '@/calls/state/call-state';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { parseIceSignal } from '@/model/calls/ice-signal';
import { assertSessionDescription } from '@/model/calls/session-description';
import type { Conversation } from '../conversation/conversation';
import { canHoldCalls, tellEnded } from './call-session';
import { CONNECTING_MS, RINGING_MS } from './conversation-calls';

/** A signal that is further away from the own clock says nothing of the present. */
const CURRENT_MS = 90_000;
const SHORTEST_RINGING_MS = 1000;
const MOST_SEEN = 500;
const MICROPHONES: readonly MicrophoneState[] = ['ready', 'muted', 'interrupted', 'recovering'];
const CAMERAS: readonly CameraState[] = ['on', 'off', 'starting', 'interrupted'];

type Data = PeerPacket['data'];

export const callSignalsOperations = {
  /** Applies an opened call signal of the peer. False when it is to come again: what it belongs to isn't there yet. */
  async receiveCallSignal(this: Conversation, packet: PeerPacket): Promise<boolean> {
    const { type, id, time, data } = packet;
    const age = sharedTime() - time;
    if (type === 'missed' || (type === 'offer' && (age > RINGING_MS || !canHoldCalls()))) {
      const isCall = type === 'missed' || data.voice === true;
      if (isCall && isHex(data.session, 32)) this.hooks.missed(data.session, time, data.video === true);
      return true;
    }
    if (Math.abs(age) > CURRENT_MS || this.seen.has(id)) return true;

    const isDone = type === 'offer' ? await receiveOffer(this, data, age) : await receiveInCall(this, packet);
    if (isDone) remember(this.seen, id);
    return isDone;
  },

  /** Tells the peer of the own microphone and camera, while the two are in a call. */
  shareMediaState(this: Conversation): void {
    const { call } = this;
    if (!call.voice || !liveCall(call)) return;
    const { session, video, microphone = 'ready', background = false, camera = 'off', videoAdaptation } = call;
    const state = {
      session,
      sequence: ++this.mediaSequence,
      microphone,
      background,
      ...(video && { camera: videoAdaptation?.mode === 'audio' ? 'off' : camera }),
    };
    this.transmit(this.packet('media', state)).catch(() => {});
  },
};

function remember(seen: Set<string>, id: string): void {
  seen.add(id);
  if (seen.size > MOST_SEEN) seen.delete(seen.values().next().value!);
}

async function receiveOffer(conversation: Conversation, data: Data, age: number): Promise<boolean> {
  assertSessionDescription(data);
  const { identity, peer, hooks } = conversation;
  const { type, session, voice, video = false, togetherEnvelope } = data;
  if (type !== 'offer' || (togetherEnvelope && ![peer, identity.publicKey].includes(togetherEnvelope.owner))) {
    throw new Error('Неверное приглашение к соединению.');
  }
  endOutdatedCall(conversation, session, voice);
  const decision = incomingDecision(conversation.call, session, identity.publicKey, peer);
  if (decision === 'duplicate') return true;
  // The own offer goes first: then they take it, and don't hear that this side is busy.
  if (decision === 'busy' && conversation.call.phase === 'preparing') return false;
  const place = decision === 'busy' ? 'busy' : await hooks.reserveIncoming(data);
  if (conversation.closed || place === 'elsewhere') return false;
  if (place === 'busy') {
    await conversation.transmit(conversation.packet('hangup', { session, reason: 'busy' }));
    return true;
  }

  if (decision === 'replace-outgoing') giveUpOwnCall(conversation);
  conversation.pendingOffer = data;
  conversation.setCall({ phase: 'incoming', session, voice, video, incoming: true, togetherEnvelope });
  conversation.expiresIn(Math.max(SHORTEST_RINGING_MS, RINGING_MS - Math.max(0, age)));
  hooks.offer(data);
  // Nobody waits for it: the next signal may take the call back.
  conversation.transmit(conversation.packet('ringing', { session })).catch(() => {});
  return true;
}

/** Whoever calls anew has given up what the two had before, even if their hang-up was lost. */
function endOutdatedCall(conversation: Conversation, session: string, voice: boolean): void {
  const { call } = conversation;
  if (call.session === session) return;
  if (call.phase === 'incoming') conversation.finish('Собеседник отменил звонок', 'cancelled');
  if (call.phase === 'active' && !call.voice && voice) conversation.finish('Собеседник предлагает голосовой звонок');
}

/** Two have called each other at once: the other one's call goes on, and this one ends without a word. */
function giveUpOwnCall(conversation: Conversation): void {
  const { server, call, wakeId } = conversation;
  conversation.epoch++;
  clearTimeout(conversation.deadline);
  conversation.cleanupQuality?.();
  conversation.cleanupQuality = undefined;
  conversation.peerSession?.close();
  conversation.peerSession = undefined;
  conversation.wakeId = undefined;
  if (wakeId) server?.cancelWake(wakeId).catch(() => {});
  if (server?.instance) server.releaseCall(call.session, server.instance).catch(() => {});
}

/** What a signal does to the live call that it belongs to. */
const effects: {
  readonly [type in PeerPacket['type']]?: (conversation: Conversation, data: Data) => Promise<boolean> | boolean;
} = {
  ringing(conversation) {
    const { call } = conversation;
    if (call.phase === 'preparing' || call.phase === 'calling') conversation.setCall({ ...call, phase: 'ringing' });
    return true;
  },

  async answer(conversation, data) {
    const { peerSession, call, epoch, hooks } = conversation;
    if (!peerSession || (call.phase !== 'calling' && call.phase !== 'ringing')) return false;
    try {
      assertSessionDescription(data);
      await peerSession.applyAnswer(data);
    } catch (failure) {
      if (conversation.epoch !== epoch) return true;
      const reason = (failure as Error).message || 'Не удалось соединить звонок.';
      conversation.finish(reason);
      hooks.error(reason);
      tellEnded(conversation, call.session);
      return true;
    }
    if (conversation.epoch !== epoch || conversation.call.phase === 'active') return true;
    conversation.setCall({ ...conversation.call, phase: 'connecting' });
    conversation.expiresIn(CONNECTING_MS);
    return true;
  },

  async ice({ peerSession, call }, data) {
    if (!peerSession || call.phase === 'incoming' || call.phase === 'preparing') return false;
    await peerSession.receiveIce(parseIceSignal(data, true));
    return true;
  },

  media(conversation, { sequence, microphone, background, camera }) {
    const { call, receivedMediaSequence } = conversation;
    const isNew = isIntegerWithin(sequence, receivedMediaSequence + 1);
    if (!isNew || !isOneOf(microphone, MICROPHONES) || typeof background !== 'boolean') return true;
    conversation.receivedMediaSequence = sequence;
    const picture = call.video && isOneOf(camera, CAMERAS) ? { peerCamera: camera } : {};
    conversation.setCall({ ...call, peerMicrophone: microphone, peerBackground: background, ...picture });
    return true;
  },

  hangup(conversation, { reason }) {
    const end = remoteCallEnd(conversation.call, reason);
    conversation.finish(end.reason, end.endReason);
    return true;
  },
};

async function receiveInCall(conversation: Conversation, { type, data }: PeerPacket): Promise<boolean> {
  const apply = effects[type];
  if (!apply) return true;
  if (data.session !== conversation.call.session) return false;
  return !liveCall(conversation.call) || apply(conversation, data);
}
