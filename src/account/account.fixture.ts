import { createServer } from 'node:http';
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest';
import type { UnknownRecord } from '@/basics/record-checks';
import { copyOfDevice, type DeviceContent, resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile, provideProfileServices } from '@/core/crypto/profile/native-profile';
import { provideNativeModule } from '@/native/find-module.memory';
import { accountCryptoStandIn } from '@/native/stand-ins/account-crypto';
import { secureProfileLifecycle } from '@/secure/protocol/profile/lifecycle';
import { type RunningServer, type ServerSettings, startServer } from '../../server/start';
import { requestRegistrationEmail, verifyRegistrationEmail } from './service/confirmation';
import { nativeServerOrigin } from './service/origin';
import { createAccount, type Registration } from './session/registration';

/** What becomes of a request: its answer comes back, it never reaches the server, only its answer is lost, or another one comes. */
export type Fate = 'answered' | 'unsent' | 'unanswered' | { reply: object; status?: number };

export type AccountServer = {
  readonly running: RunningServer;
  /** The operations that were asked for since the test began. */
  readonly operations: string[];
  /** What each operation was last asked with. */
  readonly bodies: Map<string, UnknownRecord>;
  /** Says what becomes of each further operation. */
  fate: (operation: string) => Fate;
  codeFor(email: string): string;
};

/** The local server where the app looks for its accounts, behind a network that a test can break; and an empty device. */
export function accountServerBeforeEach(settings: ServerSettings = {}): AccountServer {
  let running: RunningServer;
  const server: AccountServer = {
    get running() {
      return running;
    },
    operations: [],
    bodies: new Map(),
    fate: () => 'answered',
    codeFor: email => running.codeFor(email) ?? '',
  };
  const network = createServer(async (request, response) => {
    const path = request.url ?? '';
    const operation = path.replace('/api/accounts/', '');
    if (operation !== path) server.operations.push(operation);
    const fate = operation === path ? 'answered' : server.fate(operation);
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    if (chunks.length) server.bodies.set(operation, JSON.parse(Buffer.concat(chunks).toString()));
    if (fate === 'unsent') return void response.destroy();
    if (typeof fate === 'object') return void response.writeHead(fate.status ?? 200).end(JSON.stringify(fate.reply));
    const { method, headers } = request;
    const answer = await fetch(running.url + path, {
      method: method!,
      headers: { 'Content-Type': 'application/json', Authorization: headers.authorization ?? '' },
      ...(method === 'POST' && { body: Buffer.concat(chunks) }),
    });
    const body = await answer.text();
    if (fate === 'unanswered') return void response.destroy();
    response.writeHead(answer.status, { 'Content-Type': 'application/json' }).end(body);
  });

  beforeAll(async () => {
    running = await startServer({ development: true, log: () => {}, ...settings });
    await new Promise<void>(resolve =>
      network.listen(Number(new URL(nativeServerOrigin()).port), '127.0.0.1', resolve),
    );
  });
  afterAll(async () => {
    network.closeAllConnections();
    network.close();
    await running.close();
  });
  beforeEach(async () => {
    server.operations.length = 0;
    prepareApp();
    await takePhone();
  });
  afterEach(() => {
    server.fate = () => 'answered';
  });
  return server;
}

/** What the app hands in at its start: once for each time that its modules are loaded. */
export function prepareApp(): void {
  provideProfileServices({ lifecycle: secureProfileLifecycle, clearPreparedMediaOwner: async () => {} });
  // The many rounds of the real one would be most of the time of these tests.
  const derive = async (password: string, salt: string) => ({
    key: await accountCryptoStandIn.digest(`key ${password} ${salt}`),
    proof: await accountCryptoStandIn.digest(`proof ${password} ${salt}`),
  });
  provideNativeModule('RodaAccountCrypto', { ...accountCryptoStandIn, derive });
}

/** Puts another phone in the person's hand, a new one without `content`, and starts the app there. Gives what the last one holds. */
export async function takePhone(content?: DeviceContent): Promise<DeviceContent> {
  const last = copyOfDevice();
  resetDevice(content);
  await nativeProfile.initialize();
  return last;
}

export const PASSWORD = 'three quiet words';

let people = 0;

/** A registration with its address confirmed, as the form hands it over. */
export async function confirmedRegistration(server: AccountServer, changes: Partial<Registration> = {}) {
  const { login = `anna-${++people}` } = changes;
  const email = `${login}@example.org`;
  const { id } = await requestRegistrationEmail(login, email, undefined);
  const emailToken = await verifyRegistrationEmail(login, id, server.codeFor(email));
  return { login, password: PASSWORD, displayName: 'Анна', email, emailToken, ...changes };
}

export async function register(server: AccountServer, changes: Partial<Registration> = {}) {
  const registration = await confirmedRegistration(server, changes);
  await createAccount(registration);
  return registration;
}
