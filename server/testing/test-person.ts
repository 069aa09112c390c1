/*
 * Plays people who talk to the server over plain HTTP, with real keys but mostly random contents.
 * Registration runs from a confirmed address through consent to a challenge that only the holder
 * of the secret key can open. Two registered people are then connected by a code, which yields the
 * pair epoch that their messages carry. Requests resolve with whatever status came back, so tests
 * can look at refusals, while `registeredPerson` throws on one.
 */
import { randomBytes } from 'node:crypto';
import { xsalsa20poly1305 } from '@noble/ciphers/salsa.js';
import { x25519 } from '@noble/curves/ed25519.js';
import { deriveBoxKey } from '@/basics/box-key';

/**
 * `length` counts hex digits and not bytes, so it has to be even: 64 gives 32 random bytes.
 */
export const randomHex = (length: number): string => randomBytes(length / 2).toString('hex');

export type Answer = {
  readonly status: number;
  // A test reads whatever it expects; a wrong guess fails it.
  // biome-ignore lint/suspicious/noExplicitAny: see above
  readonly body: any;
};

export const someVault = () => ({ v: 1, iv: randomHex(24), ciphertext: randomBytes(48).toString('base64') });
/**
 * `bytes` is the size before hex, so the default of 40 makes 80 digits. The contents are random
 * and can't be opened; they suit tests that only care how the server passes them on.
 */
export const someBox = (bytes = 40) => ({ nonce: randomHex(48), ciphertext: randomHex(2 * bytes) });

/** A server of this process or of another, whose letters a test reads. */
export type TestServer = {
  readonly url: string;
  /**
   * May answer at once or later, which is why callers await it.
   */
  codeFor(email: string): string | undefined | Promise<string | undefined>;
};

/** Somebody at a device of their own, who speaks to the server as the app does. */
export class TestPerson {
  readonly secretKey: Uint8Array;
  readonly key: string;
  readonly proof = randomHex(64);
  readonly salt = randomHex(32);
  readonly instance = randomHex(32);
  token = randomHex(64);
  /**
   * Empty until `registeredPerson` asks the server for it.
   */
  accountId = '';

  readonly name: string;
  readonly login: string;
  /**
   * Can be changed, because a server that starts again may listen at another address.
   */
  url: string;

  constructor(name: string, server: Pick<TestServer, 'url'>, secretKey = x25519.utils.randomSecretKey()) {
    this.secretKey = secretKey;
    this.key = Buffer.from(x25519.getPublicKey(secretKey)).toString('hex');
    this.name = name;
    // The random end lets several people of one name register at the same server.
    this.login = `${name.toLowerCase()}-${randomHex(6)}`;
    this.url = server.url;
  }

  get email(): string {
    return `${this.login}@example.org`;
  }

  async request(path: string, init: RequestInit = {}): Promise<Response> {
    // The headers are merged after `init` is spread, otherwise headers of a caller would wipe out
    // the token. They have to be a plain object, as a `Headers` instance spreads to nothing.
    return fetch(this.url + path, {
      ...init,
      headers: { Authorization: `Bearer ${this.token}`, 'Content-Type': 'application/json', ...init.headers },
    });
  }

  async get(path: string): Promise<Answer> {
    const response = await this.request(path);
    return { status: response.status, body: await response.json() };
  }

  async post(path: string, body: object): Promise<Answer> {
    const response = await this.request(path, { method: 'POST', body: JSON.stringify(body) });
    return { status: response.status, body: await response.json() };
  }

  /** Opens the riddle that proves who holds the key. */
  openChallenge({ id, publicKey, nonce, ciphertext }: Record<string, string>) {
    const bytes = (text = '') => Buffer.from(text, 'hex');
    const key = deriveBoxKey(this.secretKey, bytes(publicKey));
    // The box is authenticated, so with a wrong key this throws instead of giving a wrong answer.
    const answer = xsalsa20poly1305(key, bytes(nonce)).decrypt(bytes(ciphertext));
    return { id, answer: Buffer.from(answer).toString('hex') };
  }

  /** Agrees to whatever the server asks. */
  async consent(): Promise<object> {
    // Version and digest are taken from the server, so the consent names the text that it has now.
    const { version, digest } = (await this.get('/api/legal?region=eu&language=en')).body;
    return { version, digest, region: 'eu', language: 'en', terms: true, privacy: true, dataConsent: false };
  }

  /** Sends a registration as the app does: once, and again with the opened challenge. */
  async create(confirmed: object): Promise<Answer> {
    // Built once for both requests: the vault is random, and a second call would make another one.
    const body = {
      login: this.login,
      salt: this.salt,
      proof: this.proof,
      publicKey: this.key,
      token: this.token,
      vault: someVault(),
      legal: await this.consent(),
      ...confirmed,
    };
    const first = await this.post('/api/accounts/create', body);
    // Without a challenge the first answer is final, be it a success or a refusal.
    if (!first.body.challenge) return first;
    return this.post('/api/accounts/create', { ...body, deviceClaim: this.openChallenge(first.body.challenge) });
  }

  async confirmEmail(server: TestServer): Promise<{ emailToken: string }> {
    const { login, email, key: publicKey } = this;
    // The id ties the code to this request, so both have to go into the verification together with
    // the same login and key.
    const { id } = (await this.post('/api/accounts/email-request', { login, email, publicKey })).body;
    const code = await server.codeFor(email);
    return { emailToken: (await this.post('/api/accounts/email-verify', { login, id, code, publicKey })).body.token };
  }
}

export async function registeredPerson(name: string, server: TestServer, secretKey?: Uint8Array): Promise<TestPerson> {
  const person = new TestPerson(name, server, secretKey);
  const created = await person.create(await person.confirmEmail(server));
  if (created.status !== 200) throw new Error(`${name} can't register: ${created.body.error}`);
  person.accountId = (await person.get('/api/contact-codes')).body.accountId;
  return person;
}

/** Connects two people by a code. Gives back the epoch of their pair. */
export async function connect(one: TestPerson, other: TestPerson): Promise<string> {
  const { code } = (await one.post('/api/contact-codes/create', { id: randomHex(32), name: one.name, automatic: true }))
    .body;
  const claimed = await other.post('/api/contact-codes/claim', { code, name: other.name, automatic: true });
  // Taken from the answer to the one who claims. Statuses aren't checked: a refused claim fails
  // here for want of a `peer`.
  return claimed.body.peer.pairEpoch;
}

/** Sends a sealed message and gives back its content. */
export async function sendMessage(from: TestPerson, to: TestPerson, pairEpoch: string | undefined, changes = {}) {
  const message = { id: randomHex(32), ...someBox(), kind: 'message', contentType: 'text', ...changes };
  // An undefined `pairEpoch` is left out by `JSON.stringify`, so the server sees a message without
  // one. As `message` comes last, `changes` can replace the recipient and the epoch too.
  const answer = await from.post('/api/envelope', { recipient: to.key, pairEpoch, ...message });
  return { ...message, answer };
}
