import { createHash, createHmac, randomBytes, randomInt } from 'node:crypto';
import { createSocket, type Socket } from 'node:dgram';
import { once } from 'node:events';
import { isIPv4 } from 'node:net';
import { isLoopback } from '../ground/origins';
import {
  type Address,
  ATTRIBUTE,
  type Attribute,
  FAILURE,
  INDICATION,
  type Message,
  REQUEST,
  readAddress,
  readMessage,
  SUCCESS,
  shorts,
  writeAddress,
  writeMessage,
} from './turn-messages';

/**
 * Where the devices of a call find each other. No machine has this address: the relay joins its own clients alone, and
 * can't be used to reach anything else.
 */
export const RELAYED_HOST = '198.51.100.1';
const FIRST_PORT = 49_152;
const LAST_PORT = 65_535;
const REALM = 'rivu';

/** A device that says nothing for so long has gone. */
const LIFETIME_S = 600;
/** A call takes one for each network of the device, and some more when it looks for a new way. */
const MOST_OF_ONE = 64;

const UNAUTHORIZED = 401;
const NO_ALLOCATION = 437;
const STALE_NONCE = 438;
const WRONG_CREDENTIALS = 441;
const QUOTA_REACHED = 486;

/** Whose a user name is, and its password. */
export type RelayAccess = { readonly owner: string; readonly password: string };

type Options = {
  /** Nothing for a name that nobody was given, or that has expired. */
  access(userName: string): RelayAccess | undefined;
  now(): number;
};

/** The place of one device at the relay. */
type Allocation = {
  readonly client: Address;
  /** At `RELAYED_HOST`. */
  readonly port: number;
  readonly owner: string;
  readonly userName: string;
  readonly key: Buffer;
  /** The short names that the client has given to others, and by the ports of those. It may give thousands. */
  readonly channels: Map<number, Address>;
  readonly channelOf: Map<number, number>;
  /** Whether it wants to hear of others here. */
  isOpen: boolean;
  until: number;
};

/** Takes `port` where it is free, else any other one. */
export async function openRelaySocket(host: string, port: number): Promise<Socket> {
  const address = isLoopback(host) ? '127.0.0.1' : isIPv4(host) ? host : '0.0.0.0';
  const bind = async (port: number) => {
    const socket = createSocket('udp4');
    socket.bind(port, address);
    try {
      await once(socket, 'listening');
      return socket;
    } catch (error) {
      socket.close();
      throw error;
    }
  };
  const socket = await bind(port).catch(() => bind(0));
  // A device that can't be reached any more is no reason to end.
  socket.on('error', () => {});
  return socket;
}

/** Carries the sound and picture of calls whose devices can't reach each other (TURN over UDP, RFC 8656). */
export function serveRelay(socket: Socket, { access, now }: Options): void {
  const byClient = new Map<string, Allocation>();
  const byPort = new Map<number, Allocation>();
  const secret = randomBytes(32);

  const nameOf = ({ address, port }: Address) => `${address}:${port}`;
  /** One that another device has overheard is worth nothing to it. */
  const nonceOf = (client: Address) => createHmac('sha256', secret).update(nameOf(client)).digest('hex');
  const send = (bytes: Buffer, { address, port }: Address) => socket.send(bytes, port, address);

  function drop(allocation: Allocation): void {
    byClient.delete(nameOf(allocation.client));
    byPort.delete(allocation.port);
  }

  function find(client: Address): Allocation | undefined {
    const allocation = byClient.get(nameOf(client));
    if (allocation && allocation.until <= now()) drop(allocation);
    else return allocation;
  }

  /** Nothing when this person has too many. */
  function allocate(client: Address, userName: string, key: Buffer, owner: string): Allocation | undefined {
    for (const allocation of byPort.values()) if (allocation.until <= now()) drop(allocation);
    const held = [...byPort.values()].filter(allocation => allocation.owner === owner).length;
    if (held >= MOST_OF_ONE || byPort.size > (LAST_PORT - FIRST_PORT) / 2) return undefined;
    let port: number;
    do port = randomInt(FIRST_PORT, LAST_PORT + 1);
    while (byPort.has(port));
    const names = { channels: new Map(), channelOf: new Map() };
    const allocation = { client, port, owner, userName, key, ...names, isOpen: false, until: 0 };
    byClient.set(nameOf(client), allocation);
    byPort.set(port, allocation);
    return allocation;
  }

  function pass(from: Allocation | undefined, to: Address | undefined, data: Buffer | undefined): void {
    const target = to?.address === RELAYED_HOST ? byPort.get(to.port) : undefined;
    if (!from || !data || !target?.isOpen || target.until <= now()) return;
    const channel = target.channelOf.get(from.port);
    const sender = writeAddress({ address: RELAYED_HOST, port: from.port });
    const message =
      channel === undefined
        ? writeMessage(INDICATION.data, randomBytes(12), [
            [ATTRIBUTE.peerAddress, sender],
            [ATTRIBUTE.data, data],
          ])
        : Buffer.concat([shorts(channel, data.length), data]);
    send(message, target.client);
  }

  /** The attributes of the answer, or the code of the refusal. */
  function carryOut(message: Message, client: Address, held: Allocation): readonly Attribute[] | number {
    const peer = readAddress(message.get(ATTRIBUTE.peerAddress));
    const renew = (seconds: number): Attribute => {
      held.until = now() + seconds * 1000;
      return [ATTRIBUTE.lifetime, shorts(0, seconds)];
    };
    switch (message.type) {
      case REQUEST.allocate:
        return [
          [ATTRIBUTE.relayedAddress, writeAddress({ address: RELAYED_HOST, port: held.port })],
          [ATTRIBUTE.mappedAddress, writeAddress(client)],
          renew(LIFETIME_S),
        ];
      case REQUEST.refresh:
        return [renew(message.get(ATTRIBUTE.lifetime)?.every(byte => byte === 0) ? 0 : LIFETIME_S)];
      case REQUEST.channelBind: {
        const channel = message.get(ATTRIBUTE.channelNumber);
        const number = channel?.length === 4 ? channel.readUInt16BE(0) : 0;
        if (!peer || number < 0x4000 || number > 0x7ffe) return 400;
        if (peer.address !== RELAYED_HOST) break;
        held.channelOf.delete(held.channels.get(number)?.port ?? 0);
        held.channels.set(number, peer);
        held.channelOf.set(peer.port, number);
      }
    }
    if (!peer) return 400;
    held.isOpen ||= peer.address === RELAYED_HOST;
    return [];
  }

  /** Nothing for what needs no answer. */
  function answer(message: Message, client: Address): Buffer | undefined {
    const { type, id } = message;
    if (type === REQUEST.binding) {
      return writeMessage(type | SUCCESS, id, [[ATTRIBUTE.mappedAddress, writeAddress(client)]]);
    }
    if (!Object.values<number>(REQUEST).includes(type)) return undefined;
    const refuse = (code: number) =>
      writeMessage(type | FAILURE, id, [
        [ATTRIBUTE.errorCode, Buffer.from([0, 0, Math.floor(code / 100), code % 100])],
        [ATTRIBUTE.realm, Buffer.from(REALM)],
        [ATTRIBUTE.nonce, Buffer.from(nonceOf(client))],
      ]);

    const userName = message.get(ATTRIBUTE.userName)?.toString();
    if (userName === undefined) return refuse(UNAUTHORIZED);
    if (message.get(ATTRIBUTE.nonce)?.toString() !== nonceOf(client)) return refuse(STALE_NONCE);
    let held = find(client);
    if (held && held.userName !== userName) return refuse(WRONG_CREDENTIALS);
    // A call outlasts the name with which it began.
    const known = held ?? access(userName);
    if (!known) return refuse(UNAUTHORIZED);
    const key = 'key' in known ? known.key : keyOf(userName, known.password);
    if (!message.isSignedWith(key)) return refuse(UNAUTHORIZED);
    if (!held && type !== REQUEST.allocate) return refuse(NO_ALLOCATION);
    held ??= allocate(client, userName, key, known.owner);
    if (!held) return refuse(QUOTA_REACHED);
    const result = carryOut(message, client, held);
    return typeof result === 'number' ? refuse(result) : writeMessage(type | SUCCESS, id, result, key);
  }

  socket.on('message', (bytes, { address, port }) => {
    // Anybody can write such a sender into a packet, and nothing can be sent there: trying would end the server.
    if (port === 0) return;
    const client = { address, port };
    // Its first bits tell a short name from a message.
    if (bytes.length >= 4 && bytes[0]! >> 6 === 1) {
      const from = find(client);
      const end = 4 + bytes.readUInt16BE(2);
      if (end <= bytes.length) pass(from, from?.channels.get(bytes.readUInt16BE(0)), bytes.subarray(4, end));
      return;
    }
    const message = readMessage(bytes);
    if (message?.type === INDICATION.send) {
      pass(find(client), readAddress(message.get(ATTRIBUTE.peerAddress)), message.get(ATTRIBUTE.data));
      return;
    }
    const reply = message && answer(message, client);
    if (reply) send(reply, client);
  });
}

const keyOf = (userName: string, password: string) =>
  createHash('md5').update(`${userName}:${REALM}:${password}`).digest();
