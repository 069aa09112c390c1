/*
 * Checks how two people become a pair, by a typed code, a link or a phone number, and what is left
 * when the pair ends. A pair made by code gets an epoch, which messages must carry, and a new
 * epoch after it has ended, so that late messages and repeated requests can't touch the new one.
 * Many requests are sent twice on purpose, as a device does that lost the answer. All tests share
 * one server and a clock that only moves forward, so they register their own people.
 */
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { type RunningServer, startServer } from './start';
import { connect, randomHex, registeredPerson, sendMessage, TestPerson } from './testing/test-person';

/**
 * This clock and the faked intervals are separate. Adding a week here makes things old but runs no
 * clearing, and advancing the timers runs the clearing but leaves this time as it is.
 */
let time = Date.now();
let server: RunningServer;
beforeAll(async () => {
  // The server clears up every ten seconds: here when a test says so.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  // The intervals are faked first, since a server started earlier would have taken the real ones.
  // The invite is the one that the operator's test uses up.
  server = await startServer({ development: true, now: () => time, log: () => {}, invites: ['a'.repeat(64)] });
});
afterAll(() => server.close());

const person = (name: string) => registeredPerson(name, server);
/**
 * In spite of its path, the list holds living pairs too, marked active, so the tests also read the
 * current epoch and revision from it.
 */
const removals = async (of: TestPerson) => (await of.get('/api/contacts/removals')).body.items;
const codes = async (of: TestPerson) => (await of.get('/api/contact-codes')).body.items;

describe('contact codes', () => {
  it('connect two people at once, however the code is typed', async () => {
    const [anna, boris] = await Promise.all([person('anna'), person('boris')]);
    const request = { id: randomHex(32), name: 'Анна', automatic: true };
    const issued = (await anna.post('/api/contact-codes/create', request)).body;
    expect(issued).toMatchObject({ id: request.id, state: 'ready', outgoing: true, expires: time + 7 * 86_400_000 });
    // The id makes the request repeatable: asking again returns the same code instead of issuing a
    // second one.
    expect((await anna.post('/api/contact-codes/create', request)).body).toEqual(issued);

    // Imitates careless typing. A code like AB10-CD would become "ablo – cd": small letters, a
    // dash with spaces, the letter o for zero and l for one.
    const code = issued.code.toLowerCase().replaceAll('-', ' – ').replaceAll('0', 'o').replaceAll('1', 'l');
    expect((await boris.post('/api/contact-codes/preview', { code })).body).toEqual({
      peer: { name: 'Анна', login: anna.login },
      exists: false,
    });
    const claim = { code, name: 'Борис', automatic: true };
    const claimed = await boris.post('/api/contact-codes/claim', claim);
    const [pair] = await removals(boris);
    expect(claimed.body).toMatchObject({
      id: request.id,
      state: 'accepted',
      outgoing: false,
      autoAccept: true,
      peer: { publicKey: anna.key, name: 'Анна', accountId: anna.accountId, pairEpoch: pair.epoch },
    });
    // The whole answer is compared, status included, so a claim repeated by the same person is no
    // conflict.
    expect(await boris.post('/api/contact-codes/claim', claim)).toEqual(claimed);
    // The epoch can't be known beforehand and is taken from the entry itself; what counts here is
    // that a first pair is active with revision 1.
    expect(pair).toEqual({ peer: anna.key, epoch: pair.epoch, active: true, revision: 1, removedAt: 0 });
    expect(await codes(anna)).toMatchObject([{ state: 'accepted', peer: { publicKey: boris.key, name: 'Борис' } }]);

    // A spent id never gives another code, and a second code changes nothing between the two.
    expect((await anna.post('/api/contact-codes/create', request)).body).not.toHaveProperty('code');
    // Connecting two who are already a pair must keep their epoch, or messages under way with it
    // would be refused.
    expect(await connect(boris, anna)).toBe(pair.epoch);
  });

  it('wait for the issuer where one side asks to be asked, and for somebody who installs the app first', async () => {
    const [vera, gleb] = await Promise.all([person('vera'), person('gleb')]);
    const id = randomHex(32);
    // Neither side sets automatic in this test, so the issuer has to decide. The setup token is a
    // second way in beside the code: it announces somebody without claiming yet.
    const { code, setupToken } = (await vera.post('/api/contact-codes/create', { id, name: 'Вера' })).body;
    const ready = await gleb.post('/api/contact-codes/ready', { token: setupToken, name: 'Глеб' });
    expect(ready.body).toEqual({ state: 'ready', peer: { name: 'Вера' } });
    // Who has sent the invitation may look late.
    time += 8 * 86_400_000;
    expect(await codes(vera)).toMatchObject([{ waitingPeer: { accountId: gleb.accountId, name: 'Глеб' } }]);
    expect(await codes(gleb)).toMatchObject([{ state: 'ready', outgoing: false, peer: { name: 'Вера' } }]);

    // Eight days have passed and a code lasts seven, yet this claim is accepted, because Gleb
    // announced himself in time. It stops at claimed, as Vera hasn't decided.
    expect((await gleb.post('/api/contact-codes/claim', { code, name: 'Глеб' })).body.state).toBe('claimed');
    // Only the issuer may decide. Gleb can't accept himself into her contacts, and no pair exists
    // until she has answered.
    expect((await gleb.post('/api/contact-codes/decide', { id, accept: true })).status).toBe(409);
    expect(await removals(gleb)).toEqual([]);
    const decided = await vera.post('/api/contact-codes/decide', { id, accept: true });
    expect(decided.body.peer).toMatchObject({ publicKey: gleb.key, name: 'Глеб' });
    // Both sides must hold the same epoch, so Gleb's is compared with the one in Vera's answer.
    expect(await codes(gleb)).toMatchObject([{ state: 'accepted', peer: { pairEpoch: decided.body.peer.pairEpoch } }]);

    // Who is a contact already needn't wait for another code.
    const next = (await vera.post('/api/contact-codes/create', { id: randomHex(32), name: 'Вера' })).body;
    const again = await gleb.post('/api/contact-codes/ready', { token: next.setupToken, name: 'Глеб' });
    expect(again.body).toEqual({ state: 'accepted', peer: { name: 'Вера' } });
  });

  it('are of no use when own, wrong, declined, taken or old', async () => {
    const [dina, egor, zoya] = await Promise.all([person('dina'), person('egor'), person('zoya')]);
    const issue = async () =>
      (await dina.post('/api/contact-codes/create', { id: randomHex(32), name: 'Дина', automatic: true })).body;
    const claim = async (by: TestPerson, code: string) =>
      (await by.post('/api/contact-codes/claim', { code, name: 'Кто-то', automatic: true })).status;
    // Four codes, one for each fate: tried by their issuer, taken by another, declined before
    // anybody came, and left to run out.
    const [own, taken, declined, old] = [await issue(), await issue(), await issue(), await issue()];
    expect(await claim(dina, own.code)).toBe(409);
    expect(await claim(egor, 'ABCD-EFGH')).toBe(404);
    expect(await claim(egor, taken.code)).toBe(200);
    // A taken code answers 409, to a preview as well, while an unknown, declined or expired one
    // answers 404.
    expect(await claim(zoya, taken.code)).toBe(409);
    expect((await zoya.post('/api/contact-codes/preview', { code: taken.code })).status).toBe(409);
    await dina.post('/api/contact-codes/decide', { id: declined.id, accept: false });
    expect(await claim(zoya, declined.code)).toBe(404);
    // Exactly seven days, so the time now equals the expiry of the old code: it is already invalid
    // at that moment, not just after it.
    time += 7 * 86_400_000;
    expect(await claim(zoya, old.code)).toBe(404);
    // Runs the clearing once. Even afterwards the old id is remembered as expired and doesn't
    // yield a new code.
    vi.advanceTimersByTime(10_000);
    const again = await dina.post('/api/contact-codes/create', { id: old.id, name: 'Дина', automatic: true });
    expect(again.body.state).toBe('expired');

    // Who types the code of a contact that has ended must not be told that they are connected.
    await dina.post('/api/contacts/remove', { peer: egor.key, id: randomHex(32) });
    // Egor claimed this very code before, and a repeated claim would normally return the first
    // answer. Since the pair has ended, he gets a conflict instead.
    expect(await claim(egor, taken.code)).toBe(409);
  });

  it('bring nobody whose name can’t be seen: no device takes such a contact', async () => {
    const [dina, zoya] = await Promise.all([person('dina'), person('zoya')]);
    const { code } = (await dina.post('/api/contact-codes/create', { id: randomHex(32), name: 'Дина' })).body;
    // Contacts have 40 signs of a name.
    const name = `${'\u3164'.repeat(40)}Zoya`;
    // The sign U+3164 shows as blank. The name has 44 signs, and cut to 40 nothing but blanks
    // would remain, so it is refused although "Zoya" follows.
    expect((await zoya.post('/api/contact-codes/claim', { code, name })).status).toBe(400);
  });

  it('never stand for somebody else later', async () => {
    const [dina, zoya] = await Promise.all([person('dina'), person('zoya')]);
    const request = { id: randomHex(32), name: 'Дина', automatic: true };
    const issued = (await dina.post('/api/contact-codes/create', request)).body;
    const { key: publicKey, login, proof } = dina;
    await dina.post('/api/accounts/delete', { publicKey, login, proof, requestId: randomHex(64) });
    // Zoya sends the identical request, id included, after Dina's account is gone. A code or token
    // that depended on the id alone would come out the same, and whoever still had Dina's would
    // reach Zoya.
    const again = (await zoya.post('/api/contact-codes/create', request)).body;
    expect(again.state).toBe('ready');
    expect(again.code).not.toBe(issued.code);
    expect(again.setupToken).not.toBe(issued.setupToken);
  });
});

describe('a pair', () => {
  it('ends for both, with all that was under way, and begins anew with another epoch', async () => {
    const [anna, boris] = await Promise.all([person('anna'), person('boris')]);
    const epoch = await connect(anna, boris);
    await sendMessage(anna, boris, epoch);
    const removal = { peer: boris.key, id: randomHex(32) };
    const removed = await anna.post('/api/contacts/remove', removal);
    // Making the pair was revision 1 and ending it is 2. Boris reads the same entry with the peer
    // turned round, so both devices agree on epoch and order.
    expect(removed.body).toEqual({ peer: boris.key, epoch, active: false, revision: 2, removedAt: time });
    expect(await removals(boris)).toEqual([{ ...removed.body, peer: anna.key }]);
    expect(await codes(boris)).toEqual([]);
    expect((await boris.get('/api/inbox')).body.items).toEqual([]);
    expect((await sendMessage(boris, anna, epoch)).answer.status).toBe(409);

    const fresh = await connect(boris, anna);
    expect(fresh).not.toBe(epoch);
    // The old epoch stays refused after the two have met again; only the fresh one carries
    // messages.
    expect((await sendMessage(boris, anna, epoch)).answer.status).toBe(409);
    expect((await sendMessage(boris, anna, fresh)).answer.status).toBe(200);
    // The first request comes late once more: it must not end the new pair.
    expect(await anna.post('/api/contacts/remove', removal)).toEqual(removed);
    // Made, ended and made anew gives revision 3. The late request was answered from what is
    // remembered under its id, so it neither ended the pair nor raised the revision.
    expect(await removals(anna)).toMatchObject([{ epoch: fresh, active: true, revision: 3 }]);
    // Just the message with the fresh epoch has arrived; the two refused ones have left nothing
    // behind.
    expect((await anna.get('/api/inbox')).body.items).toHaveLength(1);
  });

  it('ends although the other one goes on writing', async () => {
    const [anna, boris] = await Promise.all([person('anna'), person('boris')]);
    const epoch = await connect(anna, boris);
    let isPaired = true;
    const write = async () => {
      // The twenty writers share the flag. A late 200 may set it back to true, but then that
      // writer goes round again until it is refused too. Without a lasting end of the pair the
      // loops would never finish.
      while (isPaired) isPaired = (await sendMessage(boris, anna, epoch)).answer.status === 200;
    };
    const writing = Array.from({ length: 20 }, write);
    // Gives the writers the time of one round trip, so that the removal comes in the middle of
    // their messages.
    await anna.get('/api/inbox');
    expect((await anna.post('/api/contacts/remove', { peer: boris.key, id: randomHex(32) })).status).toBe(200);
    await Promise.all(writing);
  });

  it('ends when one side deletes the account', async () => {
    const [anna, boris] = await Promise.all([person('anna'), person('boris')]);
    const epoch = await connect(anna, boris);
    await sendMessage(anna, boris, epoch);
    const { key: publicKey, login, proof } = anna;
    await anna.post('/api/accounts/delete', { publicKey, login, proof, requestId: randomHex(64) });
    // Anna can't tell her contacts any more, so the server itself has to list the pair as ended
    // for Boris, under the epoch his device knows.
    expect(await removals(boris)).toMatchObject([{ peer: anna.key, epoch, active: false }]);
    expect(await codes(boris)).toEqual([]);
    expect((await boris.get('/api/inbox')).body.items).toEqual([]);
  });

  it('can be given up where the server never knew it', async () => {
    const [anna, boris] = await Promise.all([person('anna'), person('boris')]);
    const request = { peer: boris.key, id: randomHex(32) };
    const { body } = await anna.post('/api/contacts/remove', request);
    // There is no pair to end, yet the answer has the usual form, with an epoch of 32 signs.
    // Revision 0 marks that nothing was recorded, and the list stays empty.
    expect(body).toMatchObject({ epoch: expect.stringMatching(/^\w{32}$/), active: false, revision: 0 });
    expect(await removals(anna)).toEqual([]);

    // The answer was lost, and the two have met since: Anna tries it again.
    const epoch = await connect(anna, boris);
    // The same id does work a second time here, unlike after a real removal: the first try ended
    // nothing, so the repetition ends the pair made since.
    expect((await anna.post('/api/contacts/remove', request)).body).toMatchObject({ epoch, active: false });
    expect(await removals(boris)).toMatchObject([{ epoch, active: false }]);
  });

  it('is silent where one has blocked the other', async () => {
    const [anna, boris] = await Promise.all([person('anna'), person('boris')]);
    const epoch = await connect(anna, boris);
    expect((await anna.post('/api/blocks', { peer: boris.key, blocked: true })).body).toEqual({ peers: [boris.key] });
    // The blocked sender gets the same answer as for a delivered message, so he can't tell that
    // Anna never receives it.
    expect((await sendMessage(boris, anna, epoch)).answer).toEqual({ status: 200, body: { ok: true } });
    expect((await anna.get('/api/inbox')).body.items).toEqual([]);
    // Blocking leaves the pair active. With this parameter one answer holds both the pairs and the
    // blocked keys.
    const both = await anna.get('/api/contacts/removals?include=blocks');
    expect(both.body).toMatchObject({ version: 1, items: [{ active: true }], peers: [boris.key] });
    expect((await anna.post('/api/blocks', { peer: boris.key, blocked: false })).body).toEqual({ peers: [] });
  });
});

describe('an invitation link', () => {
  // Two tokens travel here: enrollment is the one from the invitation, token is the guest's own.
  // The guest needs no account for this.
  const enroll = (guest: TestPerson, invitation: { token: string }, inviter: TestPerson) =>
    guest.post('/api/enroll', {
      publicKey: guest.key,
      enrollment: invitation.token,
      name: guest.name,
      inviter: inviter.key,
      receipt: 'ab'.repeat(60),
      mode: 'vps-relay',
      token: guest.token,
    });

  it('lets one person in, as a contact without an epoch', async () => {
    const anna = await person('anna');
    const [guest, late] = [new TestPerson('guest', server), new TestPerson('late', server)];
    const invitation = (await anna.post('/api/invitations', { mode: 'vps-relay' })).body;
    expect(invitation).toMatchObject({ id: expect.stringMatching(/^\w{64}$/), expires: time + 604_800_000 });
    const status = async () => (await anna.get(`/api/invitations?id=${invitation.id}`)).body;
    expect(await status()).toEqual({});
    // The link is bound to the first guest who uses it. The same guest may repeat the request,
    // another gets 403.
    expect((await enroll(guest, invitation, anna)).status).toBe(200);
    expect((await enroll(guest, invitation, anna)).status).toBe(200);
    expect((await enroll(late, invitation, anna)).status).toBe(403);
    // Whoever sent it may look only after the link has run out for everybody else.
    time += 8 * 86_400_000;
    vi.advanceTimersByTime(10_000);
    // The day count has passed the seven days of the link and the clearing has run, but a used
    // invitation must still tell its sender who came, with the receipt unchanged.
    expect(await status()).toEqual({ guest: guest.key, receipt: 'ab'.repeat(60) });

    // While it lasts, such a pair isn't listed: the devices would purge it for its epoch.
    expect(await removals(anna)).toEqual([]);
    expect((await sendMessage(guest, anna, undefined)).answer.status).toBe(200);
    // The guest has enrolled without making an account, and contact codes are answered with 428
    // until there is one.
    expect((await guest.get('/api/contact-codes')).status).toBe(428);

    // The removal gives the pair an epoch after all. From then on it is listed as ended, which is
    // how Anna's device learns of it.
    const { epoch } = (await guest.post('/api/contacts/remove', { peer: anna.key, id: randomHex(32) })).body;
    expect(await removals(anna)).toMatchObject([{ peer: guest.key, epoch, active: false }]);
    const second = (await anna.post('/api/invitations', { mode: 'vps-relay' })).body;
    // Whoever has removed whom: both may read this.
    const refusal = { status: 409, body: { error: expect.stringMatching(/^Вы уже были в контактах друг у друга/) } };
    // Neither the used link nor a new one joins them again once they have parted.
    for (const link of [invitation, second]) expect(await enroll(guest, link, anna)).toMatchObject(refusal);
  });

  it('lets nobody in for whom no device can seal anything', async () => {
    const anna = await person('anna');
    // The key has the proper 64 hex digits, so it is turned down for its value and not for its
    // form.
    const guest = Object.assign(new TestPerson('guest', server), { key: '01'.padEnd(64, '0') });
    const invitation = (await anna.post('/api/invitations', { mode: 'vps-relay' })).body;
    expect((await enroll(guest, invitation, anna)).status).toBe(400);
  });

  it('of the operator binds one key, which nobody else can take', async () => {
    const [first, second] = [new TestPerson('first', server), new TestPerson('second', server)];
    const register = (guest: TestPerson, publicKey = guest.key) =>
      guest.post('/api/register', { publicKey, invite: 'a'.repeat(64), token: guest.token });
    expect((await register(first)).status).toBe(200);
    expect((await register(first)).status).toBe(200);
    expect((await register(second)).status).toBe(403);
    // The invite already belongs to the first key. Naming that key with one's own token doesn't
    // help: the answer is a conflict.
    expect((await register(second, first.key)).status).toBe(409);
    // Who proves that they hold the key gets it, with the login.
    expect((await first.create(await first.confirmEmail(server))).status).toBe(200);
  });
});

it('a phone number finds its person', async () => {
  const [anna, boris] = [new TestPerson('anna', server), await person('boris')];
  const { login, key: publicKey } = anna;
  const { id } = (await anna.post('/api/accounts/phone-request', { login, publicKey, phone: '+79995554433' })).body;
  // Sent twice with the same id, and the token is taken from the second answer, so a repeated
  // verification must still give one.
  await anna.post('/api/accounts/phone-verify', { login, publicKey, id });
  const { token: phoneToken } = (await anna.post('/api/accounts/phone-verify', { login, publicKey, id })).body;
  await anna.create({ phoneToken, phone: '+79995554433' });

  const look = async (phone: string, region?: string) =>
    (await boris.post('/api/native/contacts/phone', { phone, region })).body;
  // One digit differs from Anna's number, and nothing close to it is offered.
  expect(await look('+7 999 555-44-34')).toEqual({ found: false });
  // Written the national way, the leading 8 stands for +7 when the region is RU. Finding somebody
  // also connects the two at once, without Anna doing anything.
  const found = await look('8 (999) 555-44-33', 'RU');
  expect(found).toMatchObject({ found: true, contact: { state: 'accepted', peer: { publicKey, login } } });
  expect(await look('+79995554433')).toEqual(found);
  expect(await codes(anna)).toMatchObject([{ state: 'accepted', peer: { publicKey: boris.key } }]);
});

it('a published profile reaches the contacts that hold an older one', async () => {
  const [anna, boris, zoya] = await Promise.all([person('anna'), person('boris'), person('zoya')]);
  const pairEpoch = await connect(anna, boris);
  const publish = (profile: object) => anna.post('/api/groups/profile', profile);
  const ask = async (by: TestPerson, revision: number) =>
    (await by.post('/api/contacts/profiles', { items: [{ peer: anna.key, pairEpoch, revision }] })).body.items;
  const photo = 'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAABAAAAAQ';
  // The three arrive out of order. The second is newer and has no photo, so the former photo stays
  // and the former name moves to previousNames; the third is older than both and changes nothing.
  await publish({ name: 'Аня', revision: time - 2, photo });
  await publish({ name: 'Анна', revision: time - 1 });
  await publish({ name: 'Нюра', revision: time - 3 });
  const profile = { name: 'Анна', revision: time - 1, previousNames: ['Аня'], photo };
  // A revision of -1 says that the device holds no profile yet. Holding the current one gets an
  // empty list, and so does Zoya, who isn't a contact.
  expect(await ask(boris, -1)).toEqual([{ peer: anna.key, profile }]);
  expect(await ask(boris, time - 1)).toEqual([]);
  expect(await ask(zoya, -1)).toEqual([]);
  // Devices refuse a time that lies ahead, and a name that is longer than their own limit.
  await publish({ name: 'Анна', revision: time + 600_000 });
  // The revision lay ten minutes ahead and has been cut to the server's own time.
  expect(await ask(boris, time - 1)).toMatchObject([{ profile: { revision: time } }]);
  // The clock moves on by one millisecond, so that the next profile is newer than the stored one
  // and isn't passed over for its age.
  time += 1;
  await publish({ name: '🌷'.repeat(21), revision: time });
  // Twenty-one tulips are 42 UTF-16 units, over a limit of 40 though they look like fewer. Such a
  // profile isn't handed out, nor is the earlier one in its place.
  expect(await ask(boris, -1)).toEqual([]);
});
