/*
 * Tests the relay over real UDP sockets on the local machine, with TURN messages put together by
 * hand. One server and one registered person serve nearly all tests; `openDevice` gets access from
 * the server, fetches realm and nonce from the relay and returns what a device can do. A device
 * must allocate before others can reach it, which `placeOf` does. The last test needs no server
 * and hands a packet straight to the relay's listener.
 */
import { createHash, randomBytes } from 'node:crypto';
import { createSocket, type Socket } from 'node:dgram';
import { once } from 'node:events';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type RunningServer, startServer } from '../start';
import { registeredPerson, type TestPerson } from '../testing/test-person';
import { serveRelay } from './relay';
import {
  type Address,
  ATTRIBUTE,
  type Attribute,
  INDICATION,
  type Message,
  REQUEST,
  readAddress,
  readMessage,
  shorts,
  writeAddress,
  writeMessage,
} from './turn-messages';

/**
 * The server's clock: a test moves it on instead of waiting. It is never set back, so later tests
 * run an hour ahead and need access granted after that.
 */
let time = Date.now();
let server: RunningServer;
let anna: TestPerson;
const sockets: Socket[] = [];
beforeAll(async () => {
  server = await startServer({ development: true, now: () => time, log: () => {} });
  anna = await registeredPerson('anna', server);
});
afterAll(async () => {
  for (const socket of sockets) socket.close();
  await server.close();
});

async function openSocket(): Promise<Socket> {
  const socket = createSocket('udp4');
  sockets.push(socket);
  // Port 0 lets the system choose a free one, which is known only once the socket is listening.
  socket.bind(0, '127.0.0.1');
  await once(socket, 'listening');
  return socket;
}

async function relayAccess() {
  const { urls, username, credential } = (await anna.get('/api/turn')).body.iceServers[0];
  return { port: Number(/:(\d+)\?transport=udp$/.exec(urls[0])![1]), username, credential };
}

/** A device that speaks to the relay as a browser does. */
async function openDevice(changes: { username?: string; credential?: string } = {}) {
  // `changes` come last, so a test can replace the name or the password and keep the real port.
  const { port, username, credential } = { ...(await relayAccess()), ...changes };
  const socket = await openSocket();
  const heard: Message[] = [];
  socket.on('message', bytes => {
    const message = readMessage(bytes);
    if (message?.type === INDICATION.data) heard.push(message);
  });
  const send = (bytes: Buffer) => socket.send(bytes, port, '127.0.0.1');
  // Takes whatever packet comes next for the answer, so nothing else may be on its way to this
  // socket. Listening after sending is early enough, because packets are delivered in a later turn
  // of the event loop.
  const ask = async (bytes: Buffer): Promise<Message> => {
    send(bytes);
    return readMessage((await once(socket, 'message'))[0])!;
  };
  // Sent without a signature, to get the realm and the nonce that each signed request must carry.
  const first = await ask(writeMessage(REQUEST.allocate, randomBytes(12), []));
  const [realm, nonce] = [first.get(ATTRIBUTE.realm)!, first.get(ATTRIBUTE.nonce)!];
  // The key of TURN's long-term credentials; the relay must arrive at the same one from the
  // password it derives.
  const key = createHash('md5').update(`${username}:${realm}:${credential}`).digest();
  const sign = (type: number, attributes: Attribute[] = []) =>
    writeMessage(
      type,
      randomBytes(12),
      [...attributes, [ATTRIBUTE.userName, Buffer.from(username)], [ATTRIBUTE.realm, realm], [ATTRIBUTE.nonce, nonce]],
      key,
    );
  return {
    heard,
    /** The next packet, as it came. */
    next: async (): Promise<Buffer> => (await once(socket, 'message'))[0],
    ask,
    sign,
    allocate: () => ask(sign(REQUEST.allocate)),
    permit: (peer: Address) => ask(sign(REQUEST.createPermission, [[ATTRIBUTE.peerAddress, writeAddress(peer)]])),
    // An indication gets no answer, so whether it arrived shows only at the other device.
    say: (peer: Address, text: string) =>
      send(
        writeMessage(INDICATION.send, randomBytes(12), [
          [ATTRIBUTE.peerAddress, writeAddress(peer)],
          [ATTRIBUTE.data, Buffer.from(text)],
        ]),
      ),
  };
}

const placeOf = async (device: Awaited<ReturnType<typeof openDevice>>) =>
  readAddress((await device.allocate()).get(ATTRIBUTE.relayedAddress))!;

/**
 * The hundreds stand in the third byte, the rest in the fourth: 4 and 38 make 438. Without an
 * error it is `undefined`, which the tests take for success.
 */
const codeOf = (message: Message) => {
  const code = message.get(ATTRIBUTE.errorCode);
  return code && code[2]! * 100 + code[3]!;
};

it('joins two devices that want to hear each other, and reaches nothing else', async () => {
  const [one, other] = [await openDevice(), await openDevice()];
  const [ofOne, ofOther] = [await placeOf(one), await placeOf(other)];
  // If this were passed on, it would be the first message heard, and the check for 'hello' below
  // would fail.
  one.say(ofOther, 'too early');
  // The receiver's permission alone decides: `one` has given none, and 'hello' arrives all the
  // same.
  await other.permit(ofOne);
  one.say(ofOther, 'hello');
  await expect.poll(() => other.heard.length).toBe(1);
  const [message] = other.heard;
  expect(message!.get(ATTRIBUTE.data)!.toString()).toBe('hello');
  expect(readAddress(message!.get(ATTRIBUTE.peerAddress))).toEqual(ofOne);

  const stranger = await openSocket();
  let reached = 0;
  stranger.on('message', () => reached++);
  await one.permit(stranger.address());
  one.say(stranger.address(), 'hello');
  // Sent after the message to the stranger: its arrival shows that the relay still works for
  // `one`, and gives the other packet time to turn up.
  one.say(ofOther, 'still there');
  await expect.poll(() => other.heard.length).toBe(2);
  expect(reached).toBe(0);
});

it('tells a device who speaks by the short names that it has given, each of which stands for one', async () => {
  const [one, other, listener] = [await openDevice(), await openDevice(), await openDevice()];
  const [ofOne, ofOther, ofListener] = [await placeOf(one), await placeOf(other), await placeOf(listener)];
  // Binds the same channel number each time, so the second peer takes it from the first.
  const name = (peer: Address) =>
    listener.ask(
      listener.sign(REQUEST.channelBind, [
        [ATTRIBUTE.channelNumber, shorts(0x4000, 0)],
        [ATTRIBUTE.peerAddress, writeAddress(peer)],
      ]),
    );
  const hear = async (device: typeof one) => {
    const next = listener.next();
    device.say(ofListener, 'hello');
    return next;
  };
  // On a channel, two bytes of number and two of length stand before the text, and no address.
  const named = Buffer.concat([shorts(0x4000, 5), Buffer.from('hello')]);
  await name(ofOne);
  expect(await hear(one)).toEqual(named);
  await name(ofOther);
  expect(await hear(other)).toEqual(named);
  // `one` has lost the number but may still speak: its text comes as an indication with its
  // address again.
  expect(readAddress(readMessage(await hear(one))!.get(ATTRIBUTE.peerAddress))).toEqual(ofOne);
});

it('serves those alone whom the server has let in, for a while', async () => {
  const { username, credential } = await relayAccess();
  expect(codeOf(await (await openDevice({ credential: 'guessed' })).allocate())).toBe(401);
  // The password is derived from the whole name, so a later expiry no longer fits it.
  expect(codeOf(await (await openDevice({ username: username.replace(/^\d+/, '99999999999') })).allocate())).toBe(401);

  const device = await openDevice({ username, credential });
  const overheard = device.sign(REQUEST.allocate);
  // The signature is right, but the nonce was given to another socket. From its own socket the
  // same request passes.
  expect(codeOf(await (await openDevice()).ask(overheard))).toBe(438);
  expect(codeOf(await device.ask(overheard))).toBeUndefined();
  // Exactly the time for which access is granted. The name holds its end in whole seconds, rounded
  // down, so it has run out at this very moment.
  time += 3_600_000;
  expect(codeOf(await (await openDevice({ username, credential })).allocate())).toBe(401);
});

it('lets nonsense go by', async () => {
  const device = await openDevice();
  const { port } = await relayAccess();
  const socket = await openSocket();
  const request = device.sign(REQUEST.allocate);
  // Each beginning of a valid request, from the empty packet to all but its last byte.
  for (let length = 0; length < request.length; length++) socket.send(request.subarray(0, length), port, '127.0.0.1');
  // Looks like channel data that announces 65,535 bytes and brings none.
  socket.send(Buffer.from([0x40, 0, 0xff, 0xff]), port, '127.0.0.1');
  expect(codeOf(await device.allocate())).toBeUndefined();
});

// No socket of ours can send from port 0, others can.
it('survives a packet that nobody can answer', async () => {
  const socket = await openSocket();
  serveRelay(socket, { access: () => undefined, now: Date.now });
  const question = writeMessage(REQUEST.binding, randomBytes(12), []);
  // `emit` runs the listener at once, so an error from sending to port 0 would be thrown right
  // here.
  expect(() => socket.emit('message', question, { address: '127.0.0.1', port: 0 })).not.toThrow();
});
