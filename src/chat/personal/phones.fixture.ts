import { vi } from 'vitest';
import type { DeviceContent } from '@/core/crypto/profile/device.fixture';
import { freePort } from '@/net/test-server/free-port';
import { type RunningServer, type ServerSettings, startServer } from '../../../server/start';
import { randomHex } from '../../../server/testing/test-person';
import type { Dialog } from './messenger/dialog';
import type { Messenger } from './messenger/messenger';

export type Phone = Awaited<ReturnType<typeof startPhone>>;

/** A server of this process that can be killed and started again with what it knew. */
export async function restartableServer(folder: string, more: ServerSettings = {}) {
  const settings = { folder, port: await freePort(), development: true, log: () => {}, ...more };
  let server: RunningServer = await startServer(settings);
  return {
    url: server.url,
    codeFor: (email: string) => server.codeFor(email)!,
    close: () => server.close(),
    async start() {
      server = await startServer(settings);
    },
  };
}

export type PhoneServer = Awaited<ReturnType<typeof restartableServer>> & {
  /** What the apps of its phones hand in besides. */
  readonly provideMore?: () => Promise<void>;
};

/** A phone of its own, every module with state loaded anew for it, on which somebody new has registered. */
export async function newPhone(name: string, server: PhoneServer) {
  return startPhone(name, server);
}

/** Starts the app on a phone that has `content`. Only one phone may be starting at a time. */
export async function startPhone(name: string, server: PhoneServer, content?: DeviceContent) {
  vi.resetModules();
  vi.doMock('@/net/local-server', () => ({ localServer: server.url }));
  const { copyOfDevice, resetDevice } = await import('@/core/crypto/profile/device.fixture');
  const { keyValueStore } = await import('@/platform/key-value-store.memory');
  // biome-ignore lint/plugin: a whole phone has what the app hands in at its start
  const { provideServices } = await import('@/app/start/services');
  const { nativeProfile } = await import('@/core/crypto/profile/native-profile');
  const { attachMessengerRuntime } = await import('./messenger/messenger-runtime');
  const { provideMessengerSounds } = await import('../messenger-sounds');
  const { setBlocked } = await import('./messenger/blocked-contacts');
  const { clearChat } = await import('./changes/clear-chat');
  const contacts = await import('@/model/contacts/contact-list');
  const { ServerClient } = await import('@/net/api/client/server-client');

  provideServices();
  await server.provideMore?.();
  provideMessengerSounds({ message() {}, ring() {}, stopRinging() {}, stopMuted() {} });
  resetDevice(content);
  await nativeProfile.initialize();
  if (!content) await register(name, server);
  const { publicKey } = await nativeProfile.getIdentity();

  let hub: Messenger | undefined;
  let left: DeviceContent | undefined;
  let drawn = 0;
  let failure: string | undefined;
  const detach = attachMessengerRuntime(state => {
    hub = state.hub;
    failure = state.error;
    drawn += 1;
  });
  await vi.waitFor(() => {
    if (hub?.server !== 'online') throw new Error(`${name} does not get through. ${failure ?? ''}`);
    // A phone whose first replies get lost asks again every seven seconds.
  });

  const phone = {
    name,
    key: publicKey,
    store: keyValueStore,
    contacts,
    get hub(): Messenger {
      return hub!;
    },
    /** How often the hub has told of a change. */
    get drawn(): number {
      return drawn;
    },
    async dialog(other: { key: string }): Promise<Dialog> {
      return vi.waitFor(() => {
        const dialog = hub?.dialogs.get(other.key);
        if (!dialog?.initialized) throw new Error(`${name} has no open chat yet. ${dialog?.error ?? ''}`);
        return dialog;
      });
    },
    /** What the chat shows, oldest first. */
    async texts(other: { key: string }): Promise<string[]> {
      return (await phone.dialog(other)).messages.map(message => message.text);
    },
    /** Of the phone's own modules: those of a test would note it elsewhere. */
    clearChat,
    /** As the list of blocked people does it. */
    setBlocked: (other: { key: string }, isBlocked: boolean) => setBlocked(hub, other.key, isBlocked),
    /** Ends the app as a killed process would: nothing is written or sent any more. Gives what is left on the phone. */
    kill(): DeviceContent {
      if (left) return left;
      left = copyOfDevice();
      ServerClient.prototype.request = async () => {
        throw new Error('This app was killed.');
      };
      keyValueStore.beforeWrite = () => {
        throw new Error('This app was killed.');
      };
      detach();
      hub?.close();
      return left;
    },
    /** Ends the app after so many more writes, or when it has not come to them in a moment. */
    killAfter(writes: number): Promise<DeviceContent> {
      return new Promise(resolve => {
        const kill = () => resolve(phone.kill());
        const timer = setTimeout(kill, 300);
        let landed = 0;
        keyValueStore.beforeWrite = () => {
          if (landed++ < writes) return;
          clearTimeout(timer);
          kill();
          throw new Error('This app was killed.');
        };
      });
    },
  };
  return phone;
}

async function register(name: string, server: PhoneServer): Promise<void> {
  const { requestRegistrationEmail, verifyRegistrationEmail } = await import('@/account/service/confirmation');
  const { createAccount } = await import('@/account/session/registration');
  const login = `${name.toLowerCase()}-${randomHex(6)}`;
  const email = `${login}@example.org`;
  const { id } = await requestRegistrationEmail(login, email, undefined);
  const emailToken = await verifyRegistrationEmail(login, id, server.codeFor(email));
  await createAccount({ login, password: `the words of ${name}`, displayName: name, email, emailToken });
}

/** Makes two people each other's contacts. */
export async function connectPhones(one: Phone, other: Phone): Promise<void> {
  const { code } = (await one.hub.api!.createContactCode(randomHex(32), one.name)) as { code: string };
  await other.hub.api!.claimContactCode(code, other.name);
  for (const phone of [one, other]) {
    const { items } = (await phone.hub.api!.contactCodes()) as { items: { peer: never }[] };
    await phone.contacts.saveSharedContact(items.at(-1)!.peer);
    phone.hub.wake();
  }
}
