/*
 * Sets up a hub against a real server in the test's process, with friends who are registered there
 * and paired with this device. A test takes what connectedHub returns, starts the hub itself,
 * waits with settled, and lets a Friend seal and post envelopes as another device would. The order
 * of the setup matters: identity, stored access, pairing and saved contacts come before the hub is
 * made.
 */
import { expect, onTestFinished, vi } from 'vitest';
import { hex, unhex } from '@/core/crypto/codecs';
import { resetDevice, sealed } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { type PeerPacketType, type SealedBox, seal } from '@/core/crypto/sealed-packets';
import { type SharedContact, saveSharedContact } from '@/model/contacts/contact-list';
import { accessClient } from '@/net/api/access/access-client';
import { deviceTokenKey } from '@/net/api/access/device-token';
import { quickenTime } from '@/net/test-server/quick-time';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import { type ServerSettings, startServer } from '../../../../server/start';
import { randomHex, registeredPerson, type TestPerson } from '../../../../server/testing/test-person';
import type { Dialog } from '../messenger/dialog';
import { Messenger } from '../messenger/messenger';

/** This device, with a hub that is still to be started, and friends who write to it from elsewhere. All goes with the test. */
export async function connectedHub(names: readonly string[], settings: ServerSettings = {}) {
  // How often it asks, and what it takes for slow, must not depend on how busy the machine is.
  quickenTime(1);
  resetDevice();
  await nativeProfile.initialize();
  const server = await startServer({ development: true, log: () => {}, ...settings });
  const identity = await getIdentity();
  // Registered with the secret key of this device, so that the server's account and the local
  // identity are the same person.
  const me = await registeredPerson('Anna', server, unhex(identity.secretKey));
  await keyValueStore.setItem(`roda.server-access.v1:${me.key}`, sealed({ url: server.url }, identity));
  await keyValueStore.setItem(deviceTokenKey(identity, server.url), sealed(me.token, identity));

  // Serves the pairing alone and is closed before the hub is made.
  const client = await accessClient(server.url, 'vps-relay');
  const friends: Friend[] = [];
  for (const name of names) {
    const person = await registeredPerson(name, server);
    // This device makes a code and the friend claims it. The reply names the pairing's epoch,
    // which the friend has to put on each envelope.
    const { code } = (await client.createContactCode(randomHex(32), 'Anna')) as { code: string };
    const { peer } = (await person.post('/api/contact-codes/claim', { code, name, automatic: true })).body;
    friends.push(new Friend(person, me.key, peer.pairEpoch));
  }
  const { items } = (await client.contactCodes()) as { items: { peer: SharedContact }[] };
  for (const { peer } of items) await saveSharedContact(peer);
  client.close();
  const [changed, sound] = [vi.fn(), vi.fn()];
  const hub = new Messenger(changed, sound);
  // The hub closes before the server, so that it isn't left polling one that is gone.
  onTestFinished(async () => {
    hub.close();
    await server.close();
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });
  return { server, me, friends, changed, sound, hub };
}

/** Resolves when all chats are loaded, and the loop has nothing left to do. */
export async function settled(hub: Messenger): Promise<void> {
  // Tries again until all three checks hold in the same pass. A hub without chats passes the first
  // one, since there is nothing to load.
  await vi.waitFor(() => {
    expect([...hub.dialogs.values()].every(({ initialized }) => initialized)).toBe(true);
    expect(hub).toMatchObject({ eventsReady: true, pollWork: undefined });
    expect(hub.histories.hydrateDialogs()).toBeUndefined();
  });
}

/**
 * Somebody who writes from outside the hub: holds the keys, the recipient and the epoch of one
 * pairing, and the time of the last packet.
 */
export class Friend {
  readonly key: string;
  private lastTime = 0;
  constructor(
    readonly person: TestPerson,
    private readonly owner: string,
    private readonly pairEpoch: string,
  ) {
    this.key = person.key;
  }

  /** Gives the id of the message. */
  write(text: string): Promise<string> {
    return this.send('text', { text });
  }

  /**
   * The type is sealed inside the packet, while the kind stands openly on the envelope and picks
   * the lane. Neither follows from the other, so a packet for a call needs "signal" passed as
   * well.
   */
  async send(type: PeerPacketType, data: object, kind: 'message' | 'signal' = 'message'): Promise<string> {
    const { key: from, owner: to, person } = this;
    const identity = { publicKey: from, secretKey: hex(person.secretKey), historyKey: '' };
    const id = randomHex(32);
    // Nobody writes twice in the same moment.
    const time = Math.max(Date.now(), this.lastTime + 1);
    // Keeps the times of one friend strictly rising: two packets written at 1000 get 1000 and
    // 1001, so their order is clear.
    this.lastTime = time;
    const packet = { v: 1, id, from, to, mode: 'vps-relay', time, type, data: { ...data } } as const;
    await this.post(id, seal(packet, identity, randomBytes), kind);
    return id;
  }

  /**
   * Apart from send, so that a test can post a box it has sealed or altered itself, or the same id
   * once more.
   */
  async post(id: string, box: SealedBox, kind: 'message' | 'signal' = 'message'): Promise<void> {
    const envelope = { recipient: this.owner, pairEpoch: this.pairEpoch, id, kind, contentType: 'text', ...box };
    const { status, body } = await this.person.post('/api/envelope', envelope);
    // A refused envelope fails the test here, not later as a message that doesn't arrive.
    if (status !== 200) throw new Error(body.error);
  }

  /** What the user sees of this friend's messages. */
  texts(hub: Messenger): string[] {
    return hub.dialogs.get(this.key)?.messages.map(({ text }) => text) ?? [];
  }

  /**
   * For a friend whose chat the hub already holds; before that, texts gives an empty list, but
   * here there is no dialog to return.
   */
  dialog(hub: Messenger): Dialog {
    return hub.dialogs.get(this.key)!;
  }
}
