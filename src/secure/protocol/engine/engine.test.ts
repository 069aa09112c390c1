/*
 * Lets several phones talk through a relay in memory and checks that they come to the same room
 * state after lost answers, sudden deaths, forged items and simultaneous changes. `begin` replaces
 * the shared `relay`, `phones` and `members`, so a test calls it before anything else; one index
 * means the same phone in both lists. A test then acts on single phones, has `settle` carry the
 * results around, and in most cases ends with `expectSound`. That check relies on `keys`, which a
 * spy on the cipher suite fills from the moment the module is loaded.
 */
import { sha512 } from '@noble/hashes/sha2.js';
import { createCommit } from 'ts-mls/createCommit.js';
import type { LeafNode } from 'ts-mls/leafNode.js';
import { encodeMlsMessage } from 'ts-mls/message.js';
import type { Proposal } from 'ts-mls/proposal.js';
import { expect, test, vi } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { decodeBase64, encodeMediaBase64, hex, unhex } from '@/core/crypto/codecs';
import { cipherSuite } from '@/native/secure-engine/cipher-suite';
import { changeGroup, groupOf, memberAt, readWire, sealMessage } from '@/native/secure-engine/groups';
import type {
  QueuedOutboxJob,
  SecureGenesis,
  SecureMember,
  SecureRecoverableSend,
} from '@/native/secure-engine/records';
import { createSealedRecords } from '@/native/secure-engine/sealed-records';
import { createStates } from '@/native/secure-engine/state';
import { parseSecureRecoveryArchiveRecord } from '../records/recovery-records';
import { secureWireDigest } from '../records/wire';
import { MemoryRelay, type RelayItem, readMetadata } from '../relay.fixture';
import { guardOf, SecurePhone, trustIn } from '../secure-phone.fixture';
import { parseSecurePolicy } from '../trust/policy';

const group = { kind: 'group', groupId: '3'.repeat(32) } as const;

let relay: MemoryRelay;
let phones: SecurePhone[];
let members: SecureMember[];
/** The key that each ciphertext was sealed with. */
const keys = new Map<string, string>();

/**
 * Kept before the spy takes its place, which would otherwise call itself.
 */
const seal = cipherSuite.hpke.encryptAead;
vi.spyOn(cipherSuite.hpke, 'encryptAead').mockImplementation(async (key, ...text) => {
  const sealed = await seal(key, ...text);
  // Stored by ciphertext, because a wire shows later only that and not its key. Entries of earlier
  // tests stay, but lookups go by the ciphertexts of the present relay.
  keys.set(hex(sealed), hex(key));
  return sealed;
});

async function begin(count: number): Promise<void> {
  relay = new MemoryRelay();
  // The first account is '1' repeated 64 times, the second '2', and so on. That works for up to
  // nine phones: a tenth would repeat '10' and get 128 characters.
  phones = Array.from({ length: count }, (_, index) => new SecurePhone(relay, String(index + 1).repeat(64)));
  members = await Promise.all(phones.map(phone => phone.begin()));
}

async function settle(): Promise<void> {
  // One round isn't enough: what the last phone sends reaches the first one only in the next
  // round, and the answer to it reaches the others after that.
  for (let round = 0; round < 3; round++) for (const phone of phones) await phone.synchronize();
}

/** All members are in one state, have got all that was sent since they came, once, and no key has sealed two messages. */
async function expectSound(room: string): Promise<void> {
  const { policy, epoch } = relay.rooms.get(room)!;
  // Phones that have left or were never let in don't count, since they needn't know the latest
  // epoch.
  const inside = phones.filter(phone => policy.members.some(member => member.account === phone.account));
  const states = await Promise.all(inside.map(phone => phone.room(room)));
  // The first phone's state is the measure for the others, but epoch and policy come from the
  // relay. Phones that agree with each other and lag behind it fail too.
  expect(states).toEqual(states.map(() => ({ ...states[0], epoch, policy })));
  for (const phone of inside) {
    const got = phone.chats.get(room)?.map(message => message.id) ?? [];
    // The set drops repetitions: 1, 2, 2 would be compared with 1, 2 and fail.
    expect(got).toEqual([...new Set(got)]);
    const { items } = relay.stream(room, (await phone.member()).device, 0);
    // The chat may hold more than the relay lists for the device, and the order isn't looked at
    // here. Items without a message add nothing.
    expect(got).toEqual(expect.arrayContaining(items.flatMap(({ message }) => message ?? [])));
  }
  // Only private messages are looked up. A ciphertext that the spy hasn't seen gives undefined,
  // and two of those fail like a repeated key.
  const used = [...relay.wires].flatMap(wire => {
    const { message } = readWire(decodeBase64(wire));
    return message?.wireformat === 'mls_private_message' ? [keys.get(hex(message.privateMessage.ciphertext))] : [];
  });
  expect(used).toEqual([...new Set(used)]);
}

test('a group from its beginning to its end', async () => {
  await begin(4);
  const [anna, boris, clara, dora] = phones as [SecurePhone, SecurePhone, SecurePhone, SecurePhone];
  const room = await anna.create(group, [members[1]!]);
  await anna.say(room, idOf(1));
  await settle();
  await boris.say(room, idOf(2));
  await settle();

  // Clara is let in, but before her invitation leaves, Boris renews his keys.
  await anna.changeMembers(room, members.slice(0, 3));
  // The flush breaks off with work still waiting. Boris receives what has arrived and starts
  // another epoch, and only `settle` lets Anna go on with the rest.
  anna.losesAnswer = true;
  await expect(anna.flush()).rejects.toThrow('broke off');
  await boris.receive(room);
  await boris.execute({ op: 'self_update', conversation: room });
  await boris.flush();
  await settle();
  await clara.say(room, idOf(3));
  await settle();
  expect(dora.chats.size).toBe(0);
  // The whole list is compared, so the messages 1 and 2 from before Clara came must not be in it.
  expect(clara.chats.get(room)).toEqual([{ id: idOf(3), text: idOf(3), from: clara.account }]);
  await expectSound(room);

  // The only administrator goes: somebody else has to be one before.
  await anna.execute({ op: 'request_leave', conversation: room, id: idOf(9) });
  await settle();
  expect(await anna.room(room)).toMatchObject({ active: false, lifecycle: { state: 'left', operationId: idOf(9) } });
  // Who takes over from Anna is read from the policy instead of being assumed. The one who didn't
  // is needed below to try what only an administrator may do.
  const [heir, other] = (await boris.room(room))!.policy.administrators.includes(members[1]!.device)
    ? [boris, clara]
    : [clara, boris];
  // Anna has already left, so this list only adds Dora to Boris and Clara.
  await heir.changeMembers(room, members.slice(1));
  await settle();
  await dora.say(room, idOf(4));
  // Refused on the phone itself, when the operation is executed, and not first by those who would
  // receive it.
  await expect(other.execute({ op: 'close', conversation: room, id: idOf(10) })).rejects.toThrow('REFUSED');
  await expect(other.changeMembers(room, members.slice(1, 3))).rejects.toThrow('REFUSED');
  await heir.execute({ op: 'close', conversation: room, id: idOf(10) });
  await settle();
  expect(await dora.room(room)).toMatchObject({ active: false, lifecycle: { state: 'closed', operationId: idOf(10) } });
  await expectSound(room);
});

test('a phone whose clock is days behind lets others in', async () => {
  await begin(2);
  const [anna, boris] = phones as [SecurePhone, SecurePhone];
  // Only `Date` is replaced, so timers keep running. The clock stands 3 × 86,400,000 ms back,
  // which is three days, and `finally` restores it even if the creation fails. Everything after it
  // runs at the true time.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 3 * 86_400_000 });
  const room = await anna.create(group, [members[1]!]).finally(() => vi.useRealTimers());
  await settle();
  await boris.say(room, idOf(1));
  await settle();
  await expectSound(room);
});

test('administrators who leave at the same time leave the group to the others', async () => {
  await begin(3);
  const [anna, boris, clara] = phones as [SecurePhone, SecurePhone, SecurePhone];
  const room = await anna.create(group, members.slice(1));
  await settle();
  const held = (await anna.room(room))!.policy;
  const administrators = [members[0]!.device, members[1]!.device].sort();
  const policy = { ...held, administrators, revision: 2 };
  const change = {
    op: 'update_policy',
    conversation: room,
    id: idOf(1),
    target: boris.account,
    role: 'admin',
  } as const;
  await anna.execute({ ...change, policy });
  await settle();
  // Nothing is synchronized between the two requests, so neither phone knows of the other's when
  // it makes its own.
  for (const phone of [anna, boris]) await phone.execute({ op: 'request_leave', conversation: room, id: idOf(2) });
  await settle();
  for (const phone of [anna, boris]) expect(await phone.room(room)).toMatchObject({ lifecycle: { state: 'left' } });
  // Clara wasn't an administrator before. As the last member she has to become one, or nobody
  // could change the group any more.
  const own = members[2]!;
  expect(await clara.room(room)).toMatchObject({ policy: { members: [own], administrators: [own.device] } });
});

test('a group takes in one after the other while its members renew their keys', async () => {
  await begin(9);
  const [anna] = phones as [SecurePhone];
  // With Anna, who creates it, the group has seven members. The loop below brings it to eight and
  // then to nine.
  const room = await anna.create(group, members.slice(1, 7));
  await settle();
  // Receives before it commits, so that the update builds on the epoch the relay has and not on
  // one that is already over.
  const renew = async (phone: SecurePhone) => {
    await phone.receive(room);
    await phone.execute({ op: 'self_update', conversation: room });
    await phone.flush();
  };
  for (const phone of phones.slice(0, 7)) await renew(phone);
  // Only Anna acts here. The others hear of both additions and both renewals at once, when
  // `settle` runs.
  for (const count of [8, 9]) {
    await renew(anna);
    await anna.changeMembers(room, members.slice(0, count));
    await anna.flush();
  }
  await settle();
  // The newest member speaks, so all the others have to be able to open what is sealed from the
  // last place.
  await phones[8]!.say(room, idOf(1));
  await settle();
  await expectSound(room);
});

test('an app that dies at any write goes on from there', async () => {
  // Each turn begins with new phones and lets Anna die one write later than the turn before. When
  // a turn ends with `dies` still set, the deeds have made fewer than `at` writes, so each write
  // has had its death and the loop can stop.
  for (let at = 1, isOver = false; !isOver; at++) {
    await begin(3);
    const [anna, boris] = phones as [SecurePhone, SecurePhone];
    const room = await anna.create(group, [members[1]!]);
    await settle();
    await boris.say(room, idOf(1));
    await boris.synchronize();
    // Counted from the writes already made: with `at` 1 it is the very next one after the
    // preparations.
    anna.dies = { at: anna.writes + at, isWritten: true };
    // The deeds have to bear being repeated after a restart. Where `pendingCommit` shows that the
    // change survived the death, it isn't made a second time.
    const deeds: (() => Promise<unknown>)[] = [
      () => anna.say(room, idOf(2)),
      () => anna.synchronize(),
      async () => (await anna.room(room))!.pendingCommit ?? anna.execute({ op: 'self_update', conversation: room }),
      () => anna.synchronize(),
      async () => (await anna.room(room))!.pendingCommit ?? anna.changeMembers(room, members),
      () => anna.synchronize(),
    ];
    for (const deed of deeds) {
      // Only the errors of a dead phone are forgiven. The deed is then tried once more, and if
      // that fails too, the test fails.
      await deed().catch(error => {
        if (!anna.isDead) throw error;
        anna.restart();
        return deed();
      });
    }
    // Read before the next line clears it. Without the clearing, Anna could still be killed while
    // settling, where nothing would restart her.
    isOver = anna.dies !== undefined;
    anna.dies = undefined;
    await settle();
    await expectSound(room);
  }
});

test('a phone that has lost its last writes finds back by what the relay has', async () => {
  await begin(2);
  const [anna, boris] = phones as [SecurePhone, SecurePhone];
  const room = await anna.create(group, [members[1]!]);
  await settle();
  // A copy, because the disk's own map is changed in place by the writes that follow.
  const disk = new Map(anna.disk.held);
  await anna.say(room, idOf(1));
  await anna.flush();
  // Emptied first, so that entries written since the copy vanish too, and not only the old values
  // come back.
  anna.disk.held.clear();
  for (const [name, text] of disk) anna.disk.held.set(name, text);
  // Makes the engine begin from the old disk instead of going on with what it still has in memory.
  anna.restart();
  await anna.synchronize();
  // Anna's restored state is from before message 1. If she hadn't caught up with the relay, this
  // one would be sealed with the key that message 1 has used, which `expectSound` would find.
  await anna.say(room, idOf(2));
  await settle();
  expect(boris.chats.get(room)).toHaveLength(2);
  await expectSound(room);
});

test.each([1, 2, 3, 4, 5])('whatever breaks off meanwhile, all come to one state (%i)', async seed => {
  await begin(5);
  // The seed fixes the order of the throws, so a failing run can be repeated with its number.
  const roll = dice(seed);
  const anna = phones[0]!;
  const room = await anna.create(group, members.slice(0, 3).slice(1));
  await settle();
  let said = 0;
  // Each deed comes up once in five throws, and `synchronize` is listed twice to come up in two.
  // The last deed keeps Anna and each other member with a chance of about two in three, since
  // `roll(3)` gives 0, 1 or 2.
  const deeds: ((phone: SecurePhone) => Promise<unknown>)[] = [
    phone => phone.say(room, idOf(++said)),
    phone => phone.execute({ op: 'self_update', conversation: room }),
    phone => phone.synchronize(),
    phone => phone.synchronize(),
    () => anna.changeMembers(room, [members[0]!, ...members.slice(1).filter(() => roll(3) > 0)]),
  ];
  for (let step = 0; step < 50; step++) {
    const phone = phones[roll(phones.length)]!;
    if (roll(5) === 0) phone.losesAnswer = true;
    // The death comes at one of the next six writes. If this deed makes fewer, it stays set and
    // strikes in a later one.
    if (roll(5) === 0) phone.dies = { at: phone.writes + 1 + roll(6), isWritten: roll(2) > 0 };
    // These are the failures that an interruption or a room state in motion may cause. Any other
    // error fails the test.
    await deeds[roll(deeds.length)]!(phone).catch(error => {
      expect(String(error)).toMatch(/killed|broke off|answers 404|COMMIT_PENDING|ROOM_UNKNOWN|ROOM_INACTIVE/);
    });
    // The last deed works on Anna whichever phone was drawn, so either of the two may have died.
    // Both are restarted, which a living phone has to bear as well.
    if (phone.isDead || anna.isDead) for (const dead of [phone, anna]) dead.restart();
  }
  // Failures that are set but haven't struck yet would otherwise do so while settling, where
  // nothing catches them.
  for (const phone of phones) Object.assign(phone, { dies: undefined, losesAnswer: false });
  await settle();
  await expectSound(room);
});

/** The same throws for the same seed. */
function dice(seed: number): (sides: number) => number {
  let state = seed;
  return sides => {
    // From seed 1 the first state is 48,271, so `roll(5)` gives 1. The product stays below about
    // 1.04 × 10^14 and thus exact as a number. The seed has to be above 0, because 0 would stay 0
    // for good.
    state = (state * 48_271) % 2_147_483_647;
    return state % sides;
  };
}

test('what others put among the messages changes nothing', async () => {
  await begin(2);
  const [anna, boris] = phones as [SecurePhone, SecurePhone];
  const accounts: [string, string] = [anna.account, boris.account];
  // Two rooms with the same two members. The forged items go into the first, and the second lends
  // real payloads that don't belong there.
  const rooms = [
    await anna.create(group, [members[1]!]),
    await anna.create({ kind: 'peer', accounts, pairEpoch: '4'.repeat(32) }, [members[1]!]),
  ] as const;
  await settle();
  for (let round = 0; round < 3; round++) {
    for (const room of rooms) {
      // The ids run on through the rounds: 1 and 2 from Anna and 3 from Boris, then 4, 5 and 6, so
      // no message repeats an earlier one.
      await anna.say(room, idOf(3 * round + 1));
      await anna.say(room, idOf(3 * round + 2));
      if (round === 1) await anna.execute({ op: 'self_update', conversation: room });
      await anna.flush();
    }
    const [items, foreign] = rooms.map(room => relay.rooms.get(room)!.items) as [RelayItem[], RelayItem[]];
    const [one, two] = items.slice(-2) as [RelayItem, RelayItem];
    // In the rounds 0 and 2 the last two items are Anna's messages, and exchanging their payloads
    // makes them arrive in the wrong order. In round 1 the last item is her key update, which has
    // to stay behind the message sealed before it.
    if (round !== 1) [one.payload, two.payload] = [two.payload, one.payload];
    for (const payload of [...items.slice(-4), ...foreign.slice(-2)].map(item => item.payload)) {
      const bytes = decodeBase64(payload);
      // Flips the lowest bit of the middle byte: with 100 bytes the one at index 50.
      bytes[bytes.length >> 1]! ^= 1;
      // Each payload comes three times: unchanged as a repetition, with the flipped bit, and as
      // the damaged bytes without their first nine.
      for (const forged of [payload, encodeMediaBase64(bytes), encodeMediaBase64(bytes.subarray(9))]) {
        // The other fields are those of a real item, so only the payload can give the forgery
        // away.
        relay.forge(rooms[0], { ...one, payload: forged });
      }
    }
    await settle();
    // Boris has to be able to answer after all that, and Anna to read him, before the next round
    // starts.
    await boris.say(rooms[0], idOf(3 * round + 3));
    await settle();
  }
  for (const room of rooms) await expectSound(room);
});

test('a member changes only what members may change', async () => {
  await begin(4);
  const [anna, boris, clara] = phones as [SecurePhone, SecurePhone, SecurePhone];
  const room = await anna.create(group, members.slice(1, 3));
  await settle();
  const before = (await boris.room(room))!;
  const { policy } = before;
  // Opens Clara's stored state beside her own engine, so that changes can be built from it which
  // the engine might refuse to make.
  const records = createSealedRecords(clara.disk, clara.secrets);
  const tools = { records, suite: cipherSuite, sha512, now: Date.now };
  const held = (await createStates(tools)(clara.account, null, draft => groupOf(draft, room)))!;
  // The leaf is found by its device, as the order of the members needn't be that of the tree.
  // Three members are expected on the leaves 0 to 2.
  const leafOf = ({ device }: SecureMember) =>
    [0, 1, 2].find(leaf => memberAt(held.ratchetTree, leaf)?.device === device)!;
  // Calls the MLS library directly. `held` isn't changed by it, so all attempts start from the
  // same epoch.
  const commit = async (ratchetTree: typeof held.ratchetTree, ...extraProposals: Proposal[]) => {
    const state = { ...held, ratchetTree };
    return encodeMlsMessage((await createCommit({ state, cipherSuite }, { extraProposals })).commit);
  };
  const [first, , own] = members as [SecureMember, SecureMember, SecureMember];
  const asAdministrator = { ...policy, administrators: [own.device], revision: 2 };
  // A deep copy: the credential is changed inside the tree, and `held` still serves for the other
  // attempts.
  const asAnna = structuredClone(held.ratchetTree);
  // The tree's array has leaves at the even places and parents between them, so leaf 2 is at index
  // 4.
  const { leaf } = asAnna[2 * leafOf(own)] as { leaf: LeafNode };
  // Clara's own leaf now carries Anna's account and device.
  leaf.credential = { credentialType: 'basic', identity: unhex(first.account + first.device) };
  const closing = Uint8Array.of(3, ...new Uint8Array(16));
  // Clara makes herself administrator, does the same while dropping Anna, removes Anna by a bare
  // proposal, commits under Anna's identity, and seals `closing` as a message.
  const wires = [
    (await changeGroup(tools, held, asAdministrator)).wire,
    (
      await changeGroup(tools, held, {
        ...asAdministrator,
        members: policy.members.filter(held => held.device !== first.device),
      })
    ).wire,
    await commit(held.ratchetTree, { proposalType: 'remove', remove: { removed: leafOf(first) } }),
    await commit(asAnna),
    (await sealMessage(tools, held, closing)).wire,
  ];
  // Received one by one and compared each time, so an attempt that gets through is noticed before
  // the next could hide it.
  for (const wire of wires) {
    relay.forge(room, { kind: 'application', payload: encodeMediaBase64(wire), recipients: [], seq: 0 });
    await boris.receive(room);
    expect(await boris.room(room)).toEqual(before);
  }
  // The counterpart: a commit without proposals, built by the same helper, renews only Clara's
  // keys and is accepted. The epoch rises by one and the policy stays, so the refusals above don't
  // merely come from commits of Clara's being turned down altogether.
  relay.forge(room, {
    kind: 'commit',
    payload: encodeMediaBase64(await commit(held.ratchetTree)),
    recipients: [],
    seq: 0,
  });
  await boris.receive(room);
  expect(await boris.room(room)).toMatchObject({ epoch: before.epoch + 1, policy });

  // Clara would take the closing of her place for a message that she can't open.
  const exchanged = parseSecurePolicy({ ...policy, members: [first, members[1], members[3]], revision: 2 });
  const keyPackages = anna.claim(members.slice(3));
  const exchange = { op: 'add', conversation: room, policy: exchanged, keyPackages } as const;
  // The policy puts Dora in Clara's place, so the number of members stays three. An `add` that
  // also takes somebody out is refused before anything is sent.
  await expect(anna.execute(exchange)).rejects.toThrow('CHANGE_REFUSED');
});

test('of two engines on one disk only one changes the same state', async () => {
  await begin(1);
  const [anna] = phones as [SecurePhone];
  const room = await anna.create(group, []);
  // Both engines below are given this one revision, so the second to write finds a state that has
  // moved on.
  const { instance, revision } = await anna.status();
  const send = (number: number) =>
    JSON.stringify({ op: 'send', conversation: room, id: idOf(number), payload: 'AA==', notify: false });
  const engines = [anna.module, anna.start()];
  const results = await Promise.allSettled(
    engines.map((engine, at) => engine.execute(anna.account, instance, revision, send(at), null, null, null)),
  );
  // Sorted, because either engine may be the first.
  expect(results.map(result => result.status).sort()).toEqual(['fulfilled', 'rejected']);
  expect(results.find(result => result.status === 'rejected')?.reason.message).toBe('REVISION_CONFLICT');
  // The loser isn't broken: with the newest revision it can write again. That is read in each
  // turn, since the turn before has raised it, and `now + 2` keeps the ids apart from 0 and 1
  // above.
  for (const engine of engines) {
    const now = (await anna.status()).revision;
    await engine.execute(anna.account, instance, now, send(now + 2), null, null, null);
  }
  // What names no revision goes on from what the other one has written.
  await Promise.all(engines.map(engine => engine.beginChallenge(anna.account, instance, members[0]!.account)));
  await settle();
  // One of the two sends at the same time, and the two made one after the other: 1 + 2 = 3.
  expect(anna.chats.get(room)).toHaveLength(3);
  await expectSound(room);
});

test('an invitation leads only into the room that was approved', async () => {
  await begin(3);
  const [anna, boris] = phones as [SecurePhone, SecurePhone];
  const room = await anna.create(group, [members[1]!]);
  await anna.flush();
  const [item] = relay.stream(room, members[1]!.device, 0).items as [RelayItem];
  const genesis = readMetadata(item.metadata).genesis!;
  const trust = trustIn(genesis);
  // Right in every point unless told otherwise. `approval` replaces parts of the trust and
  // `change` parts of the invitation, so each case below spoils one thing.
  const join = (approval: object, change: object = {}, seq = 1) => {
    const invitation = { policy: genesis.policy, genesis, admission: null, welcome: item.payload, ...change };
    return boris.execute({ op: 'join', conversation: room, ...invitation }, { ...trust, ...approval }, { room, seq });
  };
  await expect(join({ anchorDigest: '0'.repeat(128) })).rejects.toThrow('ANCHOR_MISMATCH');
  await expect(join({ creatorDevice: members[1]!.device })).rejects.toThrow('ANCHOR_MISMATCH');
  await expect(join({}, { policy: { ...genesis.policy, administrators: [members[1]!.device] } })).rejects.toThrow(
    'INVALID',
  );
  // A single byte too many at the end of the welcome is enough to have it refused.
  const damaged = encodeMediaBase64(Uint8Array.of(...decodeBase64(item.payload), 0));
  await expect(join({}, { welcome: damaged })).rejects.toThrow('INVALID');
  // The device and key are Anna's real ones, but the nonce doesn't come from a challenge that
  // Boris has begun.
  await expect(join({ challenges: [{ nonce: idOf(1), peer: anna.account, ...members[0]! }] })).rejects.toThrow(
    'CHALLENGE',
  );

  // This nonce comes from Boris's own engine and is meant for Anna as the peer, so the answer to
  // it can pin her device and key.
  const { nonce } = JSON.parse(await boris.module.beginChallenge(boris.account, null, anna.account));
  const { device, signatureKey } = members[0]!;
  await join({ challenges: [{ nonce, peer: anna.account, device, signatureKey }] });
  // Each list has to hold exactly one entry, so this also shows that the refused attempts left
  // nothing behind.
  expect(await boris.status()).toMatchObject({
    fences: [{ room, anchorKind: 'genesis', anchorDigest: trust.anchorDigest }],
    authorities: [{ peer: anna.account, pins: [{ device, signatureKey }] }],
    cursors: [{ room, seq: 1 }],
  });
  // The app may not have heard of it.
  await join({});
  await settle();
  await expectSound(room);
});

test('an old invitation leads nobody back to those who have been taken out since', async () => {
  await begin(3);
  const [anna, , clara] = phones as [SecurePhone, SecurePhone, SecurePhone];
  const room = await anna.create(group, [members[1]!]);
  // The third phone is let in, taken out and let in again without receiving anything meanwhile, so
  // the relay holds an invitation from each time.
  for (const count of [3, 2, 3]) {
    await anna.changeMembers(room, members.slice(0, count));
    await anna.flush();
  }
  const { items } = relay.rooms.get(room)!;
  // The first item addressed to Clara's device belongs to her first admission, which the removal
  // has ended.
  const [old] = items.filter(({ recipients }) => recipients.includes(members[2]!.device)) as [RelayItem];
  // She comes in by what is valid now. Only then is the old item put at the end of the stream,
  // where it must neither be accepted nor change her state.
  await clara.receive(room);
  relay.forge(room, old);
  await expect(clara.receive(room)).rejects.toThrow('INVITATION_MISMATCH');
  expect(await clara.room(room)).toEqual(await anna.room(room));
});

test('what the relay never took is replaced, or given up', async () => {
  await begin(2);
  const [anna, boris] = phones as [SecurePhone, SecurePhone];
  const room = await anna.create(group, [members[1]!]);
  await anna.say(room, idOf(1));
  // Nothing has been flushed yet, so the invitation still waits and comes first in the list.
  const [invitation] = (await anna.list('recoverable', room)) as [SecureRecoverableSend];
  const { genesis: oldGenesis } = readMetadata(invitation.job.metadata) as { genesis: SecureGenesis };
  // Ties the operation 7 to this entry and to the room's present state, and is used again for the
  // replacement itself.
  const guard = guardOf(invitation, idOf(7), (await anna.room(room))!);
  const old = {
    conversation: room,
    id: idOf(7),
    oldGenesis,
    oldWireId: invitation.job.id,
    oldWireDigest: invitation.wireDigest,
  };
  const prepare = () => anna.execute({ op: 'prepare_replace_unpublished', ...old }, null, null, guard);
  // Asked twice with the same id, the engine gives the same replacement, so an app that broke off
  // in between can ask again.
  const { replacement } = await prepare();
  expect(await prepare()).toMatchObject({ replacement });

  const { attempt, oldAnchor, policyDigest } = replacement!;
  const { policy, context, creator } = oldGenesis;
  // The grant is written by the test, with the room, attempt and digests taken from the
  // replacement so that the engine finds them in agreement.
  const grant = {
    ok: true,
    room,
    operation: idOf(7),
    grant: '1'.repeat(64),
    oldAnchor,
    attempt,
    policyDigest,
    duplicate: false,
  } as const;
  // The trust is derived from the old context, policy and creator with the new attempt, and names
  // the old anchor as the one before it.
  const trust = {
    ...trustIn({ v: 3, context, policy, creator, signature: '', attempt }),
    previousAnchorDigest: oldAnchor,
  };
  // The new group gets newly claimed key packages for Boris and doesn't reuse the old invitation.
  const keyPackages = anna.claim([members[1]!]);
  const replace = { op: 'replace_unpublished', ...old, attempt, policy, keyPackages } as const;
  await anna.execute(replace, null, null, { ...guard, grant, trust });
  await settle();
  // Said before the replacement, the message still reaches Boris, under the id it had.
  expect(boris.chats.get(room)).toMatchObject([{ id: idOf(1) }]);

  await anna.say(room, idOf(2));
  const { instance, revision } = await anna.status();
  // All earlier work has been settled, so the first waiting job is message 2.
  const [job] = (await anna.waiting()) as [QueuedOutboxJob];
  const oldWireDigest = await secureWireDigest(job.wire);
  const cancelled = { conversation: room, id: idOf(2), kind: 'application', oldWireId: job.id, oldWireDigest } as const;
  const [entry] = [{ job, wireDigest: oldWireDigest }];
  const decided = guardOf(entry, idOf(8), (await anna.room(room))!);
  const { cancellation } = await anna.execute({ op: 'cancel_send', ...cancelled }, null, null, decided);
  expect(cancellation).toMatchObject(cancelled);
  const given = { operation: idOf(8), oldQueueId: job.queueId, oldWireDigest };
  // The revision read before `cancel_send` is still accepted, so that step only prepared the
  // cancellation. This call is what empties the queue.
  await anna.module.cancelRecovery(anna.account, instance, revision, JSON.stringify(given));
  expect(await anna.waiting()).toEqual([]);
  const records = await anna.list('recoveryArchive');
  // Both recoveries leave a record, in their order: the replaced one with the old and the new
  // anchor, the cancelled one with its message id. The app's own parser reads them, so the form
  // the engine writes is checked as well.
  expect(records.map(record => parseSecureRecoveryArchiveRecord(record, anna.account).receipt)).toMatchObject([
    { operation: idOf(7), disposition: 'superseded', previousAnchor: oldAnchor, newAnchor: trust.anchorDigest },
    { operation: idOf(8), disposition: 'retired', logicalId: idOf(2) },
  ]);
});
