import { expect, test } from 'vitest';
import { type MemoryConnection, peerConnections } from '@/platform/peer-connection.memory';
import { createPeer, relayConfiguration } from './peer-configuration';

const relay = (...urls: string[]) => ({ urls, username: 'anna', credential: 'secret' });

test('a direct path is looked for with the relay’s own addresses', () => {
  const servers = [
    relay('turn:call.example:3478?transport=udp', 'turn:call.example:3478?transport=tcp', 'turns:call.example:5349'),
    { ...relay(), urls: 'turn:call.example:3478' },
  ];
  expect(relayConfiguration('vps-relay', servers)).toEqual({ iceServers: servers, iceTransportPolicy: 'relay' });
  expect(relayConfiguration('vps-relay', servers, 'direct-preferred')).toEqual({
    iceServers: [...servers, { urls: ['stun:call.example:3478'] }],
    iceTransportPolicy: 'all',
  });
  const secureAlone = [relay('turns:call.example')];
  expect(relayConfiguration('vps-relay', secureAlone, 'direct-preferred').iceServers).toEqual(secureAlone);
});

test('without a relay there is no call, not even a direct one', () => {
  const stun = [{ urls: 'stun:call.example' }];
  expect(() => relayConfiguration('vps-relay', stun, 'direct-preferred')).toThrow('Сервер звонков недоступен.');
  expect(() => relayConfiguration('p2p-vps', [relay('turn:call.example')])).toThrow('Действие запрещено');
});

test('a connection knows the configuration that it took last', () => {
  const first = relayConfiguration('vps-relay', [relay('turn:call.example')], 'direct-preferred');
  const peer = createPeer(first);
  const device = peerConnections.at(-1) as MemoryConnection;
  // Android's package changes what it is given.
  device.configuration.iceServers.length = 0;
  expect(peer.getConfiguration()).toEqual(first);
  const next = relayConfiguration('vps-relay', [relay('turn:other.example')]);
  peer.setConfiguration(next);
  expect(device.configuration).toEqual(next);
  expect(peer.getConfiguration()).toEqual(next);
  expect(() => peer.setConfiguration({ iceServers: undefined as never, iceTransportPolicy: 'all' })).toThrow();
  expect(peer.getConfiguration()).toEqual(next);
});
