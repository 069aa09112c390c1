import { isHex, isIntegerWithin, isOneOf } from '@/basics/record-checks';
import { resultWithin } from '@/basics/settles-within';
import { sharedTime } from '@/basics/shared-time';
import { CALL_TAKEN_BACK } from '@/calls/state/call-ends';
import {
  type CameraState,
  incomingDecision,
  liveCall,
  type MicrophoneState,
  remoteCallEnd,
  unansweredEnd,
} from '@/calls/state/call-state';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { failureText } from '@/core/i18n/failure-text';
import { parseIceSignal } from '@/model/calls/ice-signal';
import { assertSessionDescription, type SessionDescription } from '@/model/calls/session-description';
import { isStrictRtcPacket } from '@/net/api/fence/call-signal';
import { canHoldCalls, releaseClaim, tellEnded } from './call-session';
import { CONNECTING_MS, type ConversationCalls, RINGING_MS } from './conversation-calls';

/** A signal that is further away from the own clock says nothing of the present. */
const CURRENT_MS = 90_000;
const SHORTEST_RINGING_MS = 1000;
/** So long the server may take to say whether a call is still on; then it rings. */
const ASKING_MS = 1000;
const MOST_SEEN = 500;
const MICROPHONES: readonly MicrophoneState[] = ['ready', 'muted', 'interrupted', 'recovering'];
const CAMERAS: readonly CameraState[] = ['on', 'off', 'starting', 'interrupted'];

type Data = PeerPacket['data'];

/** Applies an opened call signal of the peer. False when it is to come again: what it belongs to isn't there yet, or rings. */
export async function receiveCallSignal(calls: ConversationCalls, packet: PeerPacket): Promise<boolean> {
  const { type, id, time, data } = packet;
  if (calls.seen.has(id)) return !isRinging(calls, packet);
  const age = sharedTime() - time;
  const end = type === 'offer' ? await endOf(calls, data, age) : type;
  if (calls.chat.closed) return false;
  if (end === 'settled') return true;
  if (end === 'missed') {
    const isCall = type === 'missed' || data.voice === true;
    if (isCall && isHex(data.session, 32)) calls.chat.hooks.missed(data.session, time, data.video === true);
    return true;
  }
  if (Math.abs(age) > CURRENT_MS) return true;

  const isDone = type === 'offer' ? await receiveOffer(calls, data, time) : await receiveInCall(calls, packet);
  if (isDone) remember(calls.seen, id);
  return isDone && !isRinging(calls, packet);
}

/**
 * What has become of a call before it could ring here, if it is over. It is settled when another device of the user has
 * answered or declined it.
 */
async function endOf(calls: ConversationCalls, { session }: Data, age: number) {
  if (age > RINGING_MS || !canHoldCalls()) return 'missed';
  const { server, peer, identity } = calls.chat;
  const decide = () => incomingDecision(calls.call, String(session), identity.publicKey, peer);
  // Of two who call each other one gives up the own call for that of the other, who hasn't missed it then.
  const keepsOwn = () => ['busy', 'duplicate'].includes(decide());
  if (!server || keepsOwn()) return undefined;
  const end = unansweredEnd(await resultWithin(calls.takeStatus(String(session)), ASKING_MS));
  if (!end || keepsOwn()) return undefined;
  return end === 'missed' ? 'missed' : 'settled';
}

/** As long as a call rings its offer stays at the server: an app that is started anew rings on. */
function isRinging({ pendingOffer }: ConversationCalls, { type, data }: PeerPacket): boolean {
  return type === 'offer' && data.session === pendingOffer?.session;
}

/** Whether a packet is a candidate for the connection of the live call, and was taken. */
export function isTakenCandidate({ seen, call }: ConversationCalls, packet: PeerPacket): boolean {
  const { id, type, data } = packet;
  const isCandidate = type === 'ice' && data.kind === 'candidate' && isStrictRtcPacket(packet);
  return isCandidate && seen.has(id) && call.session === data.session && liveCall(call);
}

function remember(seen: Set<string>, id: string): void {
  seen.add(id);
  if (seen.size > MOST_SEEN) seen.delete(seen.values().next().value!);
}

async function receiveOffer(calls: ConversationCalls, data: Data, time: number): Promise<boolean> {
  assertSessionDescription(data);
  const { chat } = calls;
  const { identity, peer, hooks } = chat;
  const { type, session, voice, video = false, togetherEnvelope } = data;
  if (type !== 'offer' || (togetherEnvelope && ![peer, identity.publicKey].includes(togetherEnvelope.owner))) {
    throw new Error('Неверное приглашение к соединению.');
  }
  endOutdatedCall(calls, data, time);
  const decision = incomingDecision(calls.call, session, identity.publicKey, peer);
  if (decision === 'duplicate') return true;
  // The own offer goes first: then they take it, and don't hear that this side is busy.
  if (decision === 'busy' && calls.call.phase === 'preparing') return false;
  const place = decision === 'busy' ? 'busy' : await hooks.reserveIncoming(data);
  if (chat.closed || place === 'elsewhere') return false;
  if (place === 'busy') {
    // Of two who call each other at once nobody has missed anything.
    if (decision !== 'busy' && voice) hooks.missed(session, time, video);
    await chat.transmit(chat.packet('hangup', { session, reason: 'busy' }));
    return true;
  }

  if (decision === 'replace-outgoing') giveUpOwnCall(calls);
  calls.pendingOffer = data;
  calls.offeredAt = time;
  calls.setCall({ phase: 'incoming', session, voice, video, incoming: true, togetherEnvelope });
  const age = Math.max(0, sharedTime() - time);
  calls.expiresIn(Math.max(SHORTEST_RINGING_MS, RINGING_MS - age));
  hooks.offer(data);
  // Nobody waits for it: the next signal may take the call back.
  chat.transmit(chat.packet('ringing', { session })).catch(() => {});
  return true;
}

/** Whoever calls anew has given up what the two had before, even if their hang-up was lost. */
function endOutdatedCall(calls: ConversationCalls, { session, voice }: SessionDescription, time: number): void {
  const { call, offeredAt } = calls;
  if (call.session === session) return;
  // A slow network may bring the earlier call last.
  if (call.phase === 'incoming' && time >= offeredAt) calls.finish(CALL_TAKEN_BACK, 'cancelled');
  if (call.phase === 'active' && !call.voice && voice) calls.finish('Собеседник предлагает голосовой звонок');
}

/** Two have called each other at once: the other one's call goes on, and this one ends without a word. */
function giveUpOwnCall(calls: ConversationCalls): void {
  calls.disconnect();
  releaseClaim(calls);
}

/** What a signal does to the live call that it belongs to. */
const effects: {
  readonly [type in PeerPacket['type']]?: (calls: ConversationCalls, data: Data) => Promise<boolean> | boolean;
} = {
  ringing(calls) {
    const { call } = calls;
    if (call.phase === 'preparing' || call.phase === 'calling') calls.setCall({ ...call, phase: 'ringing' });
    return true;
  },

  async answer(calls, data) {
    const { peerSession, call, epoch, chat } = calls;
    if (!peerSession || (call.phase !== 'calling' && call.phase !== 'ringing')) return false;
    try {
      assertSessionDescription(data);
      await peerSession.applyAnswer(data);
    } catch (failure) {
      if (calls.epoch !== epoch) return true;
      const reason = failureText(failure, 'Не удалось соединить звонок.');
      calls.finish(reason);
      chat.hooks.error(reason);
      tellEnded(calls, call.session);
      return true;
    }
    if (calls.epoch !== epoch || calls.call.phase === 'active') return true;
    calls.setCall({ ...calls.call, phase: 'connecting' });
    calls.expiresIn(CONNECTING_MS);
    return true;
  },

  async ice({ peerSession, call }, data) {
    if (!peerSession || call.phase === 'incoming' || call.phase === 'preparing') return false;
    await peerSession.receiveIce(parseIceSignal(data, true));
    return true;
  },

  media(calls, { sequence, microphone, background, camera }) {
    const { call, receivedMediaSequence } = calls;
    // Perhaps another device of the user answers.
    if (call.phase === 'incoming') return false;
    const isNew = isIntegerWithin(sequence, receivedMediaSequence + 1);
    if (!isNew || !isOneOf(microphone, MICROPHONES) || typeof background !== 'boolean') return true;
    calls.receivedMediaSequence = sequence;
    const picture = call.video && isOneOf(camera, CAMERAS) ? { peerCamera: camera } : {};
    calls.setCall({ ...call, peerMicrophone: microphone, peerBackground: background, ...picture });
    return true;
  },

  hangup(calls, { reason }) {
    const { phase } = calls.call;
    // Another device of theirs says so, which has not taken part: it is busy, or rang on because it was offline.
    const isOfOther = reason === 'busy' || reason === 'declined';
    if (isOfOther && (phase === 'connecting' || phase === 'active')) return true;
    const end = remoteCallEnd(calls.call, reason);
    calls.finish(end.reason, end.endReason);
    return true;
  },
};

async function receiveInCall(calls: ConversationCalls, { type, data }: PeerPacket): Promise<boolean> {
  const apply = effects[type];
  if (!apply) return true;
  if (data.session !== calls.call.session) return false;
  if (liveCall(calls.call)) return apply(calls, data);
  // Another device of theirs was busy or has declined a moment before: who answers would wait for nobody.
  if (type === 'answer') tellEnded(calls, data.session);
  return true;
}
