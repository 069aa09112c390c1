import { randomBytes } from 'node:crypto';
import type { Page } from 'playwright-core';
import { derivePassword } from '@/account/session/password';
import { type AccountVault, localValues, seal } from '@/account/vault/vault';
import { copyOfDevice, type DeviceContent, resetDevice, startApp } from '@/core/crypto/profile/device.fixture';
import { createSettings } from '@/core/formats/account-settings';
import { writeLocalHistory } from '@/core/storage/history/history-envelope';
import type { Contact } from '@/model/contacts/contact-record';
import type { ChatMessage } from '@/model/messages/message-records';
import { accountCryptoModule } from '@/native/account-crypto-module';
import type { BlobNamespace } from '@/native/media-module';
import type { RunningServer } from '../server/start';
import { connect, randomHex, TestPerson } from '../server/testing/test-person';
import { BARE_PAGE, bundleModules } from './page-modules';

/** Everybody's. Deriving from it takes a while, so that happens once. */
export const PASSWORD = 'three quiet words';
const SALT = randomHex(32);
let derived: ReturnType<typeof derivePassword> | undefined;
/** Where a phone keeps which hints it has shown. */
export const HINTS = 'roda.tutorial.v1';

/** Earlier messages, by the contact's name. */
export type Histories = { readonly [contact: string]: readonly ChatMessage[] };

export type Person = { at: TestPerson; vault: AccountVault; contacts: Contact[] };

/** Puts more onto somebody's phone, which is the device of this process meanwhile. */
export type Filling = (person: Person, people: readonly Person[]) => Promise<void>;

/** People with an account on one server, by their names. They are made when they are first spoken of. */
export class People {
  private readonly known = new Map<string, Promise<Person>>();

  constructor(private readonly server: RunningServer) {}

  /** What is on the phone of somebody who has just signed in, and whose contacts are `names` and whoever named them. */
  async phoneOf(
    name: string,
    names: readonly string[],
    histories: Histories = {},
    fill?: Filling,
  ): Promise<DeviceContent> {
    const person = await this.person(name);
    const others = await Promise.all(names.map(other => this.person(other)));
    for (const other of others) await this.connect(person, other);
    const { at, vault, contacts } = person;
    const { key } = await derived!;
    // Their codes were told of long ago.
    const { items } = (await at.get('/api/contact-codes')).body;
    const invitationProgress = items.map(({ id }: { id: string }) => `done:${id}`);
    const current = { ...vault, contacts, invitationProgress };
    const { login, url } = at;
    // Their account has its copy: the app needn't make one as soon as it starts.
    const text = JSON.stringify(current);
    const copy = await at.post('/api/accounts/backup', { revision: 1, vault: await seal(text, { key, url, login }) });
    const digest = await accountCryptoModule().digest(text);
    const record = { login, url, salt: SALT, key, digest, ...copy.body };
    resetDevice();
    const app = await startApp();
    await app.commitRegistration(vault.identity, at.login, at.url, localValues(current, record));
    await fill?.(person, others);
    const { disk, ...rest } = copyOfDevice();
    // The hints for beginners would lie over what a test presses.
    disk.set(HINTS, JSON.stringify({ launches: 3, enabled: false }));
    for (const [other, messages] of Object.entries(histories)) {
      const path = `roda.history.v1:${at.key}:${(await this.person(other)).at.key}:vps-relay`;
      disk.set(path, writeLocalHistory(path, messages, vault.identity, randomBytes));
    }
    return { disk, ...rest };
  }

  async loginOf(name: string): Promise<string> {
    return (await this.person(name)).at.login;
  }

  private person(name: string): Promise<Person> {
    const known = this.known.get(name) ?? this.register(name);
    this.known.set(name, known);
    return known;
  }

  private async register(name: string): Promise<Person> {
    const at = new TestPerson(name, this.server);
    const { url, login, token } = at;
    const secretKey = Buffer.from(at.secretKey).toString('hex');
    const vault: AccountVault = {
      v: 1,
      identity: { publicKey: at.key, secretKey, historyKey: randomHex(64) },
      settings: createSettings(name, 'vps-relay'),
      contacts: [],
      invitationProgress: [],
      url,
      token,
    };
    derived ??= derivePassword(PASSWORD, SALT);
    const [{ key, proof }, confirmed] = await Promise.all([derived, at.confirmEmail(this.server)]);
    const sealed = await seal(JSON.stringify(vault), { key, url, login });
    const { status, body } = await at.create({ ...confirmed, salt: SALT, proof, vault: sealed });
    if (status !== 200) throw new Error(`${name} can't register: ${body.error}`);
    at.accountId = (await at.get('/api/contact-codes')).body.accountId;
    return { at, vault, contacts: [] };
  }

  private async connect(one: Person, other: Person): Promise<void> {
    if (one.contacts.some(({ publicKey }) => publicKey === other.at.key)) return;
    const pairEpoch = await connect(one.at, other.at);
    one.contacts.push(contactOf(other, pairEpoch));
    other.contacts.push(contactOf(one, pairEpoch));
  }
}

function contactOf({ at }: Person, pairEpoch: string): Contact {
  const { key: publicKey, name, accountId } = at;
  return { publicKey, name, nameIsCustom: false, pairEpoch, accountId, mode: 'vps-relay', favorite: false };
}

let modules: Promise<string> | undefined;
declare const storage: typeof import('@/native/stand-ins/blob-table') &
  typeof import('@/platform/key-value-store') &
  typeof import('@/platform/secrets');

/** Puts what is on a phone into the storage that a page has at `address`, where the app isn't open yet. */
export async function fillPhone(page: Page, address: URL, { disk, secrets, blobs }: DeviceContent): Promise<void> {
  modules ??= bundleModules(
    'storage',
    `export * from '@/native/stand-ins/blob-table';
     export * from '@/platform/key-value-store';
     export * from '@/platform/secrets';`,
  );
  const [code] = await Promise.all([modules, page.goto(new URL(BARE_PAGE.path, address).href)]);
  await page.evaluate(code);
  await page.evaluate(
    async ({ disk, secrets, blobs }) => {
      // The app has been open there.
      localStorage.setItem('rivu.had-profile', '1');
      for (const [key, text] of disk) await storage.keyValueStore.setItem(key, text);
      for (const [key, { value, access }] of secrets) await storage.secrets.set(key, value, access);
      for (const [name, text] of blobs) {
        const [namespace, key] = name.split(' ') as [BlobNamespace, string];
        await storage.blobTable.put(namespace, key, text);
      }
    },
    { disk: [...disk], secrets: [...secrets], blobs: [...blobs] },
  );
}
