import type { PeerConfiguration, PeerConnection } from './peer-connection';

export function openPeerConnection(configuration: PeerConfiguration): PeerConnection {
  return new RTCPeerConnection(configuration);
}
