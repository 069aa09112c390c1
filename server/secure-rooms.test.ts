/*
 * Plays chats among several secure clients against a real server and compares what each of them
 * ends up with. A test founds a room through one client, lets the others join, and then disturbs
 * the course: through the network of a client, its death at a write, or packets posted by hand.
 * Clients learn of each other's changes when they synchronize, so agreement is checked only after
 * settling. The tests share one server, which may be replaced on the way by another on the same
 * port and folder.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { SecureChatContext } from '@/native/secure-engine/records';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { shareCoordinator } from '@/secure/lifecycle/share/host';
import { createShareHost } from '@/secure/lifecycle/share/host.fixture';
import { approveSecureSendRecovery } from '@/secure/protocol/coordinator/send-approval';
import { recoverySource } from '@/secure/protocol/coordinator/send-recovery';
import { approveDevices } from '@/secure/protocol/room-steps.fixture';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { approveSecureGenesis } from '@/secure/protocol/trust/genesis-approval';
import { type RunningServer, startServer } from './start';
import { SecureClient } from './testing/secure-client';
import { changeGroup, groupOf, join as joinGroup, newGroup } from './testing/test-group';
import { connect, randomHex, registeredPerson } from './testing/test-person';

const folder = mkdtempSync(join(tmpdir(), 'rivu-'));
let server: RunningServer;
/**
 * A restart hands in the port that was in use, so the addresses that people already hold stay
 * good.
 */
const start = async (port = 0) => {
  server = await startServer({ folder, port, development: true, hasSecureRelay: true, log: () => {} });
};
beforeAll(() => start());
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

/** Anna with two friends, each with a secure device. */
async function friends() {
  const names = ['anna', 'boris', 'clara'];
  const clients = await Promise.all(names.map(async name => new SecureClient(await registeredPerson(name, server))));
  const [anna, boris, clara] = clients as [SecureClient, SecureClient, SecureClient];
  const pairEpoch = await connect(anna.person, boris.person);
  await connect(anna.person, clara.person);
  // Put in order, so the pair is described alike whichever side does it.
  const accounts = [anna.account, boris.account].sort() as [string, string];
  const pair: SecureChatContext = { kind: 'peer', accounts, pairEpoch };
  const groupId = await newGroup(anna.person, [boris.person, clara.person]);
  const group: SecureChatContext = { kind: 'group', groupId };
  for (const client of clients) await client.begin();
  return { anna, boris, clara, all: [anna, boris, clara], pair, group, groupId };
}

/** Exchanges until nobody has anything new. */
async function settle(clients: readonly SecureClient[]): Promise<void> {
  // What the last client sends in one round reaches the first in the next. Four rounds are a bound
  // and not a proof: whoever calls this checks the result afterwards.
  for (let round = 0; round < 4; round++) for (const client of clients) await client.synchronize();
}

/** Everybody has the same members at the same epoch, and the same messages. */
async function expectAgreement(room: string, clients: readonly SecureClient[], texts: readonly string[]) {
  const states = await Promise.all(clients.map(client => client.coordinator.localCheckpoint(room)));
  for (const state of states) expect(state).toEqual(states[0]);
  // The name is compared along with the texts so that a failure tells whose they are. Sorting
  // leaves the order out of it, but a text that came twice still fails.
  for (const client of clients)
    expect([client.person.name, client.textsIn(room).sort()]).toEqual([client.person.name, [...texts].sort()]);
  return states[0]!.policy;
}

/** Into the group, and not yet into its room. */
async function comeBack(inviter: SecureClient, { person }: SecureClient, groupId: string): Promise<void> {
  // The group on the server and the encrypted room are changed apart. The caller still has to add
  // the device to the room.
  await changeGroup(inviter.person, groupId, 'members/add', { members: [person.key] });
  await joinGroup(person, groupId);
}

it('members come and go, roles change, one leaves and one closes', async () => {
  const { anna, boris, clara, all, group, groupId } = await friends();
  const room = await anna.create(group, [boris, clara]);
  for (const other of [boris, clara]) await other.join(group);
  for (const client of all) await client.say(room, client.person.name);
  await settle(all);
  await expectAgreement(room, all, ['anna', 'boris', 'clara']);

  // Emptied first, so that the next check sees a single round with no news: it must cost one
  // request and no more.
  anna.requests.length = 0;
  await anna.synchronize();
  expect(anna.requests).toEqual(['rooms']);

  await anna.changeGroup(room, groupId, { action: 'role', target: boris.account, role: 'admin' });
  await settle(all);
  // Two administrators at the same time: one of them comes first, and the other after that.
  const isClara = ({ account }: { account: string }) => account === clara.account;
  await Promise.all([
    anna.changeMembers(room, ({ members }) => members.filter(member => !isClara(member))),
    boris.say(room, 'meanwhile'),
  ]);
  await settle(all);
  // Whichever of the two changes came first, Clara is out and the text sent meanwhile has arrived.
  expect((await expectAgreement(room, [anna, boris], ['anna', 'boris', 'clara', 'meanwhile'])).members).toHaveLength(2);
  await anna.say(room, 'without Clara');
  await settle(all);
  expect(clara.textsIn(room)).not.toContain('without Clara');
  await expect(clara.say(room, 'too late')).rejects.toThrow();
  const roles = async () =>
    (await groupOf(anna.person, groupId)).members.map(({ publicKey, role }) => [publicKey, role]);
  expect(await roles()).toEqual([anna, boris].map(({ account }) => [account, 'admin']));
  expect(await groupOf(clara.person, groupId)).toMatchObject({ state: 'removed' });

  // Taken from Clara herself and handed to Boris, who can add her because he was made an
  // administrator above.
  const member = await clara.member();
  await comeBack(anna, clara, groupId);
  await boris.changeMembers(room, ({ members }) => [...members, member]);
  await clara.join(group);
  await clara.say(room, 'back');
  await settle(all);
  // Clara isn't compared: she never got what was said while she was out.
  await expectAgreement(room, [anna, boris], ['anna', 'boris', 'clara', 'meanwhile', 'without Clara', 'back']);

  await boris.changeGroup(room, groupId, { action: 'leave' });
  await settle(all);
  expect((await boris.coordinator.groupLifecycleStatus(room))?.state).toBe('left');
  expect(await groupOf(boris.person, groupId)).toMatchObject({ state: 'left' });
  expect(await roles()).toEqual([
    [anna.account, 'admin'],
    [clara.account, 'member'],
  ]);
  await anna.changeGroup(room, groupId, { action: 'close' });
  await settle(all);
  for (const client of [anna, clara]) {
    expect((await client.coordinator.groupLifecycleStatus(room))?.state).toBe('closed');
  }
  // Boris is asked too: having left, he must not keep anything that waits to be sent.
  for (const client of all) expect(await client.waiting()).toEqual([]);
});

/** Kills the app at each write of the work in turn, before it and after it, until it gets through. */
async function dying(client: SecureClient, work: () => Promise<unknown>): Promise<void> {
  // Each write is tried twice: 1 dies before the first write, 2 after it, 3 before the second, 4
  // after it. They are counted from where the client stands now. The loop ends once the work needs
  // fewer writes than the one chosen.
  for (let write = 1; ; write++) {
    client.dies = { at: client.writes + Math.ceil(write / 2), isWritten: write % 2 === 0 };
    try {
      await work();
      client.dies = undefined;
      return;
    } catch (error) {
      // An error of a client that still lives is a real failure. After a death the whole work is
      // run again, so it must bear repeating.
      if (!client.isDead) throw error;
      client.restart();
    }
  }
}

it('an app that dies at any write goes on from there, and nothing goes twice', async () => {
  const { anna, boris, clara, all, group, groupId } = await friends();
  let room = '';
  await dying(anna, async () => {
    room = await anna.create(group, [boris, clara]);
  });
  for (const other of [boris, clara]) await dying(other, () => other.join(group));
  for (const client of all) {
    // Chosen outside the repeated work, so each new attempt sends the same message. With a new id
    // each time, the text could appear twice.
    const id = randomHex(32);
    await dying(client, () => client.say(room, client.person.name, id));
    await dying(client, () => client.synchronize());
  }
  await dying(anna, async () => {
    // The role may have been given just before the death. Anna is the only administrator at first,
    // so a second one means that it's done.
    const { policy } = await anna.coordinator.checkpoint(room);
    if (policy.administrators.length > 1) return;
    await anna.changeGroup(room, groupId, { action: 'role', target: boris.account, role: 'admin' });
  });
  for (const client of all) await dying(client, () => client.synchronize());
  await settle(all);
  await expectAgreement(room, all, ['anna', 'boris', 'clara']);

  await dying(clara, async () => {
    const status = await clara.coordinator.groupLifecycleStatus(room);
    // As above: if she has already left, there is nothing to repeat.
    if (status?.state === 'active') await clara.changeGroup(room, groupId, { action: 'leave' });
  });
  for (const client of all) await dying(client, () => client.synchronize());
  await settle(all);
  expect((await clara.coordinator.groupLifecycleStatus(room))?.state).toBe('left');
  expect((await expectAgreement(room, [anna, boris], ['anna', 'boris', 'clara'])).members).toHaveLength(2);
});

let restarting: Promise<void> | undefined;

/** Whoever needs it at the same time shares one. */
function restart(): Promise<void> {
  // Several clients may ask while one restart is under way, and all of them wait for the same
  // promise. It is cleared at the end even if the start fails, so the next call begins anew.
  restarting ??= server
    .close()
    .then(() => start(server.port))
    .finally(() => {
      restarting = undefined;
    });
  return restarting;
}

/** A network that takes each request another way: some get lost, some answers do, some arrive twice, and the server dies. */
function badNetwork(seed: number): SecureClient['network'] {
  let state = seed;
  return async send => {
    // The same seed gives the same row of numbers, so a failure can be repeated. The product stays
    // far below 2 ** 53 and is therefore exact. Seed 103 gives 4,971,913, which leaves 3 when
    // divided by 23: that first request is carried out and its answer lost.
    state = (state * 48_271) % 2_147_483_647;
    const fate = state % 23;
    if (fate === 0) throw new TypeError('The connection broke off');
    if (fate === 1) await restart();
    const answer = await send();
    // The server gets the same request again, and the client sees only the second answer.
    if (fate === 2) return send();
    // Reached with 1, 3 and 4, so the answer after a restart is lost as well. The server has done
    // the work, and the client can't know it.
    if (fate < 5) throw new TypeError('The connection broke off');
    return answer;
  };
}

/** As people do, and the app for them. */
async function insisting(work: () => Promise<unknown>): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      await work();
      return;
    } catch (error) {
      // The fortieth failure is passed on, so a real error ends the test instead of hiding in the
      // loop.
      if (tries === 40) throw error;
    }
  }
}

it.each([1, 2, 3])('whatever gets lost on the way, all come to the same messages and members (%i)', async seed => {
  const { anna, boris, clara, all, group, groupId } = await friends();
  // Only now, so that the friends are made over a good network. Each client gets its own row: seed
  // 2 gives them 201, 202 and 203.
  all.forEach((client, place) => {
    client.network = badNetwork(100 * seed + place + 1);
  });
  let room = '';
  await insisting(async () => {
    room = await anna.create(group, [boris, clara]);
  });
  for (const other of [boris, clara]) await insisting(() => other.join(group));
  const isAdministrator = async (client: SecureClient) => {
    const { policy } = await anna.coordinator.checkpoint(room);
    return policy.administrators.includes((await client.member()).device);
  };
  const appoint = async (other: SecureClient) => {
    // An earlier try may have succeeded with its answer lost, and then there is nothing more to
    // do.
    if (await isAdministrator(other)) return;
    await anna.changeGroup(room, groupId, { action: 'role', target: other.account, role: 'admin' });
  };
  await insisting(() => appoint(boris));
  const texts: string[] = [];
  for (let round = 0; round < 3; round++) {
    const said = all.map(client => {
      const text = `${client.person.name} ${round}`;
      // Text and id are made once for all tries, so a message that had to be sent ten times is
      // still expected exactly once.
      texts.push(text);
      const id = randomHex(32);
      return insisting(() => client.say(room, text, id));
    });
    // In the middle round, Anna's change of a role and Boris's renewal compete with three messages
    // for the same place in the room.
    const changes =
      round === 1 ? [insisting(() => appoint(clara)), insisting(() => boris.coordinator.update(room))] : [];
    await Promise.all([...said, ...changes]);
  }
  // Settling doesn't try again, so a single lost request would now fail the test.
  for (const client of all) client.network = send => send();
  await settle(all);
  const { administrators } = await expectAgreement(room, all, texts);
  expect(administrators).toHaveLength(3);
  for (const client of all) expect(await client.waiting()).toEqual([]);
});

it('a message that missed its chance goes to those for whom it was written, or is taken back', async () => {
  const { anna, boris, clara, all, group, groupId } = await friends();
  const room = await anna.create(group, [boris, clara]);
  for (const other of [boris, clara]) await other.join(group);
  await settle(all);
  const member = await clara.member();
  // Only sending fails. Whatever comes in still does.
  const offline: SecureClient['network'] = async (send, path) => {
    if (path.endsWith('/append')) throw new TypeError('No connection');
    return send();
  };
  const isClara = ({ account }: { account: string }) => account === clara.account;

  boris.network = offline;
  await expect(boris.say(room, 'for both')).rejects.toThrow('No connection');
  // What can't leave keeps nothing from coming in.
  await anna.say(room, 'hello');
  // It fails because his own text still can't leave, yet Anna's has been taken in by then.
  await expect(boris.synchronize()).rejects.toThrow('No connection');
  expect(boris.textsIn(room)).toContain('hello');
  await anna.changeMembers(room, ({ members }) => members.filter(one => !isClara(one)));
  boris.network = send => send();
  await settle(all);
  // Written for Anna and Clara, it may go to Anna alone without asking anybody, as she was among
  // those meant. It comes after the greeting because it left later.
  expect(anna.textsIn(room)).toEqual(['hello', 'for both']);
  expect(clara.textsIn(room)).toEqual(['hello']);
  expect(boris.recoveries).toEqual(['superseded']);

  // Somebody is there now who wasn't meant.
  await comeBack(anna, clara, groupId);
  boris.network = offline;
  const id = randomHex(32);
  await expect(boris.say(room, 'for Anna alone', id)).rejects.toThrow('No connection');
  // The text was written when Anna was the only other member. Sending it now would show it to
  // Clara as well.
  await anna.changeMembers(room, ({ members }) => [...members, member]);
  boris.network = send => send();
  // The older text stands in the way until Boris decides about it, so this one doesn't leave
  // either.
  await expect(boris.say(room, 'next')).rejects.toThrow('Доставка не подтверждена.');
  expect(boris.coordinator.isRefused(room)).toBe(false);
  const [waiting] = await boris.coordinator.recoveryItems();
  const { source, checkpoint, device, reason } = await boris.coordinator.reviewRecovery(waiting!.source);
  expect(reason).toBe('SECURE_DELIVERY_NOT_CONFIRMED');
  const { instance } = (await boris.status())!;
  const own = await boris.member();
  // The decision is tied to what was reviewed: this message, this state of the room, his own
  // device and the act of cancelling.
  const approval = approveSecureSendRecovery(recoverySource(source, device), checkpoint, own, instance, 'cancel');
  // A copy with the same content isn't accepted: the approval object itself counts.
  await expect(boris.coordinator.cancelRecovery(source, { ...approval })).rejects.toThrow(
    'Решение об отправке устарело.',
  );
  // An approval to cancel doesn't serve for sending. The refused attempts haven't used it up, as
  // the next step shows.
  await expect(boris.coordinator.recoverSend(source, approval)).rejects.toThrow('Решение об отправке устарело.');
  await boris.coordinator.cancelRecovery(source, approval);
  expect(boris.recoveries).toEqual(['superseded', 'retired']);
  await clara.join(group);
  await boris.say(room, 'for all');
  await settle(all);
  // Neither the text that was taken back nor the one held up behind it has reached anyone.
  expect(anna.textsIn(room)).toEqual(['hello', 'for both', 'for all']);
  expect(clara.textsIn(room)).toEqual(['hello', 'for all']);
});

it('what is shared from another app gets through beside the app itself, whatever that has to write anew', async () => {
  const { anna, boris, pair } = await friends();
  const room = await anna.create(pair, [boris]);
  await boris.join(pair);
  const epoch = (pair as { pairEpoch: string }).pairEpoch;
  const host = createShareHost(anna.account, anna.bridge, anna.client, new Uint8Array());
  const { instance } = (await anna.status())!;
  const place = { owner: anna.account, instance, room, target: { kind: 'peer', id: boris.account, epoch } } as const;
  // Each call makes a coordinator of its own, as a share does that knows nothing of what the
  // running app has in memory.
  const share = (text: string) => shareCoordinator(host, place).send(room, randomHex(32), { text });

  anna.network = async (send, path) => {
    if (path.endsWith('/append')) throw new TypeError('No connection');
    return send();
  };
  await expect(anna.say(room, 'from the app')).rejects.toThrow('No connection');
  // The room moves on while Anna's text waits, so that text can't go out as it was first written.
  await boris.coordinator.update(room);
  anna.network = send => send();
  // The app hasn't synchronized since, so the share meets both the waiting text and the change by
  // Boris.
  await share('shared');

  // The app takes in what the share is about to ask for, and the server forgets it.
  await boris.say(room, 'answer');
  anna.network = async (send, path) => {
    if (path.includes('/stream')) {
      // Put back first: settling asks for the stream too and would otherwise end up here again and
      // again.
      anna.network = resend => resend();
      await settle([anna, boris]);
    }
    return send();
  };
  await share('once more');
  await settle([anna, boris]);
  await expectAgreement(room, [anna, boris], ['from the app', 'shared', 'answer', 'once more']);
});

it('what a member puts among the messages of others changes nothing', async () => {
  const { anna, boris, clara, all, group } = await friends();
  // Whoever founds a room leads it, and could close the group for everybody.
  await expect(clara.create(group, [boris])).rejects.toMatchObject({ status: 403 });
  const small = { kind: 'group', groupId: await newGroup(anna.person, [clara.person]) } as const;
  await expect(clara.create(small, [])).rejects.toMatchObject({ code: 'SECURE_GENESIS_REVIEW_REQUIRED' });
  const room = await anna.create(group, [boris, clara]);
  for (const other of [boris, clara]) await other.join(group);
  for (const text of ['one', 'two']) await anna.say(room, text);
  const { device } = await clara.member();
  const post = (path: string, body: object) => clara.person.post(`/api/secure-messaging/v3/${path}`, body);
  // Reading from her own cursor gives what was sent since she joined, and leaves that cursor where
  // it is for her app.
  const { seq } = (await clara.status())!.cursors![0]!;
  const { items } = (await clara.relay.stream(room, device, seq)) as { items: { payload: string; kind: string }[] };
  const said = items.filter(({ kind }) => kind === 'application').map(({ payload }) => payload);
  // The first 60 bytes stay as they were, so it still begins like a real message and fails only
  // further in.
  const damaged = Buffer.from(said[0]!, 'base64').fill(7, 60).toString('base64');
  // Asked anew for each packet, since every one that is accepted moves the end of the room.
  const head = async () => {
    const { rooms } = (await clara.relay.rooms(device)) as { rooms: { epoch: number; lastSeq: number }[] };
    return { epoch: rooms[0]!.epoch, after: rooms[0]!.lastSeq };
  };
  const rest = { room, device, metadata: null, recipients: [], nextPolicy: null };
  // Old messages in the wrong order and under new ids, one spoiled and one of three zero bytes.
  // The server takes them all, as it can't look inside, so it is for the clients to pass over
  // them.
  for (const payload of [...said.toReversed(), damaged, 'AAAA']) {
    const body = { ...rest, ...(await head()), id: randomHex(32), kind: 'application', payload };
    expect((await post('append', body)).status).toBe(200);
  }
  const invitation = { ...rest, ...(await head()), id: randomHex(32), kind: 'welcome', payload: 'AAAA' };
  expect((await post('append', { ...invitation, recipients: [await boris.member()] })).status).toBe(403);
  await anna.say(room, 'three');
  await settle(all);
  await expectAgreement(room, all, ['one', 'two', 'three']);

  // The server keeps out what only some may do.
  const { policy } = await anna.coordinator.localCheckpoint(room);
  // With this policy Clara would be the only administrator. The revision is the next in turn, so
  // it can't be the reason for the refusal.
  const taken = { ...policy, administrators: [device], revision: policy.revision + 1 };
  const close = Buffer.from(JSON.stringify({ lifecycle: { action: 'close' } })).toString('base64');
  const outsider = new SecureClient(await registeredPerson('zoya', server));
  await outsider.begin();
  const { device: foreign } = await outsider.member();
  // It names Clara's device. The outsider sends it once with a device of its own and once
  // unchanged, which would be speaking in her name. One look at the end of the room is enough, as
  // nothing here is accepted.
  const packet = { ...rest, ...(await head()), id: randomHex(32), payload: 'AAAA' };
  const members = [...policy.members, await outsider.member()];
  const refused: [SecureClient, string, object][] = [
    [
      outsider,
      'key-packages/claim',
      {
        device: foreign,
        request: randomHex(32),
        context: group,
        policy: { ...policy, members, administrators: [foreign] },
        kind: 'create',
        targets: [await boris.member()],
      },
    ],
    [clara, 'append', { ...packet, kind: 'commit', nextPolicy: taken }],
    [clara, 'append', { ...packet, kind: 'application', metadata: close }],
    [outsider, 'append', { ...packet, kind: 'application', device: foreign }],
    [outsider, 'append', { ...packet, kind: 'application' }],
    [outsider, 'ack', { room, device: foreign, seq: 1 }],
    [
      outsider,
      'files/start',
      { room, device: foreign, id: packet.id, epoch: 1, policyDigest: room, bytes: 1, parts: 1 },
    ],
  ];
  for (const [client, path, body] of refused) {
    // The path is compared along with the status, so a failure tells which request got through.
    expect([path, (await client.person.post(`/api/secure-messaging/v3/${path}`, body)).status]).toEqual([path, 403]);
  }
  await expect(outsider.relay.stream(room, foreign, 0)).rejects.toMatchObject({ status: 403 });
  await expect(outsider.relay.devices(anna.account)).rejects.toMatchObject({ status: 403 });
});

it('a room goes on after a member has changed its keys to something that nobody can open', async () => {
  const { anna, boris, clara, all, group } = await friends();
  const room = await anna.create(group, [boris, clara]);
  for (const other of [boris, clara]) await other.join(group);
  const texts = ['one', 'two'];
  await anna.coordinator.update(room);
  await anna.say(room, 'one');
  await boris.say(room, 'two');
  const { device } = await clara.member();
  const { items } = (await clara.relay.stream(room, device, 1)) as { items: { payload: string; kind: string }[] };
  // Real contents that the room has already seen, now sent as if they were a new change of keys.
  const wires = ['application', 'commit'].map(kind => items.findLast(item => item.kind === kind)!.payload);
  await settle(all);

  const { policy: nextPolicy } = await clara.coordinator.localCheckpoint(room);
  /** As `clara` would if her app were another one. */
  const renew = async (payload: string, instead?: number) => {
    const [head] = ((await clara.relay.rooms(device)) as { rooms: { epoch: number; lastSeq: number }[] }).rooms;
    const { epoch, lastSeq: after } = head!;
    // Says which earlier change, by its number in the room, this one is to replace.
    const metadata = instead === undefined ? null : Buffer.from(JSON.stringify({ instead })).toString('base64');
    const rest = { room, device, id: randomHex(32), kind: 'commit', recipients: [], nextPolicy };
    // A replacement starts from the epoch before the current one: with the room at 5 it states 4.
    const body = { ...rest, epoch: instead === undefined ? epoch : epoch - 1, after, payload, metadata };
    const answer = await clara.person.post('/api/secure-messaging/v3/append', body);
    return { status: answer.status, seq: answer.body.seq };
  };
  for (const payload of ['AAAA', ...wires]) {
    const { seq } = await renew(payload);
    expect((await renew(payload, seq)).status).toBe(409);
    // One more comes while Anna's text is on its way.
    anna.network = async (send, path) => {
      // Anna's text has been prepared when Clara's change gets in before it, so Anna must notice
      // this and write the text anew. The usual network is back by then, for that second attempt.
      if (path.endsWith('/append')) {
        anna.network = resend => resend();
        await renew(payload);
      }
      return send();
    };
    // The length of the payload keeps the texts of the rounds apart.
    const said = [`Anna ${payload.length}`, `Boris ${payload.length}`];
    await anna.say(room, said[0]!);
    await boris.synchronize();
    await boris.say(room, said[1]!);
    texts.push(...said);
    await settle(all);
    await expectAgreement(room, all, texts);
  }

  // Twelve in a row, with nobody repairing anything between them.
  for (let count = 0; count < 12; count++) await renew('AAAA');
  await settle(all);
  await expectAgreement(room, all, texts);

  // What can be opened stays, whatever somebody says about it.
  await anna.coordinator.update(room);
  await boris.synchronize();
  // Boris has opened Anna's change by now, so this is the state that must survive.
  const before = await boris.coordinator.localCheckpoint(room);
  const { lastSeq } = ((await clara.relay.rooms(device)) as { rooms: { lastSeq: number }[] }).rooms[0]!;
  // The server can't tell whether the claim is true and lets it in. A second claim, against the
  // first one, is refused.
  expect((await renew('AAAA', lastSeq)).status).toBe(200);
  expect((await renew('AAAA', lastSeq + 1)).status).toBe(409);
  await settle(all);
  // Anna's state after the claim equals that of Boris before it, so the clients weren't moved by
  // it.
  expect(await anna.coordinator.localCheckpoint(room)).toEqual(before);
  await clara.say(room, 'three');
  await settle(all);
  await expectAgreement(room, all, [...texts, 'three']);
  for (const client of all) expect(await client.waiting()).toEqual([]);
});

it('a room that was never published waits for another look, and holds up no other', async () => {
  const { anna, boris, pair, group, all } = await friends();
  const common = await anna.create(group, all.slice(1));
  // Answered without sending, so the server never hears of this room.
  anna.network = async (send, path) => {
    if (path.endsWith('/create')) return new Response('{"error":"Too late"}', { status: 410 });
    return send();
  };
  await expect(anna.create(pair, [boris])).rejects.toThrow('Срок неотправленного приглашения истёк.');
  expect(anna.failures).toMatchObject([{ reason: 'unpublished-expired' }]);
  // The failed room mustn't keep texts of the common one from leaving.
  await anna.say(common, 'Hello');

  // The same room is founded anew, with the leave of the server.
  const room = secureConversationId(pair);
  const [first, second] = [
    await anna.coordinator.prepareInvitationRecovery(room),
    await anna.coordinator.prepareInvitationRecovery(room),
  ];
  // Asking twice gives the same attempt, so looking again doesn't spoil a decision that is being
  // made.
  expect(second).toEqual(first);
  anna.network = send => send();
  const { cards, approvals } = await approveDevices(anna, [boris.account]);
  const { policy } = await anna.coordinator.prepareGroupLifecycle(room);
  const own = await anna.member();
  const { instance } = (await anna.status())!;
  const approve = (attempt?: object) =>
    approveSecureGenesis(pair, policy, own.device, approvals, own, instance, attempt);
  // An approval without the attempt doesn't say which failure was looked at, and so isn't
  // accepted.
  await expect(anna.coordinator.replaceInvitation(approve(), cards, Date.now())).rejects.toThrow('REVIEW_CHANGED');
  await anna.coordinator.replaceInvitation(approve(first!.attempt), cards, Date.now());
  expect(anna.recoveries).toEqual(['superseded']);
  expect(await anna.waiting()).toEqual([]);

  // Nor does one whose keys were renewed too often.
  const { append } = anna.relay;
  // Only the common room is turned away. Its change has to wait, while the text in the other room
  // goes out.
  anna.relay.append = async request => {
    if (request.room === common) throw new ServerRequestError('Too many', 429);
    return append(request);
  };
  await anna.coordinator.update(common);
  await anna.say(room, 'Hello');
  expect(await anna.waiting()).toHaveLength(1);
  anna.relay.append = append;
  // The waiting change leaves on the next synchronization, without anyone asking for it again.
  await anna.synchronize();
  expect(await anna.waiting()).toEqual([]);
});

it('what can’t leave now isn’t what nobody will ever take', async () => {
  const { anna, boris, pair } = await friends();
  const room = await anna.create(pair, [boris]);
  await boris.join(pair);
  const block = (blocked: boolean) => boris.person.post('/api/blocks', { peer: anna.account, blocked });
  await block(true);
  await anna.say(room, 'Hello');
  const { append } = anna.relay;
  const meanwhile: boolean[] = [];
  // Notes what the app says of the room while it is trying again: the refusal must stay in view
  // until a try succeeds, and not vanish for a moment.
  anna.relay.append = request => {
    meanwhile.push(anna.coordinator.isRefused(room));
    return append(request);
  };
  await anna.synchronize();
  expect([meanwhile[0], anna.coordinator.isRefused(room)]).toEqual([true, true]);

  await block(false);
  anna.relay.append = async () => {
    throw new ServerRequestError('Too many', 429);
  };
  await anna.synchronize();
  // Too many requests is a matter of time, so the room no longer counts as refused, and the text
  // is kept.
  expect([anna.coordinator.isRefused(room), (await anna.waiting()).length]).toEqual([false, 1]);
  anna.relay.append = append;
  await settle([anna, boris]);
  expect(boris.textsIn(room)).toEqual(['Hello']);

  // Whoever signs out never opens anything of the room again.
  await boris.person.post('/api/secure-messaging/v3/revoke', { device: (await boris.member()).device });
  await anna.say(room, 'Where are you?');
  // With the only device of Boris gone, nobody is left to take the text. It isn't thrown away, but
  // the room counts as refused.
  expect([anna.coordinator.isRefused(room), (await anna.waiting()).length]).toEqual([true, 1]);
});
