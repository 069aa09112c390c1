/*
 * Plays the phones of one person against a single test server and checks that what was changed on
 * them comes together. The first test drives three separately loaded apps through seeded random
 * moves, keeps its own model of what should have survived, and compares the two at the end. The
 * later tests replay single orders of events with one set of modules and swap the device beneath
 * it: `takePhone()` puts a new phone in hand and gives back the one held until then, and
 * `takePhone(phone)` takes that one up again. So a name such as `second` stands for a phone laid
 * aside, not the one in use.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { setPairState } from '@/core/storage/history/pair-state';
import { listContacts, saveContact, saveSharedContact } from '@/model/contacts/contact-list';
import type { Contact } from '@/model/contacts/contact-record';
import { reconcileContactRemovals } from '@/model/contacts/ended-pairings';
import { loadOwnProfilePhoto, saveOwnProfilePhoto } from '@/model/contacts/own-profile/photo';
import { loadSettings, saveSettings } from '@/model/contacts/own-profile/settings';
import { parseContactProfile, withProfile } from '@/model/contacts/published-profile';
import { localServer } from '@/net/local-server';
import { keyValueStore } from '@/platform/key-value-store';
import { accountServerBeforeEach, PASSWORD, register, takePhone } from '../account.fixture';
import { syncAccount } from '../vault/vault-sync';
import { signIn } from './sign-in';

const server = accountServerBeforeEach();
// The first test fakes `Date`. Were it to fail midway, the tests after it would run on its clock
// without this.
afterEach(() => void vi.useRealTimers());

/** The same numbers for the same seed. */
function dice(seed: number): (sides: number) => number {
  let state = seed;
  return sides => {
    // `Math.imul` keeps the low 32 bits of the product and `>>> 0` makes the sum unsigned, so the
    // quotient below stays under 1 and a roll lies between 0 and `sides - 1`. Seed 1 gives
    // 1,015,568,748 first, about 0.236 of the range: `roll(4)` would be 0 and `roll(12)` 2.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}

/** Of one point, as far as its header tells. */
const photo = (text: string) => {
  const picture = `\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\x01\0\0\0\x01${text}`;
  // Latin-1 writes one byte for a character. UTF-8 would turn `\x89` into two and spoil the PNG
  // signature.
  return `data:image/png;base64,${Buffer.from(picture, 'latin1').toString('base64')}`;
};

/** The app as another device has it: with modules of its own, and all that they remember. */
async function loadApp() {
  // Empties the module registry once, before the imports: they share their state with one another,
  // but not with another app or with this file.
  vi.resetModules();
  // Without this the app would get a server of its own. `doMock` isn't hoisted, so it must stand
  // before the imports that are to see it.
  vi.doMock('@/net/local-server', () => ({ localServer }));
  const fixture = await import('../account.fixture');
  fixture.prepareApp();
  return {
    ...fixture,
    ...(await import('@/core/crypto/profile/device.fixture')),
    ...(await import('@/core/crypto/profile/native-profile')),
    ...(await import('@/model/contacts/contact-list')),
    ...(await import('@/model/contacts/ended-pairings')),
    ...(await import('@/model/contacts/own-profile/photo')),
    ...(await import('@/model/contacts/own-profile/settings')),
    ...(await import('@/chat/personal/polling/profile-metadata')),
    ...(await import('../invitations/link-invitation')),
    ...(await import('../vault/vault-sync')),
    ...(await import('./deletion')),
    ...(await import('./sign-in')),
    ...(await import('./sign-out')),
  };
}

type App = Awaited<ReturnType<typeof loadApp>>;
/**
 * The model's view of one pairing. A new meeting gets a new `epoch`, while `revision` runs on
 * across epochs: met 1, removed 2, met again 3.
 */
type Pairing = { peer: string; epoch: string; active: boolean; revision: number };

/** A person with several devices, and what they have last typed and chosen on any of them. */
async function play(seed: number, apps: readonly App[]): Promise<void> {
  const roll = dice(seed);
  // An empty list gives `undefined` in spite of the `!`, as a roll of no sides is 0. Callers check
  // for it.
  const any = <Item>(items: readonly Item[]) => items[roll(items.length)]!;
  const { login } = await register(server);
  const { publicKey } = await getIdentity();
  const person = { name: 'Анна', photo: '' };
  const pairings = new Map<string, Pairing>();
  // By epoch and not by person: somebody met anew starts with a name alone and must not get back
  // the note from before.
  const details = new Map<string, Partial<Contact>>();
  // Photos given to contacts are expected on the app where they were chosen. They are checked at a
  // sign-in there and left out of the final comparison.
  const pictures = new Map(apps.map(app => [app, new Map<string, string>()]));
  /** How a contact sees them. */
  let shown: Contact = { publicKey, name: '?', nameIsCustom: false, mode: 'vps-relay' };
  // Numbers names, notes, photos, epochs and guest logins alike, so that a stale value can't pass
  // for a new one.
  let texts = 0;
  // The functions below read this variable when they run; assigning it moves them all to another
  // device.
  let app = apps[0]!;

  const enter = async () => {
    await app.signIn(login, PASSWORD);
    const contacts = await app.listContacts();
    for (const [epoch, picture] of pictures.get(app)!) {
      const contact = contacts.find(({ pairEpoch }) => pairEpoch === epoch);
      if (contact) expect(contact.photo).toBe(picture);
    }
  };
  /** The app may be killed at any write, and is started again. */
  const risk = async (work: () => Promise<unknown>) => {
    // Three rolls in four leave the work undisturbed. After the fourth nobody is told how far it
    // came, so the edits read the stored value back before the model takes it over.
    if (roll(4)) return void (await work());
    await app.withFailingWrite(roll(12), 'killed', work);
    await app.takePhone(app.copyOfDevice());
  };
  const tellContact = async () => {
    // The announcement hands its work to `backgroundWork`. The promise is caught here, so that
    // `shown` is up to date before the next step begins.
    let telling: Promise<void> | undefined;
    const conversation = {
      async announceProfile(profile: unknown) {
        shown = withProfile(shown, parseContactProfile(profile));
      },
    };
    const hub = {
      identity: await app.getIdentity(),
      dialogs: new Map([[boris, { initialized: true, contact: { publicKey: boris }, conversation }]]),
      presence: new Map(),
      backgroundWork: (_: string, work: () => Promise<void>) => {
        telling = work();
        return telling;
      },
    };
    new app.ProfileMetadata(hub as never).announceProfileMetadata();
    await telling;
  };
  /** What the app does with a network, in the order in which it comes to it. */
  const connect = async (fate: 'answered' | 'unanswered' = 'answered') => {
    // Only the upload may lose its answer; the other operations are answered throughout.
    server.fate = operation => (operation === 'backup' ? fate : 'answered');
    const steps = [
      () => app.reconcileContactRemovals([...pairings.values()]),
      () => app.hearOtherDevices().then(() => app.syncAccount()),
      tellContact,
    ];
    // Each pass takes one step out until none is left, from a random start. With `turn` 1 the sync
    // comes first, then the contact is told, then removals are reconciled; `turn` 0 keeps the
    // written order. A step that fails doesn't hold up the others.
    for (const turn = roll(3); steps.length; ) await steps.splice(turn % steps.length, 1)[0]!().catch(() => {});
    server.fate = () => 'answered';
  };
  const edit = async (member: 'name' | 'note' | 'photo') => {
    const contact = any(await app.listContacts());
    if (!contact) return;
    const text = member === 'photo' ? photo(`${++texts}`) : `${member} ${++texts}`;
    await risk(() => app.changeContact(contact.publicKey, { [member]: text }));
    const now = (await app.listContacts()).find(({ publicKey }) => publicKey === contact.publicKey);
    // The write may have been the one that was killed. Then the earlier text stays the expected
    // one.
    if (now?.[member] !== text) return;
    const known = member === 'photo' ? pictures.get(app)! : undefined;
    // A contact added by link is saved without an epoch, so the model's pairing has to supply it.
    const epoch = contact.pairEpoch ?? pairings.get(contact.publicKey)!.epoch;
    if (known) known.set(epoch, text);
    else details.set(epoch, { ...details.get(epoch), [member]: text });
  };
  const choosePhoto = async (chosen: string) => {
    const load = async () => app.loadOwnProfilePhoto(await app.getIdentity());
    const before = await load();
    await risk(() => app.saveOwnProfilePhoto(chosen, publicKey));
    // A revision that hasn't moved means that the save was lost, and the former photo remains
    // expected.
    if ((await load())?.revision !== before?.revision) person.photo = chosen;
  };

  /** Somebody new, or who was removed. */
  const meet = async () => {
    const gone = [...pairings.values()].filter(({ active }) => !active);
    // One roll in three looks for somebody who was removed. If there is nobody, a new person comes
    // after all.
    const known = roll(3) ? undefined : any(gone);
    const peer = known?.peer ?? (pairings.size + 1).toString(16).padStart(64, 'a');
    const name = `name ${++texts}`;
    const epoch = texts.toString(16).padStart(32, '0');
    // Recorded before the app connects, because `connect` hands these pairings over as the truth.
    // Removed people stay in the map, which keeps its size, and with it the next new key, growing.
    pairings.set(peer, { peer, epoch, active: true, revision: (known?.revision ?? 0) + 1 });
    details.set(epoch, { name });
    if (known || roll(2)) {
      await connect();
      await app.saveSharedContact({ publicKey: peer, name, pairEpoch: epoch });
    } else {
      await app.addLinkedContact({ publicKey: peer, name });
      await connect();
    }
  };

  // One is drawn at random in every turn, so a move that is listed twice comes up twice as often.
  const moves: (() => Promise<unknown>)[] = [
    meet,
    async () => {
      const contact = any(await app.listContacts());
      const pairing = contact && pairings.get(contact.publicKey);
      // This device may still show somebody under an epoch that has ended. Only a contact whose
      // epoch is the current one is removed.
      if (!pairing?.active || pairing.epoch !== contact?.pairEpoch) return;
      pairings.set(pairing.peer, { ...pairing, active: false, revision: pairing.revision + 1 });
      await risk(() => app.reconcileContactRemovals([...pairings.values()]));
    },
    () => edit('name'),
    () => edit('note'),
    () => edit('note'),
    () => edit('photo'),
    async () => {
      const displayName = `own ${++texts}`;
      await risk(() => app.saveSettings({ displayName, mode: 'vps-relay' }));
      if ((await app.loadSettings())?.displayName === displayName) person.name = displayName;
    },
    () => choosePhoto(photo(`own ${++texts}`)),
    () => choosePhoto(''),
    () => connect(),
    () => connect(),
    () => risk(connect),
    () => connect('unanswered'),
    enter,
    async () => {
      await app.signOutAccount();
      await enter();
    },
    async () => {
      // Another account comes to this device, and is deleted there.
      await app.signOutAccount();
      // The guest's deletion must spare what the owner left on the device: the `enter` that
      // follows expects the contact photos chosen here.
      await app.register(server, { login: `guest-${seed}-${++texts}` });
      await app.deleteOwnAccount(PASSWORD);
      await app.nativeProfile.finishDeletedProfile();
      await enter();
    },
    async () => {
      // Stays signed out until a later turn or the final rounds come back to this app.
      if (!roll(4)) await app.signOutAccount();
    },
  ];
  for (app of apps) {
    // The apps are used again for every seed, so each needs a new device to begin with.
    await app.takePhone();
    await enter();
  }
  for (let people = 0; people < 3; people++) await meet();
  for (let turn = 0; turn < 60; turn++) {
    if (!roll(3)) app = any(apps);
    if (app.nativeProfile.isSignedOut()) await enter();
    // `Date` stands still by itself. Moving it by 1 to 601 seconds gives successive moves
    // different times.
    vi.setSystemTime(Date.now() + 1000 + roll(600_000));
    await any(moves)();
  }

  let seen: unknown[] = [];
  // One round isn't enough: what the last app uploads reaches the first one only when that
  // connects again. Just the last round is compared.
  for (let round = 0; round < 3; round++) {
    seen = [];
    for (app of apps) {
      if (app.nativeProfile.isSignedOut()) await enter();
      await connect();
      const contacts = (await app.listContacts()).map(({ pairEpoch, name, note }) => ({ pairEpoch, name, note }));
      seen.push([
        (await app.loadSettings())?.displayName,
        contacts.sort((a, b) => (a.pairEpoch! < b.pairEpoch! ? -1 : 1)),
      ]);
    }
  }
  const active = [...pairings.values()].filter(pairing => pairing.active).map(({ epoch }) => epoch);
  // A contact without a note has no such member here and an undefined one in `seen`; `toEqual`
  // takes them as equal.
  const expected = [person.name, active.sort().map(pairEpoch => ({ pairEpoch, ...details.get(pairEpoch) }))];
  expect(seen).toEqual(apps.map(() => expected));
  expect({ name: shown.name, photo: shown.photo }).toEqual(person);
}

test('the devices of one person end alike, with what was typed last, whatever the order of changes, networks and sign-ins', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const apps = [await loadApp(), await loadApp(), await loadApp()];
  for (let seed = 1; seed <= 12; seed++) {
    await takePhone();
    await play(seed, apps).catch(error => {
      // The seed is all it takes to play a failed run again.
      throw new Error(`seed ${seed}`, { cause: error });
    });
  }
});

test('a new name reaches contacts who got the earlier one with a photo that the other phone sent', async () => {
  const { login } = await register(server);
  const { publicKey } = await getIdentity();
  const other = await takePhone();
  await signIn(login, PASSWORD);
  await saveSettings({ displayName: 'Аня', mode: 'vps-relay' });
  await syncAccount();

  await takePhone(other);
  await saveOwnProfilePhoto(photo('own'), publicKey);
  await signIn(login, PASSWORD);
  const { displayName, profileRevision } = (await loadSettings())!;
  expect(displayName).toBe('Аня');
  expect(profileRevision).toBeGreaterThan((await loadOwnProfilePhoto(await getIdentity()))!.revision);
});

const boris = 'b'.repeat(64);
const [before, anew] = ['1', '2'].map(digit => digit.repeat(32)) as [string, string];
const met = (pairEpoch: string) => ({ publicKey: boris, name: 'Борис', pairEpoch });
const paired = (epoch: string, active: boolean, revision: number) =>
  reconcileContactRemovals([{ peer: boris, epoch, active, revision }]);

/** An account with one contact, whose owner has just signed in on the second phone. */
async function twoPhonesWithBoris() {
  const { login } = await register(server);
  await paired(before, true, 1);
  await saveSharedContact(met(before));
  await syncAccount();
  const first = await takePhone();
  await signIn(login, PASSWORD);
  return { login, first };
}

/** The contact was removed, and is one again. */
async function meetAnew(): Promise<void> {
  await paired(before, false, 2);
  await paired(anew, true, 3);
  await saveSharedContact(met(anew));
}

test('somebody who was removed on one phone and met anew on the other is still there after the next sign-in', async () => {
  const { login, first } = await twoPhonesWithBoris();
  await saveContact({ publicKey: 'c'.repeat(64), name: 'Вера', mode: 'vps-relay' });
  await syncAccount();

  // Without a network, this one can't save its own.
  const second = await takePhone(first);
  await saveContact({ publicKey: 'd'.repeat(64), name: 'Глеб', mode: 'vps-relay' });
  server.fate = () => 'unsent';
  await expect(syncAccount()).rejects.toThrow('Нет ответа сервера.');
  server.fate = () => 'answered';

  const waiting = await takePhone(second);
  await paired(before, false, 2);
  await syncAccount();

  // The first phone again. The server's copy now lacks Борис, whom both sides had before, but the
  // pairing stored here has another epoch than that common copy.
  await takePhone(waiting);
  await meetAnew();
  await signIn(login, PASSWORD);
  expect((await listContacts()).map(({ name }) => name).sort()).toEqual(['Борис', 'Вера', 'Глеб']);
});

test('somebody whom the other phone has met anew stays in the account while this one has yet to hear of that', async () => {
  const { login, first } = await twoPhonesWithBoris();
  await meetAnew();
  await syncAccount();

  const second = await takePhone(first);
  await setPairState((await getIdentity()).publicKey, boris, {
    epoch: before,
    active: true,
    cleaned: true,
    revision: 1,
  });
  await signIn(login, PASSWORD);
  expect(await listContacts()).toEqual([]);
  await syncAccount();
  await takePhone(second);
  await paired(anew, true, 3);
  await saveContact({ publicKey: 'c'.repeat(64), name: 'Вера', mode: 'vps-relay' });
  // No expectation follows: the test asks that this upload isn't refused.
  await syncAccount();
});

/** The other phone has saved the contact from before, and this one, where they were met anew, has joined that with its own. */
async function metAnewAfterOtherPhone() {
  const { login } = await register(server);
  const first = await takePhone();
  await signIn(login, PASSWORD);
  await paired(before, true, 1);
  await saveSharedContact(met(before));
  await syncAccount();

  // Back to the phone that registered, which hasn't seen the contact saved under the earlier
  // epoch.
  const second = await takePhone(first);
  await meetAnew();
  await syncAccount();
  return { login, second };
}

test('somebody who was met anew stays with their chat when the other phone had saved them from before', async () => {
  await metAnewAfterOtherPhone();
  const history = `roda.history.v1:${(await getIdentity()).publicKey}:${boris}:vps-relay`;
  await keyValueStore.setItem(history, 'messages');
  // Hearing of the same pairing again must not pass for the end of the earlier one and take the
  // messages along.
  await paired(anew, true, 3);
  expect((await listContacts()).map(({ name }) => name)).toEqual(['Борис']);
  expect(await keyValueStore.getItem(history)).toBe('messages');
});

test('somebody who was met anew stays although the other phone saves their removal before this one has asked the server', async () => {
  const { login, second } = await metAnewAfterOtherPhone();

  const third = await takePhone(second);
  await paired(before, false, 2);
  await syncAccount();

  await takePhone(third);
  // Signing in comes before the pairings are heard, so the join has to rely on the pair state
  // stored on this phone.
  await signIn(login, PASSWORD);
  await paired(anew, true, 3);
  expect((await listContacts()).map(({ name }) => name)).toEqual(['Борис']);
});
