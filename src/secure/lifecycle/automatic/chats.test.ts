/*
 * Plays whole conversations between several devices and one real server, to show when a chat
 * becomes secure and when it must not. A test makes phones, befriends them, perhaps forms a group,
 * and then runs passes by turns: one device's question or answer waits on the server until the
 * other's next pass, which is why so many steps are loops of rounds. The server and its clock
 * offset are shared by the tests here, so a test that moves the offset has to put it back. The
 * last test needs no devices and drives the waiting list alone with fake timers.
 */
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { UnknownRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { seal } from '@/core/crypto/sealed-packets';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { emptyDeviceBeforeEach } from '@/core/storage/media/media-device.fixture';
import type { SecureChatContext } from '@/native/secure-engine/records';
import { randomBytes } from '@/platform/random';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { secureHandoverPacket } from '@/secure/protocol/trust/device-handover';
import { type RunningServer, startServer } from '../../../../server/start';
import { newGroup } from '../../../../server/testing/test-group';
import { randomHex, registeredPerson } from '../../../../server/testing/test-person';
import { recordSecureGroupCreationIntent } from '../creation-intents';
import { befriend, AutomaticPhone as Phone } from './automatic-phone.fixture';
import { PreparationWaits } from './waits';

emptyDeviceBeforeEach();

let server: RunningServer;
/** How far the server's clock is ahead. */
let ahead = 0;
beforeAll(async () => {
  // The clock is read at each call, so a later change of `ahead`, or a faked Date, reaches the
  // running server too.
  server = await startServer({ development: true, hasSecureRelay: true, now: () => Date.now() + ahead, log: () => {} });
});
afterAll(() => server.close());

const newPhone = async (name: string) => new Phone(await registeredPerson(name, server));

/** Two friends, the one first whose device founds their room. */
async function friends() {
  const phones = [await newPhone('Anna'), await newPhone('Boris')].sort((one, other) =>
    one.account < other.account ? -1 : 1,
  ) as [Phone, Phone];
  return { phones, chat: await befriend(...phones) };
}

// The phones are sorted by account, so 0 lets the founder of the room write first and 1 lets the
// other one do it.
test.each([0, 1])(
  'two people become secure when one of them writes (%i), and their proofs are used up',
  async writer => {
    const { phones, chat } = await friends();
    const [first, second] = [phones[writer]!, phones[1 - writer]!];
    // The other one has been online before, or nobody could know their device.
    await second.chats.run();
    const written = first.chats.prepare(await first.intent(chat));
    // Asking twice for one chat must join the wait that is already there, hence the same promise
    // and not merely an equal result.
    expect(first.chats.prepare(await first.intent(chat))).toBe(written);
    for (let round = 0; round < 3; round++) for (const phone of [second, first]) await phone.chats.run();
    await written;
    expect(await second.isSecure(chat)).toBe(true);

    const room = secureConversationId(chat);
    await first.say(room, 'Hello');
    await second.synchronize();
    expect(second.textsIn(room)).toEqual(['Hello']);
    // The first pass may still clear up what is left over. The second must find nothing new and
    // end after reading the inbox and the rooms; a proof left in the mailbox would cause further
    // work.
    for (const phone of phones) {
      await phone.chats.run();
      phone.requests.length = 0;
      await phone.chats.run();
      expect(phone.requests).toEqual(['bootstrap/inbox', 'rooms']);
    }
  },
);

test('whoever has signed in on a new phone becomes secure too, unless their secure chats are on another one', async () => {
  const { phones, chat } = await friends();
  const [first, second] = phones;
  const signIn = (phone: Phone) => phone.bridge.beginInstance(phone.account, true);
  // This phone starts with an instance that was begun by signing in. It may still take part,
  // because nothing secure exists for the account yet.
  await signIn(second);
  const written = first.chats.prepare(await first.intent(chat));
  for (let round = 0; round < 3; round++) for (const phone of [second, first]) await phone.chats.run();
  await Promise.all([written, second.chats.prepare(await second.intent(chat))]);

  // Now the account does have a secure chat, and the fresh instance knows nothing of it. The pass
  // has to refuse instead of quietly starting over with new keys.
  await second.bridge.retire(second.account);
  await signIn(second);
  await expect(second.chats.run()).rejects.toMatchObject({ code: 'AUTOMATIC_RECOVERY_REQUIRED' });
});

/** A group that the first one has made of the others, all of whom have joined. */
async function groupOf([first, ...others]: [Phone, ...Phone[]]): Promise<SecureChatContext> {
  const groupId = await newGroup(
    first.person,
    others.map(({ person }) => person),
  );
  const members = others.map(({ account }) => account);
  const choice = { groupId, requestId: randomHex(32), members };
  // The maker's choice is noted on the maker's side only. Without this record the group may not be
  // founded, as the second group in the test of joining members shows.
  await recordSecureGroupCreationIntent(socialLetterStorage, first.identity, randomBytes, choice, () => {});
  return { kind: 'group', groupId };
}

test.each(['0123', '3210', '2031'])('a group of four becomes secure, whoever comes online first (%s)', async order => {
  const phones = await Promise.all(['Anna', 'Boris', 'Vera', 'Gleb'].map(newPhone));
  const [anna, boris, vera, gleb] = phones as [Phone, Phone, Phone, Phone];
  for (const other of [boris, vera, gleb]) await befriend(anna, other);
  const group = await groupOf([anna, boris, vera, gleb]);
  // Each digit is a place in `phones`: '2031' makes Vera come first, then Anna, Gleb and Boris.
  const coming = [...order].map(place => phones[Number(place)]!);
  // Each writes when they come, and is told to wait.
  for (const phone of coming) phone.chats.prepare(await phone.intent(group)).catch(() => {});
  for (let round = 0; round < 5; round++) for (const phone of coming) await phone.chats.run();
  for (const phone of phones) await phone.chats.prepare(await phone.intent(group));

  const room = secureConversationId(group);
  for (const phone of phones) await phone.say(room, phone.person.name);
  for (const phone of phones) await phone.synchronize();
  for (const phone of phones) expect(phone.textsIn(room).sort()).toEqual(['Anna', 'Boris', 'Gleb', 'Vera']);
});

test('a text for a new group waits for those who are still joining it', async () => {
  const [anna, boris, vera] = (await Promise.all(['Anna', 'Boris', 'Vera'].map(newPhone))) as [Phone, Phone, Phone];
  for (const other of [boris, vera]) await befriend(anna, other);
  const group = await groupOf([anna, boris, vera]);
  // Replacing the tool works because `AutomaticSecureChats` calls `tools.intents` anew for each
  // look and pass. Boris gets a roster without Vera, marked as still gathering, so failures that
  // joining can cure are not final for him.
  const { intents } = boris.chats.tools;
  // Boris hasn't heard of Vera yet.
  boris.chats.tools.intents = async () =>
    (await intents()).map(intent => {
      const accounts = intent.accounts.filter(key => key !== vera.account);
      return { ...intent, accounts, isGathering: true };
    });
  const written = boris.chats.prepare(
    (await boris.chats.tools.intents()).find(({ context }) => context.kind === 'group')!,
  );
  // Passes without a wanted chat throw the first failure they met, which is expected as long as
  // Boris's roster differs from the others'.
  for (let round = 0; round < 5; round++)
    for (const phone of [vera, anna, boris]) await phone.chats.run().catch(() => {});
  // Nobody calls `run` after this: the pending wait has to look again by itself, read the full
  // roster and only then resolve.
  boris.chats.tools.intents = intents;
  await written;
  expect(await boris.isSecure(group)).toBe(true);

  // Nobody has chosen this one's members here, and nobody else is to join it.
  const other = { kind: 'group', groupId: await newGroup(anna.person, [boris.person]) } as const;
  const failure = { code: 'AUTOMATIC_GROUP_CREATION_NOT_AUTHORIZED' };
  // No choice was recorded for this group and it isn't gathering, so the same kind of failure that
  // Boris waited out above is passed on at once.
  await expect(anna.chats.prepare(await anna.intent(other))).rejects.toMatchObject(failure);
});

test('a group becomes secure although its members are never online together', async () => {
  // Only Date is faked. Real timers keep running, so network calls and waits still finish while
  // the test sets the clock.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const [anna, ...others] = (await Promise.all(['Anna', 'Boris', 'Vera'].map(newPhone))) as [Phone, ...Phone[]];
  for (const other of others) await befriend(anna, other);
  const group = await groupOf([anna, ...others]);
  // Boris and Vera each come twice, in the order Boris, Vera, Boris, Vera, and only Anna is there
  // every time. What one of them leaves for the other has to last on the server or with Anna until
  // the next visit.
  for (const other of [...others, ...others]) {
    await other.chats.run();
    for (let round = 0; round < 4; round++) {
      await anna.chats.run(await anna.intent(group));
      await other.chats.run();
    }
    // An hour passes between visits, far more than the five minutes that a question made on this
    // side stays valid. The chat must not depend on such a question surviving.
    vi.setSystemTime(Date.now() + 3_600_000);
  }
  for (const phone of [anna, ...others]) expect(await phone.isSecure(group)).toBe(true);
});

test("a stranger's device gets into no chat, whatever the server says", async () => {
  const { phones, chat } = await friends();
  const [first, second] = phones;
  const { account, person } = second;
  const stranger = await newPhone('Zoya');
  // The stranger's engine makes a device under the victim's account name. Its card is well formed
  // and names the right account, so the card alone can't tell the two apart; each command takes
  // the revision that the one before returned.
  const { instance, revision } = await stranger.bridge.beginInstance(account);
  const begun = await stranger.bridge.execute(account, instance, revision, { op: 'new_device', account });
  const createdAt = sharedTime();
  const operation = { op: 'device_card', accountId: person.accountId, createdAt, expiresAt: createdAt + 1e8 } as const;
  const { deviceCard } = (await stranger.bridge.execute(account, instance, begun.revision, operation)).public;

  const proofs = () => first.chats.tools.proofs.challenges();
  // The server now lies in three ways: it lists only the stranger's card, swallows the question
  // meant for the real device, and hands back a forged answer as soon as a question is open.
  // Everything else goes through.
  first.network = async (send, path) => {
    if (path.includes(`devices?account=${account}`)) return Response.json({ devices: [deviceCard] });
    if (path.endsWith('bootstrap/challenge')) return Response.json({ ok: true });
    const [asked] = path.includes('bootstrap/inbox') ? await proofs() : [];
    if (!asked) return send();
    const { challenge, recipientDevice } = asked;
    const packet = secureHandoverPacket({ publicKey: account }, challenge, deviceCard, createdAt);
    // The packet speaks for the victim's account, but it is sealed with the stranger's identity.
    // That mismatch is what must give it away.
    const box = seal({ ...packet, from: stranger.account }, stranger.identity, randomBytes);
    return Response.json({ challenges: [], handovers: [{ recipient: account, recipientDevice, challenge, box }] });
  };
  // The last wrong proof of today that is noted is the first one of these.
  const wrong = () => first.chats.tools.proofs.reject({ challenge: { nonce: randomHex(32) } }, 'invalid-handover');
  // 127 wrong proofs are noted here and the forgery of the first round is the 128th. The later
  // rounds run with a full journal, and that must not let the forgery through either.
  for (let noted = 0; noted < 127; noted++) await wrong();
  for (let round = 0; round < 3; round++) {
    expect(await first.chats.run(await first.intent(chat))).toBe(false);
    // A wrong answer neither uses up the question nor starts a second one, so the real device can
    // still answer it later.
    expect(await proofs()).toHaveLength(1);
  }
  await expect(wrong()).rejects.toThrow('Журнал проверок устройств заполнен.');
  expect(await first.isSecure(chat)).toBe(false);

  // With the real one it goes on.
  first.network = send => send();
  await second.chats.run();
  for (let round = 0; round < 3; round++) {
    await first.chats.run(await first.intent(chat));
    await second.chats.run();
  }
  expect(await second.isSecure(chat)).toBe(true);
});

test('a device whose keys have changed gets no message, and holds up no other chat', async () => {
  const { phones, chat } = await friends();
  const [first, second] = phones;
  const third = await newPhone('Vera');
  await befriend(first, third);
  // The others run first so that their devices are known. After that each round carries a question
  // one way and the answer back.
  const become = async (context: SecureChatContext, ...others: Phone[]) => {
    for (const phone of others) await phone.chats.run();
    for (let round = 0; round < 4; round++) {
      await first.chats.run(await first.intent(context));
      for (const phone of others) await phone.chats.run();
    }
  };
  await become(chat, second);

  const { device } = await second.member();
  await second.person.post('/api/secure-messaging/v3/revoke', { device });
  // Same person, but a new phone with keys of its own. The contacts are copied because nobody
  // befriends it again.
  const anew = new Phone(second.person);
  anew.contacts.push(...second.contacts);
  await anew.chats.run();
  const both = await groupOf([first, anew, third]);
  // The first phone still trusts the revoked device. The account now lists only another one, so
  // the pass stops instead of picking the newest card.
  await expect(first.chats.run(await first.intent(both))).rejects.toThrow('Ключи устройства собеседника изменились.');
  await first.say(secureConversationId(chat), 'for the old device').catch(() => {});
  await anew.synchronize();
  expect(anew.history).toEqual([]);

  const pair = await groupOf([first, third]);
  // This leaves the first phone with a chat that can't succeed. `become` then wants another chat,
  // and only a failure of the wanted one may end its pass with an error.
  await anew.chats.run(await anew.intent(both));
  await become(pair, third);
  expect(await third.isSecure(pair)).toBe(true);
});

test('who asks two things by one number gets no answer, and holds up nobody else', async () => {
  const [anna, boris, vera] = (await Promise.all(['Anna', 'Boris', 'Vera'].map(newPhone))) as [Phone, Phone, Phone];
  await befriend(anna, boris);
  const chat = await befriend(anna, vera);
  for (const phone of [anna, boris, vera]) await phone.chats.run();
  const createdAt = sharedTime();
  const [own, asked] = [await boris.member(), await anna.member()];
  const challenge = { v: 3, owner: boris.account, peer: anna.account, ownerDevice: own.device, nonce: randomHex(32) };
  // Both questions carry the same nonce but run out after 200 and 300 seconds, so they are two
  // different questions under one number.
  for (const expiresAt of [createdAt + 200_000, createdAt + 300_000]) {
    await boris.client.secureMessagingBootstrapAck(boris.account, challenge.nonce, 'handover');
    await boris.client.secureMessagingBootstrapChallenge({
      ...{ recipient: anna.account, recipientDevice: asked.device },
      challenge: { ...challenge, createdAt, expiresAt },
    } as never);
    // Anna wants no chat here, so her pass reports the trouble with Boris's question by throwing
    // once the rest is done.
    await anna.chats.run().catch(() => {});
  }
  for (let round = 0; round < 4; round++) {
    await vera.chats.run(await vera.intent(chat));
    await anna.chats.run().catch(() => {});
  }
  expect(await vera.isSecure(chat)).toBe(true);
});

test('an answer that nobody has fetched in time is not offered any more: others need its place', async () => {
  const { phones, chat } = await friends();
  const [first, second] = phones;
  await second.chats.run();
  await first.chats.run(await first.intent(chat));
  // The second phone has answered by now, and the first runs no further pass, so the answer stays
  // in the inbox.
  await second.chats.run();
  const { device } = await first.member();
  const answers = async () => ((await first.client.secureMessagingBootstrapInbox(device)) as UnknownRecord).handovers;
  expect(await answers()).toHaveLength(1);
  // Moves only the server's clock, by five minutes. The phones notice nothing, so it is the server
  // that has to withhold the answer.
  ahead = 300_000;
  expect(await answers()).toEqual([]);
  ahead = 0;
});

test('another profile that is opened meanwhile ends the work', async () => {
  const { phones, chat } = await friends();
  const [first, second] = phones;
  await second.chats.run();
  const written = first.chats.prepare(await first.intent(chat));
  written.catch(() => {});
  // One open question shows that the pass has got as far as asking. Leaving earlier would test
  // only the check at its start.
  await vi.waitFor(async () => expect(await first.chats.tools.proofs.challenges()).toHaveLength(1));
  first.leave();
  await expect(written).rejects.toThrow('SECURE_CLOSED');
  await expect(first.chats.run()).rejects.toThrow('SECURE_CLOSED');
  await second.chats.run();
  expect(await first.isSecure(chat)).toBe(false);
});

test('who waits for a chat too long, or for too many, writes again later', async () => {
  vi.useFakeTimers();
  const waits = new PreparationWaits();
  let looks = 0;
  // Somebody of the fifth one comes online a little later.
  const waiting = Array.from({ length: 16 }, (_, at) => waits.join(`${at}`, async () => at === 5 && ++looks > 1));
  // Listens to all 16 before the clock moves, so that none of the rejections goes unhandled.
  const ends = Promise.allSettled(waiting);
  const preparing = { code: 'SECURE_CHAT_PREPARING' };
  // The 16 waits fill the list, so a seventeenth is refused at once, although its chat would be
  // ready at the first look.
  await expect(waits.join('one more', async () => true)).rejects.toMatchObject(preparing);
  waits.settle([{ contextKey: '3' }]);
  await vi.advanceTimersByTimeAsync(20_000);
  vi.useRealTimers();
  const failed = (await ends).flatMap((end, at) => (end.status === 'rejected' ? [at] : []));
  // Place 3 was settled from outside and place 5 by its second look. The other 14 run out of time,
  // which frees their places for the join below.
  expect(failed).toEqual([...Array(16).keys()].filter(at => at !== 3 && at !== 5));
  await waits.join('one more', async () => true);
});
