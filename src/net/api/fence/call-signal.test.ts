/*
 * Checks which opened packets count as call signals, and that a permit covers one sealed packet
 * alone. The table works on plain packets, whereas the last test seals real ones, gets a permit
 * for a box and then tries to write with it. The packets share one sender, peer and session.
 */
import { expect, test } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { type PeerPacket, type SealedBox, seal } from '@/core/crypto/sealed-packets';
import { randomBytes } from '@/platform/random';
import { isStrictRtcPacket } from './call-signal';
import { assertLegacyRtcWrite, authorizeLegacyRtc } from './call-signal-permit';

const me = makeIdentity(randomBytes);
/**
 * The public key is enough, because the sender opens the box by its own share.
 */
const { publicKey: peer } = makeIdentity(randomBytes);
/**
 * Serves as session and as packet id, both of which need 32 characters.
 */
const session = 'a'.repeat(32);

const audio = 'm=audio 9 UDP/TLS/RTP/SAVPF 111\r\na=rtpmap:111 OPUS/48000/2\r\n';
const video = 'm=video 9 UDP/TLS/RTP/SAVPF 96\r\na=sendrecv\r\n';
const voiceCall = { type: 'offer', sdp: `v=0\r\n${audio}`, session, voice: true };
const candidate = { candidate: 'candidate:1 1 udp 1 192.0.2.1 9 typ host', sdpMid: '0', sdpMLineIndex: null };
const ice = { session, generation: 0, kind: 'candidate', sequence: 0, ufrag: 'ab+/', candidate };
const restart = { session, generation: 1, kind: 'restart-offer', sdp: `v=0\r\na=ice-ufrag:ab\r\n${audio}` };

/**
 * The cast lets the table pass data that the type would forbid.
 */
const packet = (type: string, data: object): PeerPacket =>
  ({ v: 1, id: session, from: me.publicKey, to: peer, mode: 'vps-relay', time: 1, type, data }) as PeerPacket;

// Most refused rows change one thing in an accepted one: free text in a new member or as the
// reason, a second voice, a data channel, a picture without the `video` flag, or an envelope owned
// by neither side. The answer row fails because its data still says `offer`.
test.each<[string, object, boolean]>([
  ['offer', voiceCall, true],
  ['offer', { ...voiceCall, video: true, sdp: voiceCall.sdp + video }, true],
  ['offer', { ...voiceCall, togetherEnvelope: { id: session, owner: peer } }, true],
  ['offer', { ...voiceCall, togetherEnvelope: { id: session, owner: 'c'.repeat(64) } }, false],
  ['offer', { ...voiceCall, note: 'a message' }, false],
  ['offer', { ...voiceCall, voice: false }, false],
  ['offer', { ...voiceCall, sdp: voiceCall.sdp + audio }, false],
  ['offer', { ...voiceCall, sdp: `${voiceCall.sdp}m=application 9 DTLS/SCTP 5000\r\n` }, false],
  ['offer', { ...voiceCall, sdp: voiceCall.sdp + video }, false],
  ['answer', voiceCall, false],
  ['ringing', { session }, true],
  ['hangup', { session, reason: 'busy' }, true],
  ['hangup', { session, reason: 'see you at eight' }, false],
  ['missed', { session, video: true }, true],
  ['media', { session, sequence: 0, microphone: 'muted', background: false, camera: 'on' }, true],
  ['media', { session, sequence: 0, microphone: 'muted' }, false],
  ['ice', ice, true],
  ['ice', { ...ice, candidate: null }, true],
  ['ice', { ...ice, candidate: { ...candidate, note: 1 } }, false],
  ['ice', { ...ice, candidate: { ...candidate, usernameFragment: 'other' } }, false],
  ['ice', { session, generation: 1, kind: 'restart-request' }, true],
  ['ice', restart, true],
  ['ice', { ...restart, sdp: `v=0\r\n${audio}` }, false],
  ['text', { session, text: 'hello' }, false],
])('%s %j', (type, data, isStrict) => {
  expect(isStrictRtcPacket(packet(type, data))).toBe(isStrict);
});

test('a permit lets exactly the packet pass that it was issued for', async () => {
  const box = seal(packet('ringing', { session }), me, randomBytes);
  const permit = authorizeLegacyRtc(me, peer, box);
  const write = (changes: Partial<SealedBox> = {}, by = permit, to = peer) =>
    assertLegacyRtcWrite(me.publicKey, by, to, session, { ...box, ...changes });
  // The unchanged packet has to pass first, or the refusals below would prove nothing.
  await write();
  // In turn: the same signal sealed again, which has another ciphertext; a copy of the permit,
  // which the WeakMap doesn't know; and another peer.
  for (const other of [
    write({ ciphertext: seal(packet('ringing', { session }), me, randomBytes).ciphertext }),
    write({}, { ...permit }),
    write({}, permit, me.publicKey),
  ]) {
    await expect(other).rejects.toThrow('INVALID_RTC_PERMIT');
  }
  const message = seal(packet('text', { text: 'hello' }), me, randomBytes);
  // A message is refused when the permit is asked for, by a plain exception and not a rejected
  // promise.
  expect(() => authorizeLegacyRtc(me, peer, message)).toThrow('INVALID_RTC_PERMIT');
});
