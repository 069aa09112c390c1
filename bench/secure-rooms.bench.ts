/*
 * Measures a text from one person's coordinator to the other's history, through a real server,
 * against the bare library with equal disk writes and requests. Two pairs of friends are made: the
 * first sends the measured texts, the second lends its room, relay and disks to the baseline. One
 * text is recorded to learn the writes and requests, which the baseline then repeats in size and
 * kind. At the end the sender gets many more rooms, and looking at them all while they are quiet
 * is compared with asking for each.
 */
import { sha512 } from '@noble/hashes/sha2.js';
import { cipherSuite } from '@/native/secure-engine/cipher-suite';
import { createSealedRecords } from '@/native/secure-engine/sealed-records';
import { startServer } from '../server/start';
import { SecureClient } from '../server/testing/secure-client';
import { newGroup } from '../server/testing/test-group';
import { connect, randomHex, registeredPerson } from '../server/testing/test-person';
import { bareMls } from './bare-mls';
import { compare } from './compare';

const TEXT = 'A'.repeat(200);
const MOST_ROOMS = 64;
/** What sealing adds to a record. */
const SEAL_BYTES = 40;
let days = 0;
/**
 * The server's clock, which the loop over the groups moves on by whole days through `days`.
 */
const now = () => Date.now() + days * 86_400_000;
const server = await startServer({ development: true, hasSecureRelay: true, now, log: () => {} });

/** Two people with a room of their own. */
async function friends() {
  const names = ['anna', 'boris'];
  const clients = await Promise.all(names.map(async name => new SecureClient(await registeredPerson(name, server))));
  const [sender, receiver] = clients as [SecureClient, SecureClient];
  await connect(sender.person, receiver.person);
  for (const client of clients) await client.begin();
  const context = { kind: 'group', groupId: await newGroup(sender.person, [receiver.person]) } as const;
  const room = await sender.create(context, [receiver]);
  await receiver.join(context);
  return { sender, receiver, room };
}
const { sender, receiver, room } = await friends();
const plain = await friends();

/** As a chat sends it, until it is in the history of the other one. */
async function throughRooms(): Promise<void> {
  const id = randomHex(32);
  const checkpoint = await sender.coordinator.prepareMedia(room);
  await sender.coordinator.sendPinnedMedia(checkpoint, id, { text: TEXT });
  await receiver.coordinator.synchronize();
  if (receiver.history.at(-1)?.id !== id) throw new Error('The text got lost');
}

/** What one text takes of the disk and the server, and who does it. */
const writes: { by: 'sender' | 'receiver'; sizes: (number | null)[] }[] = [];
const requests: { by: 'sender' | 'receiver'; path: string }[] = [];
// One text passes before the recording starts, so costs that only a first text has stay out of the
// lists.
await throughRooms();
for (const [by, client] of [
  ['sender', sender],
  ['receiver', receiver],
] as const) {
  const { write } = client.disk;
  client.disk.write = (namespace, changes, known) => {
    // The stored text has two characters for a byte: 480 characters are 240 bytes, less 40 for the
    // seal leaves a record of 200. A null stays null.
    writes.push({ by, sizes: changes.map(([, text]) => (text === null ? null : text.length / 2 - SEAL_BYTES)) });
    return write(namespace, changes, known);
  };
  client.network = (send, path) => {
    // Cuts the path down to what follows `/v3/`, without the query: `/v3/stream?after=5` would
    // become `stream`. `request` below chooses by these names.
    requests.push({ by, path: path.replace(/.*\/v3\//, '').replace(/\?.*/, '') });
    return send();
  };
}
await throughRooms();
/**
 * Copies, because the disks keep their recorders and `writes` goes on growing with every later
 * text.
 */
const [sameWrites, sameRequests] = [[...writes], [...requests]];
for (const client of [sender, receiver]) client.network = send => send();
console.log(`\nOne text: ${sameWrites.length} writes, ${sameRequests.map(({ path }) => path).join(', ')}`);

const recordsOf = ({ disk, secrets }: SecureClient) => createSealedRecords(disk, secrets);
const records = { sender: recordsOf(plain.sender), receiver: recordsOf(plain.receiver) };
// Gives each disk a record called `bare`, which the first `swap` of the baseline needs to have
// something to replace.
for (const own of Object.values(records)) await own.write('bare', new Uint8Array(8));
const tools = { suite: cipherSuite, sha512, now: Date.now, records: records.sender };
const bare = await bareMls(tools, new TextEncoder().encode(TEXT));
const devices = { sender: (await plain.sender.member()).device, receiver: (await plain.receiver.member()).device };
const { rooms } = (await plain.sender.relay.rooms(devices.sender)) as { rooms: { lastSeq: number }[] };
/**
 * The position of the last entry in the plain pair's room. `request` counts on from here, so
 * nothing else may append to that room during the comparison.
 */
let seq = rooms[0]!.lastSeq;
const payload = Buffer.alloc(400).toString('base64');

async function request(by: 'sender' | 'receiver', path: string): Promise<void> {
  const { relay } = plain[by];
  const device = devices[by];
  if (path === 'rooms') await relay.rooms(device);
  else if (path === 'stream') await relay.stream(plain.room, device, seq - 1);
  else if (path === 'ack') await relay.acknowledge(plain.room, device, seq);
  else {
    const body = { room: plain.room, device, id: randomHex(32), kind: 'application', epoch: 1, after: seq } as const;
    await relay.append({ ...body, payload, metadata: null, recipients: [], nextPolicy: null });
    seq++;
  }
}

async function bareCalls(): Promise<void> {
  await bare();
  for (const { by, path } of sameRequests) await request(by, path);
  for (const { by, sizes } of sameWrites) {
    const own = records[by];
    // Only the sizes are repeated, with zeros as content. The names are the places in the list,
    // `bare/0`, `bare/1` and so on, so each run overwrites the last instead of filling the disk.
    const entries = new Map(sizes.map((size, place) => [`bare/${place}`, size === null ? null : new Uint8Array(size)]));
    await own.swap('bare', (await own.sealed('bare'))!, entries);
  }
}

await compare('a text until the other one has it, against the bare library with the same writes and requests', {
  wanted: 1 / 1.5,
  baseline: bareCalls,
  candidate: throughRooms,
});

// Rooms in which nothing happens cost one request, however many there are.
for (let count = 1; count < MOST_ROOMS; count++) {
  // Nobody makes so many groups in one day.
  days = Math.floor(count / 45);
  // The count starts at 1 because the room with the receiver is the first of the 64. Groups 45 to
  // 63 are made a day later by the server's clock.
  await sender.create({ kind: 'group', groupId: await newGroup(sender.person, []) }, []);
}
const own = (await sender.member()).device;
// Takes in the new rooms before measuring, so that afterwards nothing is left to do in them.
await sender.coordinator.synchronize();
await compare(`${MOST_ROOMS} quiet rooms looked at again, against asking for each`, {
  wanted: 1,
  async baseline() {
    // The same room is asked for 64 times: what counts is the number of requests.
    for (let count = 0; count < MOST_ROOMS; count++) await sender.relay.roomHead!(own, room);
  },
  async candidate() {
    sender.requests.length = 0;
    await sender.coordinator.synchronize();
    if (sender.requests.join() !== 'rooms') throw new Error(`Asked for ${sender.requests}`);
  },
});
await server.close();
