/*
 * Checks two recurring jobs of the secure messenger for needless work. The migration gate runs
 * over many stored histories, against reading and opening each of them twice. Then the look after
 * the chats runs on a phone with few and with many contacts, against the two requests it is
 * allowed. The histories lie in the storage of a signed-in device, while the second part has a
 * server and phones of its own.
 */
import { signedInDevice } from '@/core/crypto/profile/device.fixture';
import { readLocalHistory, writeLocalHistory } from '@/core/storage/history/history-envelope';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { randomBytes } from '@/platform/random';
import { AutomaticPhone, befriend } from '@/secure/lifecycle/automatic/automatic-phone.fixture';
import { assertSecureMigrationReady } from '@/secure/lifecycle/migration/gate';
import { secureMessaging } from '@/secure/protocol/engine/bridge';
import { startServer } from '../server/start';
import { randomHex, registeredPerson } from '../server/testing/test-person';
import { compare } from './compare';

const CHATS = 50;
const MESSAGES = 400;

const identity = await signedInDevice();
const owner = identity.publicKey;
const { instance, revision } = await secureMessaging.beginInstance(owner);
await secureMessaging.execute(owner, instance, revision, { op: 'new_device', account: owner });
const histories = Array.from({ length: CHATS }, () => `roda.history.v1:${owner}:${randomHex(64)}:vps-relay`);
for (const key of histories) {
  const messages = Array.from({ length: MESSAGES }, (_, at) => ({
    ...{ id: randomHex(32), from: at % 2 ? 'me' : 'peer', status: 'delivered', time: 1_800_000_000_000 + at },
    text: 'See you tomorrow at the station, then.',
  }));
  await socialLetterStorage.change(key, () => writeLocalHistory(key, messages, identity, randomBytes));
}

await compare(`the gate over ${CHATS} chats, against reading and opening them twice`, {
  wanted: 1 / 1.5,
  async baseline() {
    // The list stands here twice, so 50 chats make 100 reads.
    for (const key of [...histories, ...histories]) {
      readLocalHistory(key, (await socialLetterStorage.get(key))!, identity);
    }
  },
  candidate: () => assertSecureMigrationReady(owner),
});

const server = await startServer({ development: true, hasSecureRelay: true, log: () => {} });
const phone = new AutomaticPhone(await registeredPerson('anna', server));
for (const name of ['boris', 'clara']) {
  await befriend(phone, new AutomaticPhone(await registeredPerson(name, server)));
}
// A first run before the clock starts: the measured ones must get by with exactly two requests.
await phone.chats.run();
for (const contacts of [2, 200]) {
  const [known] = phone.contacts;
  // The list only grows, so the small count has to come first. Added contacts are copies of the
  // first one under random keys.
  while (phone.contacts.length < contacts) phone.contacts.push({ ...known!, publicKey: randomHex(64) });
  await compare(`a look after the chats with ${contacts} contacts, against its two requests`, {
    wanted: 1 / 1.5,
    async baseline() {
      const { device } = await phone.member();
      await phone.client.secureMessagingBootstrapInbox(device);
      await phone.relay.rooms(device);
    },
    async candidate() {
      // Empties the log so that the check below sees the requests of this run alone; one more, or
      // another order, throws.
      phone.requests.length = 0;
      await phone.chats.run();
      if (phone.requests.join() !== 'bootstrap/inbox,rooms') throw new Error(`Asked for ${phone.requests}`);
    },
  });
}
await server.close();
