import { isExactRecord, isIntegerWithin } from '@/basics/record-checks';
import { withoutOwnAddress } from '@/model/calls/ice-signal';

/** Whether calls go through the server's relay alone, or try a direct way first. */
export type CallRoutingPolicy = { version: 1; revision: number; routing: 'relay' | 'direct-preferred' };

export const RELAY_CALL_POLICY: Readonly<CallRoutingPolicy> = Object.freeze({
  version: 1,
  revision: 1,
  routing: 'relay',
});

export function parseCallRoutingPolicy(value: unknown): CallRoutingPolicy {
  if (isExactRecord(value, ['version', 'revision', 'routing'])) {
    const { version, revision, routing } = value;
    if (version === 1 && isIntegerWithin(revision, 1) && (routing === 'relay' || routing === 'direct-preferred')) {
      return { version, revision, routing };
    }
  }
  throw new Error('Неверная настройка маршрута звонков.');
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
