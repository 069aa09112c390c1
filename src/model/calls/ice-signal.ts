import { isHex, isIntegerWithin, isRecord, isTextWithin } from '@/basics/record-checks';
import { LONGEST_SDP } from './session-description';

/** One way in which the sender can be reached, as its connection found it. */
export type IceCandidate = {
  candidate: string;
  sdpMid: string | null;
  sdpMLineIndex: number | null;
  usernameFragment?: string | null;
};

/** How the two sides of a call find a path, and a new one when it is lost. */
export type IceSignal = { session: string; generation: number } & (
  | { kind: 'restart-request' }
  | { kind: 'restart-offer' | 'restart-answer'; sdp: string }
  /** `candidate` is null when the sender has no more of them in this generation. */
  | { kind: 'candidate'; sequence: number; ufrag: string; candidate: IceCandidate | null }
);

/** `allowDirect` lets candidates pass that aren't relayed. */
export function parseIceSignal(value: unknown, allowDirect = false): IceSignal {
  if (!isRecord(value) || !isHex(value.session, 32) || !isIntegerWithin(value.generation, 0, 10_000)) {
    throw new Error('Неверный сигнал ICE.');
  }
  const { session, generation, kind, sdp, sequence, ufrag, candidate } = value;
  if (kind === 'restart-request') return { session, generation, kind };
  if (kind === 'restart-offer' || kind === 'restart-answer') {
    if (!isTextWithin(sdp, 0, LONGEST_SDP) || !iceUfrag(sdp)) throw new Error('Неверное описание ICE.');
    return { session, generation, kind, sdp };
  }
  if (
    kind !== 'candidate' ||
    !isIntegerWithin(sequence, 0, 127) ||
    typeof ufrag !== 'string' ||
    !/^[A-Za-z0-9+/_-]{1,256}$/.test(ufrag)
  ) {
    throw new Error('Неверный кандидат ICE.');
  }
  if (candidate !== null && !isCandidate(candidate, ufrag, allowDirect)) throw new Error('Ожидался адрес TURN.');
  return value as IceSignal;
}

/** The name under which an SDP's sender checks the paths; empty without one. */
export function iceUfrag(sdp: string): string {
  return /^a=ice-ufrag:(.+)$/m.exec(sdp.replaceAll('\r', ''))?.[1] ?? '';
}

/**
 * A relayed candidate, in a signal or an SDP, also names the address that the relay sees: this device's own. Nobody needs
 * it to reach the relay.
 */
export function withoutOwnAddress(candidate: string): string {
  return candidate.replace(/ raddr \S+ rport \d+/, ' raddr 0.0.0.0 rport 0');
}

function isCandidate(value: unknown, ufrag: string, allowDirect: boolean): value is IceCandidate {
  if (!isRecord(value)) return false;
  const { candidate, sdpMid, sdpMLineIndex, usernameFragment = null } = value;
  return (
    isTextWithin(candidate, 0, 2048) &&
    !/[\r\n]/.test(candidate) &&
    candidate.startsWith('candidate:') &&
    (allowDirect ? / typ (relay|host|srflx|prflx)( |$)/ : / typ relay( |$)/).test(candidate) &&
    (sdpMid === null || isTextWithin(sdpMid, 0, 64)) &&
    (sdpMLineIndex === null || isIntegerWithin(sdpMLineIndex, 0, 7)) &&
    !(sdpMid === null && sdpMLineIndex === null) &&
    (usernameFragment === null || usernameFragment === ufrag)
  );
}

/**
 * A session description that names none of this device's own addresses: only ways through the relay stay in it. "c="
 * repeats the best address found so far, whichever that is.
 */
export function initialRoutingSdp(sdp: string): string {
  return sdp
    .split(/\r?\n/)
    .filter(
      line => line !== 'a=end-of-candidates' && (!line.startsWith('a=candidate:') || / typ relay( |$)/.test(line)),
    )
    .map(line => (line.startsWith('c=') ? 'c=IN IP4 0.0.0.0' : withoutOwnAddress(line)))
    .join('\r\n');
}
