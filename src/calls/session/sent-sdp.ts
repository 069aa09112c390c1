import { initialRoutingSdp } from '@/model/calls/ice-signal';
import type { CallConnection } from '../devices/peer-configuration';

/** The own description as the contact gets it: it names this device's addresses only where the two may connect directly. */
export function sentSdp(connection: CallConnection): string {
  const sdp = connection.localDescription?.sdp ?? '';
  return connection.getConfiguration().iceTransportPolicy === 'all' ? sdp : initialRoutingSdp(sdp);
}
