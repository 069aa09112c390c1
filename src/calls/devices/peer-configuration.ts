import { assertActionAllowed } from '@/net/api/access/allowed-actions';
import {
  type IceServer,
  openPeerConnection,
  type PeerConfiguration,
  type PeerConnection,
} from '@/platform/peer-connection';

export type CallRouting = 'relay' | 'direct-preferred';

/** A connection that also knows its configuration: Android's package can't tell it. */
export type CallConnection = PeerConnection & { getConfiguration(): PeerConfiguration };

/**
 * "relay" lets sound and picture pass through our relay only. "direct-preferred" also looks for a direct path, with the
 * relay's own addresses to find out how this device is seen from outside.
 */
export function relayConfiguration(
  mode: string,
  iceServers: IceServer[],
  routing: CallRouting = 'relay',
): PeerConfiguration {
  assertActionAllowed(mode, 'relay-content');
  if (routing !== 'relay' && routing !== 'direct-preferred') throw new Error('Неверная настройка маршрута звонков.');
  const urls = iceServers.flatMap(server => server.urls);
  if (!urls.some(url => /^turns?:/.test(url))) {
    throw new Error('Сервер звонков недоступен. Прямое соединение не используется.');
  }
  if (routing === 'relay') return { iceServers, iceTransportPolicy: 'relay' };
  const stun = urls
    .filter(url => url.startsWith('turn:') && !/[?&]transport=tcp(&|$)/.test(url))
    .map(url => url.replace('turn:', 'stun:').replace(/\?.*/, ''));
  return {
    iceServers: stun.length > 0 ? [...iceServers, { urls: [...new Set(stun)] }] : iceServers,
    iceTransportPolicy: 'all',
  };
}

export function createPeer(configuration: PeerConfiguration): CallConnection {
  return nativePeerConfiguration(configuration, openPeerConnection);
}

/** Opens a connection with `open`, and keeps its configuration beside it. */
export function nativePeerConfiguration(
  configuration: PeerConfiguration,
  open: (configuration: PeerConfiguration) => PeerConnection,
): CallConnection {
  let current = copyOf(configuration);
  const connection = open(copyOf(configuration));
  const setConfiguration = connection.setConfiguration.bind(connection);
  return Object.assign(connection, {
    getConfiguration: () => copyOf(current),
    setConfiguration(next: PeerConfiguration) {
      const kept = copyOf(next);
      setConfiguration(copyOf(next));
      current = kept;
    },
  });
}

/** Connections change what they are given. */
function copyOf({ iceServers, iceTransportPolicy }: PeerConfiguration): PeerConfiguration {
  return {
    iceServers: iceServers.map(server => ({
      ...server,
      urls: typeof server.urls === 'string' ? server.urls : [...server.urls],
    })),
    iceTransportPolicy,
  };
}
