/*
 * Decides whether an opened packet is a call signal, and answers with a boolean. The outer members
 * are checked first, then the data by the rules of its type, with session descriptions and ICE
 * data also going through the parsers of the call model. At each of these steps the member names
 * are held against a fixed list, so that an extra member refuses the packet.
 */
import { isIdentifier, isIntegerWithin, isOneOf, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { isMode } from '@/core/formats/connection-mode';
import { parseIceSignal } from '@/model/calls/ice-signal';
import { assertSessionDescription, isOpusMapping, LONGEST_SDP, sdpLines } from '@/model/calls/session-description';

const PACKET = ['v', 'id', 'from', 'to', 'mode', 'time', 'type', 'data'];
/**
 * Limits the names only. `isSignal` looks at some of the values itself and hands the whole to
 * `assertSessionDescription`.
 */
const DESCRIPTION = [
  'type',
  'sdp',
  'session',
  'voice',
  'video',
  'audioFormat',
  'iceProtocol',
  'callRouting',
  'togetherEnvelope',
];
const CANDIDATE = ['candidate', 'sdpMid', 'sdpMLineIndex', 'usernameFragment'];

/** Whether an opened packet is a call signal and carries nothing besides: no message can travel in its place. */
export function isStrictRtcPacket(packet: unknown): boolean {
  if (!isRecord(packet) || !hasOnly(packet, PACKET)) return false;
  const { v, id, from, to, mode, time, data } = packet;
  // The session is required here for each type, so the cases of `isSignal` need not ask for it
  // again.
  return (
    v === 1 &&
    isIdentifier(from, 64) &&
    isIdentifier(to, 64) &&
    isIdentifier(id, 32) &&
    Number.isFinite(time) &&
    isMode(mode) &&
    isRecord(data) &&
    isIdentifier(data.session, 32) &&
    isSignal(packet, data)
  );
}

function isSignal({ type, from, to }: UnknownRecord, data: UnknownRecord): boolean {
  switch (type) {
    case 'offer':
    case 'answer': {
      const { togetherEnvelope } = data;
      // A missing envelope is fine; one that is there must belong to one of the two people in the
      // call.
      const isOurs = !isRecord(togetherEnvelope) || togetherEnvelope.owner === from || togetherEnvelope.owner === to;
      return (
        hasOnly(data, DESCRIPTION) &&
        data.type === type &&
        data.voice === true &&
        isCallSdp(data.sdp) &&
        passes(() => assertSessionDescription(data)) &&
        isOurs
      );
    }
    case 'ringing':
      return hasOnly(data, ['session']);
    case 'hangup':
      // `undefined` in the list makes the reason optional. Free text is refused, since it could
      // carry a message.
      return hasOnly(data, ['session', 'reason']) && isOneOf(data.reason, [undefined, 'busy', 'declined', 'ended']);
    case 'missed':
      return hasOnly(data, ['session', 'video']) && isOneOf(data.video, [undefined, true, false]);
    case 'media':
      return (
        hasOnly(data, ['session', 'sequence', 'microphone', 'background', 'camera']) &&
        isIntegerWithin(data.sequence, 0) &&
        isOneOf(data.microphone, ['ready', 'muted', 'interrupted', 'recovering']) &&
        typeof data.background === 'boolean' &&
        isOneOf(data.camera, [undefined, 'on', 'off', 'starting', 'interrupted'])
      );
    case 'ice':
      return isIce(data);
    // Includes `text`: a new type of signal is refused until it gets a case here.
    default:
      return false;
  }
}

function isIce(data: UnknownRecord): boolean {
  const { kind, candidate } = data;
  const common = ['session', 'generation', 'kind'];
  // A function, so that parsing waits until the names have passed.
  const isWhole = () => passes(() => parseIceSignal(data, true));
  if (kind === 'candidate') {
    // A candidate of null passes here and is left to the parser.
    const isBare = !isRecord(candidate) || hasOnly(candidate, CANDIDATE);
    return hasOnly(data, [...common, 'sequence', 'ufrag', 'candidate']) && isBare && isWhole();
  }
  if (kind === 'restart-request') return hasOnly(data, common) && isWhole();
  // Whatever other kind it is must carry a call description; whether the kind itself is valid is
  // up to the parser.
  return hasOnly(data, [...common, 'sdp']) && isCallSdp(data.sdp) && isWhole();
}

/** One voice in Opus, perhaps a picture, and no third channel in which something else could flow. */
function isCallSdp(sdp: unknown): boolean {
  // The length is checked before the text is split into lines.
  if (typeof sdp !== 'string' || sdp.length > LONGEST_SDP) return false;
  const lines = sdpLines(sdp);
  // `m=audio 9 UDP/TLS/RTP/SAVPF 111` becomes `audio`.
  const media = lines.filter(line => line.startsWith('m=')).map(line => line.slice(2).split(' ')[0]);
  const videos = media.filter(kind => kind === 'video').length;
  // The total rules out other channels: audio, video and application make 3, but 1 + 1 video
  // allows 2.
  return (
    media.filter(kind => kind === 'audio').length === 1 &&
    videos <= 1 &&
    media.length === 1 + videos &&
    lines.some(isOpusMapping)
  );
}

/**
 * Missing names pass, even an empty record, so callers must check the values they need.
 */
function hasOnly(value: UnknownRecord, names: readonly string[]): boolean {
  return Object.keys(value).every(name => names.includes(name));
}

/**
 * Only an exception counts as failure, not a returned false. The check must be synchronous, as a
 * promise that rejects later would pass.
 */
function passes(check: () => unknown): boolean {
  try {
    check();
    return true;
  } catch {
    return false;
  }
}
