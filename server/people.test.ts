/*
 * Sends real HTTP requests to a running server and checks how accounts are registered, opened,
 * backed up, recovered and deleted. Most tests share one server and one clock, so accounts, spent
 * limits and the advanced time carry over from test to test; the tests for consent and for the
 * proxy start servers of their own. `TestPerson` speaks for one device, while `postFrom` picks the
 * address a request comes from, which keeps a used-up limit apart from an owner elsewhere.
 */
import { request } from 'node:http';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type RunningServer, startServer } from './start';
import { connect, randomHex, registeredPerson, someVault, TestPerson } from './testing/test-person';

/**
 * The shared server reads this through `now`, so a test lets codes expire by adding to it instead
 * of waiting. It stands still otherwise, which is why `updated` can be compared with it exactly.
 */
let time = Date.now();
let server: RunningServer;
beforeAll(async () => {
  server = await startServer({ development: true, emailOnlyRecovery: true, now: () => time, log: () => {} });
});
afterAll(() => server.close());

/**
 * Uses `request` of Node because `fetch` has no option for the local address. Resolves with the
 * status alone; a connection that fails rejects.
 */
function postFrom(localAddress: string, path: string, body: object): Promise<number | undefined> {
  const headers = { 'Content-Type': 'application/json' };
  return new Promise((resolve, reject) => {
    request(`${server.url}/api/accounts/${path}`, { method: 'POST', localAddress, headers }, response => {
      // Nobody reads the body, but it has to be drained, or the response never ends and holds its
      // connection.
      response.resume();
      resolve(response.statusCode);
    })
      .on('error', reject)
      .end(JSON.stringify(body));
  });
}

describe('registration', () => {
  it('takes a phone that has called, at the second look', async () => {
    const boris = new TestPerson('Борис', server);
    const { login, email, key: publicKey } = boris;
    // Written with spaces and dashes here and without them at the creation below: both must come
    // down to the same number.
    const phone = '+7 912 345-67-89';
    const asked = (await boris.post('/api/accounts/phone-request', { login, email, phone, publicKey })).body;
    expect(asked).toEqual({ id: expect.stringMatching(/^\w{32}$/), expiresIn: 600, numbers: [expect.any(String)] });
    // Each look is a request of its own. The first one finds the phone unconfirmed and has to be
    // spent before the second brings the token.
    const look = async () => (await boris.post('/api/accounts/phone-verify', { login, publicKey, id: asked.id })).body;
    expect(await look()).toMatchObject({ confirmed: false });
    const { confirmed, token: phoneToken } = await look();
    expect(confirmed).toBe(true);

    // The token holds for the confirmed number only. The refusal doesn't use it up, since the next
    // creation succeeds with the same token.
    expect(await boris.create({ phone: '+79120000000', phoneToken, email })).toMatchObject({ status: 409 });
    const created = await boris.create({ phone: '+79123456789', phoneToken, email });
    expect(created.body).toEqual({ publicKey, revision: 1, updated: time });
  });

  it('needs a confirmation, and the key that it registers', async () => {
    const anna = new TestPerson('anna', server);
    expect((await anna.create({})).status).toBe(403);
    const confirmed = await anna.confirmEmail(server);

    // A stranger who has seen the public key and the token can't open the challenge.
    const stranger = new TestPerson('stranger', server);
    // `create` has to throw here instead of returning an answer. The rejection becomes 0, which is
    // no HTTP status, so an answer of any kind would fail the test.
    expect(await stranger.create({ ...confirmed, login: anna.login, publicKey: anna.key }).catch(() => 0)).toBe(0);
    // A made-up claim is refused even though the address is confirmed, and the confirmation
    // survives it: the creation that follows passes with the same one.
    const deviceClaim = { id: randomHex(32), answer: randomHex(64) };
    expect((await anna.create({ ...confirmed, deviceClaim })).status).toBe(403);

    expect((await anna.create(confirmed)).status).toBe(200);
    // The answer may have been lost: the same key learns under which login it stands.
    expect(await anna.create(confirmed)).toMatchObject({ status: 409, body: { accountLogin: anna.login } });
    const other = new TestPerson('other', server);
    const { login } = anna;
    // The login is sent with a space in front and in capitals, and still counts as taken, so names
    // are compared in a normalised form.
    expect(
      await other.post('/api/accounts/availability', { login: ` ${login.toUpperCase()}`, email: anna.email }),
    ).toEqual({ status: 200, body: { loginAvailable: false, emailAvailable: false } });
  });

  it('lets a code be guessed a few times only, and no longer than it lives', async () => {
    const guess = async (person: TestPerson, id: string, code: string) =>
      (await person.post('/api/accounts/email-verify', { login: person.login, publicKey: person.key, id, code }))
        .status;
    // Returns the id of the request, which `guess` needs along with the code; the code itself
    // comes from `server.codeFor`, in place of a letter.
    const ask = async (person: TestPerson) => {
      const { login, email, key: publicKey } = person;
      return (await person.post('/api/accounts/email-request', { login, email, publicKey })).body.id as string;
    };
    const [vera, late] = [new TestPerson('vera', server), new TestPerson('late', server)];
    const id = await ask(vera);
    const right = server.codeFor(vera.email)!;
    // Five guesses that are surely wrong: should the right code happen to be 000000, the guess is
    // 1 instead.
    for (let tries = 0; tries < 5; tries++)
      expect(await guess(vera, id, right === '000000' ? '1' : '000000')).toBe(403);
    // The sixth guess is the right one and fails as well, so the wrong ones have used up the code
    // and not merely been refused.
    expect(await guess(vera, id, right)).toBe(403);

    const lateId = await ask(late);
    // Ten minutes and one second. The clock isn't set back, so the tests below run at the later
    // time.
    time += 601_000;
    expect(await guess(late, lateId, server.codeFor(late.email)!)).toBe(403);
  });

  it('stays open to others when somebody has letters sent to all the world', async () => {
    const publicKey = randomHex(64);
    const ask = (network: string, login: string) =>
      postFrom(network, 'email-request', { login, email: `${login}@example.org`, publicKey });
    let sent = 0;
    // One request after another: `sent` grows only after a 200, and the first other answer ends
    // the loop. The bound of 500 ends it if no limit applies, and the expectation below then
    // fails.
    while (sent < 500 && (await ask('127.0.0.4', `nobody${sent}`)) === 200) sent++;
    expect(sent).toBeLessThan(500);
    expect(await ask('127.0.0.5', 'somebody')).toBe(200);
  });
});

describe('consent', () => {
  it('to the present documents is needed where the server asks for it', async () => {
    // Needs its own server because the shared one doesn't ask for consent. No `now` is given, so
    // this one doesn't follow `time`.
    const asking = await startServer({ development: true, asksConsent: true, log: () => {} });
    const lena = new TestPerson('lena', asking);
    const confirmed = await lena.confirmEmail(asking);
    const legal = await lena.consent();
    // No consent at all, terms not accepted, a digest that isn't the present one, and a region
    // that doesn't fit the rest.
    for (const missing of [
      undefined,
      { ...legal, terms: false },
      { ...legal, digest: 'old' },
      { ...legal, region: 'ru' },
    ]) {
      // `legal` is overwritten even when `missing` is undefined, whereas the creation after the
      // loop leaves it out and passes. Four refusals in a row don't use up the confirmation.
      expect((await lena.create({ ...confirmed, legal: missing })).status).toBe(409);
    }
    expect((await lena.create(confirmed)).status).toBe(200);
    await asking.close();
  });
});

describe('an account', () => {
  it('is opened by its password on another device, and tells nobody whether it exists', async () => {
    const nina = await registeredPerson('nina', server);
    const device = new TestPerson('device', server);
    const known = await device.post('/api/accounts/parameters', { login: nina.login });
    const unknown = await device.post('/api/accounts/parameters', { login: 'nobody' });
    expect(known.body).toEqual({ iterations: 600_000, salt: nina.salt });
    expect(unknown.body).toEqual({ iterations: 600_000, salt: expect.stringMatching(/^[0-9a-f]{32}$/) });
    // The salt of an unknown login has to be the same at each request. One drawn anew would differ
    // between two requests and so tell that the account doesn't exist.
    expect(await device.post('/api/accounts/parameters', { login: 'nobody' })).toEqual(unknown);

    const wrong = await device.post('/api/accounts/sign-in', { login: nina.login, proof: randomHex(64) });
    expect(wrong.body.error).toMatch(/^Не подошёл логин или пароль\./);
    // Status and text must equal those for a wrong password, or the answer would tell which logins
    // exist.
    expect(await device.post('/api/accounts/sign-in', { login: 'nobody', proof: randomHex(64) })).toEqual(wrong);
    const right = { login: nina.login, proof: nina.proof };
    expect((await device.post('/api/accounts/sign-in', right)).body).toMatchObject({
      publicKey: nina.key,
      revision: 1,
    });

    // The answers aren't checked, since the limit may set in before the end of the loop. What
    // counts is that afterwards even the right proof gets 429 from this address.
    for (let tries = 0; tries < 20; tries++) {
      await device.post('/api/accounts/sign-in', { login: nina.login, proof: randomHex(64) });
    }
    expect((await device.post('/api/accounts/sign-in', right)).status).toBe(429);
    // The owner is somewhere else.
    expect(await postFrom('127.0.0.2', 'sign-in', right)).toBe(200);
  });

  it('is open to its owner behind a proxy, too, whatever a stranger writes into the header of the proxy', async () => {
    const proxied = await startServer({ hasProxy: true, log: () => {} });
    const guessFrom = async (forwardedFor: string) => {
      const headers = { 'Content-Type': 'application/json', 'X-Forwarded-For': forwardedFor };
      const body = JSON.stringify({ login: 'nina', proof: randomHex(64) });
      return (await fetch(`${proxied.url}/api/accounts/sign-in`, { method: 'POST', headers, body })).status;
    };
    for (let tries = 0; tries < 20; tries++) expect(await guessFrom(`198.51.100.${tries}, 203.0.113.1`)).toBe(403);
    // The same address with a port is still the same address and stays blocked. Another one gets
    // the plain 403 for a wrong proof, although the login is the same, so the login alone isn't
    // blocked.
    const answers = ['203.0.113.1', '203.0.113.1:5678', '203.0.113.2'].map(guessFrom);
    expect(await Promise.all(answers)).toEqual([429, 429, 403]);
    await proxied.close();
  });

  it('is recovered by its owner, however many letters others ask for', async () => {
    const [nina, stranger] = [await registeredPerson('nina', server), new TestPerson('stranger', server)];
    const ask = async () => (await stranger.post('/api/accounts/recovery-request', { email: nina.email })).status;
    const answers = [];
    // `at(-1)` is undefined for the empty list, so at least one request goes out. The loop stops
    // at the first 429, and the owner then asks from another address.
    while (answers.at(-1) !== 429) answers.push(await ask());
    expect(await postFrom('127.0.0.2', 'recovery-request', { email: nina.email })).toBe(200);
  });

  it('is not found by somebody who asks for one name after another', async () => {
    const ask = (login: string) => postFrom('127.0.0.3', 'availability', { login });
    let asked = 0;
    while (asked < 10_000 && (await ask(`nobody${asked}`)) === 200) asked++;
    // A school that signs up at once gets its answers.
    expect(asked).toBeGreaterThanOrEqual(3000);
    expect(asked).toBeLessThan(10_000);
  });

  it('keeps the newest copy, and takes a repeated upload for done', async () => {
    const oleg = await registeredPerson('oleg', server);
    // `revision` is the one the device last knew, not the one it wants to write: an upload on 1 is
    // stored as 2.
    const upload = { revision: 1, vault: someVault() };
    const stored = await oleg.post('/api/accounts/backup', upload);
    expect(stored.body).toEqual({ revision: 2, updated: time });
    // With the clock moved on, an equal answer proves that the repetition wasn't stored again:
    // that would have changed `updated`.
    time += 1000;
    expect(await oleg.post('/api/accounts/backup', upload)).toEqual(stored);
    // Another vault on the same outdated revision is a conflict, not a repetition, and must not
    // replace the newer copy.
    expect((await oleg.post('/api/accounts/backup', { ...upload, vault: someVault() })).status).toBe(409);
    const { body } = await oleg.post('/api/accounts/sign-in', { login: oleg.login, proof: oleg.proof });
    expect(body).toMatchObject({ revision: 2, vault: upload.vault });
    // His other device asks what is new.
    expect(await oleg.post('/api/accounts/backup', { revision: 1 })).toEqual({ status: 200, body });
    // Without a vault the request only asks. A device at revision 1 gets the whole copy, as at
    // sign-in; one at revision 2 is up to date and gets just the revision and its time.
    expect(await oleg.post('/api/accounts/backup', { revision: 2 })).toEqual(stored);
  });

  it('gets a new password by letter, and old devices are strangers then', async () => {
    const rita = new TestPerson('rita', server);
    const [recoveryProof, emailRoot] = [randomHex(64), randomHex(64)];
    const recovery = { proof: recoveryProof, vault: someVault(), emailRoot };
    await rita.create({ ...(await rita.confirmEmail(server)), recovery });
    const device = new TestPerson('device', server);

    const { id } = (await device.post('/api/accounts/recovery-request', { email: rita.email })).body;
    const unknown = await device.post('/api/accounts/recovery-request', { email: 'nobody@example.org' });
    // An address without an account gets an id of the same form, so the answer doesn't tell
    // whether there is one.
    expect(unknown).toEqual({ status: 200, body: { id: expect.stringMatching(/^\w{32}$/), retryAfter: 60 } });
    const code = server.codeFor(rita.email);
    const verified = (await device.post('/api/accounts/recovery-verify', { id, code })).body;
    expect(verified).toMatchObject({ login: rita.login, publicKey: rita.key, emailRecoveryRoot: emailRoot });

    const read = (await device.post('/api/accounts/recovery-read', { token: verified.token })).body;
    expect(read).toMatchObject({ revision: 1, recoveryVault: recovery.vault });
    // The reset needs both the token that the letter led to and the recovery proof chosen at
    // registration. `token` is that of the new device, which is signed in with it afterwards.
    const reset = {
      recoveryToken: verified.token,
      recoveryProof,
      revision: 1,
      salt: randomHex(32),
      proof: randomHex(64),
      token: device.token,
      vault: someVault(),
      recoveryVault: someVault(),
    };
    // A wrong recovery proof doesn't use up the token: the next request succeeds with it. After
    // that success the same request is refused.
    expect((await device.post('/api/accounts/recovery-reset', { ...reset, recoveryProof: randomHex(64) })).status).toBe(
      403,
    );
    expect((await device.post('/api/accounts/recovery-reset', reset)).status).toBe(200);
    expect((await device.post('/api/accounts/recovery-reset', reset)).status).toBe(403);
    // The key of the account stays the same, but the old device's access ends and only the new
    // one's holds.
    expect((await rita.get('/api/inbox')).status).toBe(401);
    expect((await device.get('/api/inbox')).status).toBe(200);
    const signedIn = await device.post('/api/accounts/sign-in', { login: rita.login, proof: reset.proof });
    expect(signedIn.body).toMatchObject({ publicKey: rita.key, vault: reset.vault });
  });

  it('by phone keeps no recovery key for an address that nobody has confirmed', async () => {
    const petr = new TestPerson('petr', server);
    const { login, email, key: publicKey } = petr;
    const phone = '+79123456700';
    const { id } = (await petr.post('/api/accounts/phone-request', { login, email, phone, publicKey })).body;
    const look = async () => (await petr.post('/api/accounts/phone-verify', { login, publicKey, id })).body.token;
    // The first look never confirms, so its result is dropped; the second, within `create`, brings
    // the token.
    await look();
    const emailRoot = randomHex(64);
    const recovery = { proof: randomHex(64), vault: someVault(), emailRoot };
    expect(await petr.create({ phone, phoneToken: await look(), email, recovery })).toMatchObject({ status: 200 });
    // The root can't be added afterwards either while the address is unconfirmed.
    expect((await petr.post('/api/accounts/recovery-enable-email', { root: emailRoot })).status).toBe(409);

    const stranger = new TestPerson('stranger', server);
    const request = (await stranger.post('/api/accounts/recovery-request', { email })).body;
    const code = server.codeFor(email);
    const verified = await stranger.post('/api/accounts/recovery-verify', { id: request.id, code });
    expect(verified.body).toMatchObject({ login });
    // A letter to the address still leads to the account, but the answer carries no root, although
    // one was sent at registration.
    expect(verified.body).not.toHaveProperty('emailRecoveryRoot');
  });

  it('is deleted with its password, once, and the key may begin anew', async () => {
    const egor = await registeredPerson('egor', server);
    const [stranger, friend] = [await registeredPerson('stranger', server), await registeredPerson('friend', server)];
    await connect(egor, friend);
    // Kept as a whole, because the same `requestId` with the same content is sent again several
    // times below.
    const request = { publicKey: egor.key, login: egor.login, proof: egor.proof, requestId: randomHex(64) };
    expect((await stranger.post('/api/accounts/delete', request)).status).toBe(403);
    expect((await new TestPerson('nobody', server).post('/api/accounts/delete', request)).status).toBe(401);
    // Refused under the same `requestId` that succeeds next, so a refusal isn't remembered as the
    // answer to that id.
    expect((await egor.post('/api/accounts/delete', { ...request, proof: randomHex(64) })).status).toBe(403);
    expect((await egor.post('/api/accounts/delete', request)).status).toBe(200);
    // Another phone, which a link has let in again, deletes it too.
    const { token: enrollment } = (await stranger.post('/api/invitations', { mode: 'vps-relay' })).body;
    // Lets the key in again without creating an account. Deleting this access takes a new
    // `requestId`, as the first one is already answered.
    await egor.post('/api/enroll', { publicKey: egor.key, enrollment, token: egor.token });
    expect((await egor.get('/api/inbox')).status).toBe(200);
    expect((await egor.post('/api/accounts/delete', { ...request, requestId: randomHex(64) })).status).toBe(200);
    expect((await egor.get('/api/inbox')).status).toBe(401);
    // The repetition is still answered with 200 although neither the account nor the access exists
    // any more: its first answer may have been lost.
    expect((await egor.post('/api/accounts/delete', request)).status).toBe(200);

    expect((await egor.create(await egor.confirmEmail(server))).status).toBe(200);
    // Whoever has the key now learns nothing of the contacts from before, who can be met anew.
    expect((await egor.get('/api/contacts/removals')).body.items).toEqual([]);
    const [ended] = (await friend.get('/api/contacts/removals')).body.items;
    expect(ended).toMatchObject({ peer: egor.key, active: false });
    await connect(egor, friend);
    const [renewed] = (await friend.get('/api/contacts/removals')).body.items;
    // The revision has to go on rising across the deletion, or the friend's device couldn't tell
    // the new contact from the one that ended.
    expect(renewed.active && renewed.revision > ended.revision).toBe(true);
    // The old request id doesn't stand for the new account.
    expect((await egor.get('/api/inbox')).status).toBe(200);
    // A remembered answer would be 200 as well. Only the 401 from the inbox shows that the new
    // account was really deleted.
    expect((await egor.post('/api/accounts/delete', request)).status).toBe(200);
    expect((await egor.get('/api/inbox')).status).toBe(401);
  });
});
