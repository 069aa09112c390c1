import { createHash, createHmac, randomBytes } from 'node:crypto';
import { createSocket, type RemoteInfo, type Socket } from 'node:dgram';
import { once } from 'node:events';

const USER = { username: 'caller', credential: 'secret' };
const REALM = 'rivu';
const KEY = createHash('md5').update(`${USER.username}:${REALM}:${USER.credential}`).digest();
const COOKIE = 0x2112a442;
/** Another one than that of the callers, so that a test can tell whose address it sees. */
export const RELAYED_HOST = '127.0.0.2';

const BINDING = 0x001;
const ALLOCATE = 0x003;
const REFRESH = 0x004;
const SEND = 0x016;
const DATA_INDICATION = 0x017;
const CREATE_PERMISSION = 0x008;
const CHANNEL_BIND = 0x009;

const MAPPED_ADDRESS = 0x0020;
const INTEGRITY = 0x0008;
const ERROR_CODE = 0x0009;
const CHANNEL_NUMBER = 0x000c;
const LIFETIME = 0x000d;
const PEER_ADDRESS = 0x0012;
const DATA = 0x0013;
const REALM_NAME = 0x0014;
const NONCE = 0x0015;
const RELAYED_ADDRESS = 0x0016;

type Address = { address: string; port: number };
type Attribute = readonly [type: number, value: Buffer];
type Allocation = {
  socket: Socket;
  channels: Map<number, Address>;
  /** The hosts from which its client wants to hear. */
  permitted: Set<string>;
};

export type TestRelay = {
  /** What a call needs to use it. */
  readonly server: { urls: string[]; username: string; credential: string };
  /** While it is false nothing gets through. */
  isOpen: boolean;
  /** Everybody has to come again to be relayed, as after a change of network. */
  forget(): void;
  close(): void;
};

/** A relay as calls use it (TURN over UDP, RFC 8656), for the tests' own browsers on this machine. */
export async function startTestRelay(): Promise<TestRelay> {
  const allocations = new Map<string, Allocation>();
  const entrance = createSocket('udp4');
  entrance.bind(0, '127.0.0.1');
  await once(entrance, 'listening');

  function forget() {
    for (const { socket } of allocations.values()) socket.close();
    allocations.clear();
  }

  const relay: TestRelay = {
    server: { urls: [`turn:127.0.0.1:${entrance.address().port}?transport=udp`], ...USER },
    isOpen: true,
    forget,
    close() {
      forget();
      entrance.close();
    },
  };

  function allocate(client: RemoteInfo): Allocation {
    const socket = createSocket('udp4');
    const allocation: Allocation = { socket, channels: new Map(), permitted: new Set() };
    socket.bind(0, RELAYED_HOST);
    socket.on('message', (data, peer) => {
      if (!relay.isOpen || !allocation.permitted.has(peer.address)) return;
      const [channel] =
        [...allocation.channels].find(([, to]) => to.address === peer.address && to.port === peer.port) ?? [];
      const message =
        channel === undefined
          ? encode(DATA_INDICATION, randomBytes(12), [
              [PEER_ADDRESS, encodeAddress(peer)],
              [DATA, data],
            ])
          : Buffer.concat([shorts(channel, data.length), data]);
      entrance.send(message, client.port, client.address);
    });
    return allocation;
  }

  async function answer(message: Buffer, client: RemoteInfo): Promise<void> {
    const name = `${client.address}:${client.port}`;
    let allocation = allocations.get(name);
    const type = message.readUInt16BE(0);
    if (type >= 0x4000) {
      const to = allocation?.channels.get(type);
      if (to) allocation!.socket.send(message.subarray(4, 4 + message.readUInt16BE(2)), to.port, to.address);
      return;
    }
    const id = message.subarray(8, 20);
    const attributes = decode(message);
    const reply = (kind: number, values: Attribute[]) =>
      entrance.send(encode(type | kind, id, values), client.port, client.address);
    const success = (...values: Attribute[]) => reply(0x100, values);
    const refuse = (code: number) =>
      reply(0x110, [
        [ERROR_CODE, Buffer.from([0, 0, Math.floor(code / 100), code % 100])],
        [REALM_NAME, Buffer.from(REALM)],
        [NONCE, Buffer.from('nonce')],
      ]);
    const peer = attributes.get(PEER_ADDRESS);
    if (type === BINDING) return success([MAPPED_ADDRESS, encodeAddress(client)]);
    if (type === SEND) {
      const to = peer && decodeAddress(peer);
      if (to) allocation?.socket.send(attributes.get(DATA) ?? '', to.port, to.address);
      return;
    }
    if (!attributes.has(INTEGRITY)) return refuse(401);
    if (type === ALLOCATE) {
      if (!allocation) {
        allocation = allocate(client);
        allocations.set(name, allocation);
        await once(allocation.socket, 'listening');
      }
      return success(
        [RELAYED_ADDRESS, encodeAddress(allocation.socket.address())],
        [MAPPED_ADDRESS, encodeAddress(client)],
        [LIFETIME, shorts(0, 600)],
      );
    }
    if (!allocation) return refuse(437);
    if (type === CHANNEL_BIND) {
      allocation.channels.set(attributes.get(CHANNEL_NUMBER)!.readUInt16BE(0), decodeAddress(peer!));
    }
    if (type === CHANNEL_BIND || type === CREATE_PERMISSION) {
      allocation.permitted.add(decodeAddress(peer!).address);
      return success();
    }
    if (type === REFRESH) return success([LIFETIME, attributes.get(LIFETIME) ?? shorts(0, 600)]);
  }

  entrance.on('message', (message, client) => {
    if (relay.isOpen) void answer(message, client);
  });
  return relay;
}

function shorts(...values: number[]): Buffer {
  const buffer = Buffer.alloc(values.length * 2);
  for (const [place, value] of values.entries()) buffer.writeUInt16BE(value, place * 2);
  return buffer;
}

/** Addresses travel mixed with the cookie. */
function encodeAddress({ address, port }: Address): Buffer {
  const host = address.split('.').reduce((sum, part) => sum * 256 + Number(part), 0);
  const buffer = Buffer.from([0, 1, 0, 0, 0, 0, 0, 0]);
  buffer.writeUInt16BE(port ^ (COOKIE >>> 16), 2);
  buffer.writeUInt32BE((host ^ COOKIE) >>> 0, 4);
  return buffer;
}

function decodeAddress(value: Buffer): Address {
  const host = (value.readUInt32BE(4) ^ COOKIE) >>> 0;
  const address = [24, 16, 8, 0].map(shift => (host >>> shift) & 255).join('.');
  return { address, port: value.readUInt16BE(2) ^ (COOKIE >>> 16) };
}

function decode(message: Buffer): Map<number, Buffer> {
  const attributes = new Map<number, Buffer>();
  for (let place = 20; place + 4 <= message.length; ) {
    const length = message.readUInt16BE(place + 2);
    attributes.set(message.readUInt16BE(place), message.subarray(place + 4, place + 4 + length));
    place += 4 + Math.ceil(length / 4) * 4;
  }
  return attributes;
}

function encode(type: number, id: Buffer, attributes: readonly Attribute[]): Buffer {
  const content = attributes.flatMap(([name, value]) => [
    shorts(name, value.length),
    value,
    Buffer.alloc((4 - (value.length % 4)) % 4),
  ]);
  const message = (length: number) => {
    const head = Buffer.alloc(8);
    head.writeUInt16BE(type, 0);
    head.writeUInt16BE(length, 2);
    head.writeUInt32BE(COOKIE, 4);
    return Buffer.concat([head, id, ...content]);
  };
  const length = Buffer.concat(content).length;
  // An answer proves that it comes from somebody who knows the password, too.
  if ((type & 0x110) !== 0x100) return message(length);
  const signed = message(length + 24);
  return Buffer.concat([signed, shorts(INTEGRITY, 20), createHmac('sha1', KEY).update(signed).digest()]);
}
