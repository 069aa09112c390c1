/*
 * Checks the vault from snapshot through seal and unseal to readVault: what is left out when room
 * is short, which size is still accepted, and what is refused on opening. The tests that need a
 * whole profile register an account first and read its record back for the key, address and login.
 * Sealing limits and the search through the server's addresses are tested with plain values.
 */
import { expect, test } from 'vitest';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { invitationProgressKey } from '@/core/crypto/profile/stored-keys';
import { saveContact } from '@/model/contacts/contact-list';
import type { Contact } from '@/model/contacts/contact-record';
import { loadSettings } from '@/model/contacts/own-profile/settings';
import { keyValueStore } from '@/platform/key-value-store';
import { accountServerBeforeEach, register } from '../account.fixture';
import { readAccount } from './account-record';
import { openAccountVault, readVault, seal, snapshot, unseal } from './vault';

const server = accountServerBeforeEach();
/**
 * About 30,000 bytes in the vault's JSON: one picture stays below the 64,000 that snapshot allows,
 * while three, at about 90,000, make it drop them all.
 */
const picture = `data:image/png;base64,${'A'.repeat(30_000)}`;
/**
 * The key comes from the first letter alone, so contacts in one test need names that begin
 * differently.
 */
const contact = (name: string, changes: Partial<Contact> = {}): Contact => ({
  publicKey: name.codePointAt(0)!.toString(16).padStart(64, '0'),
  name,
  mode: 'vps-relay',
  ...changes,
});

test('published pictures travel while there is room, those the user chose never', async () => {
  await register(server);
  const current = async () => snapshot((await loadSettings())!, (await readAccount())!.url);
  await saveContact(
    contact('Борис', { photo: picture, photoIsCustom: true, profilePhoto: picture, profilePhotoRevision: 1 }),
  );
  expect((await current()).contacts).toEqual([
    expect.objectContaining({ name: 'Борис', profilePhoto: picture, profilePhotoRevision: 1 }),
  ]);
  await saveContact(contact('Вера', { profilePhoto: picture, profilePhotoRevision: 1 }));
  await saveContact(contact('Глеб', { profilePhoto: picture, profilePhotoRevision: 1 }));
  const { contacts } = await current();
  expect(contacts.map(({ name }) => name).sort()).toEqual(['Борис', 'Вера', 'Глеб']);
  // Without its first letter the pattern finds both photo and profilePhoto. The revision has a
  // longer member name that this would miss, so it is checked separately.
  expect(JSON.stringify(contacts)).not.toContain('hoto":');
  expect(JSON.stringify(contacts)).not.toContain('profilePhotoRevision');
});

test('codes that were acted on in years leave room for the contacts', async () => {
  await register(server);
  const identity = await getIdentity();
  // With quotes and comma each entry takes 40 bytes, 80,000 in all. Snapshot therefore keeps the
  // last 200, about 8,000 bytes; uncut, the list would make seal throw.
  const progress = Array.from({ length: 2000 }, (_, code) => `done:${code.toString(16).padStart(32, '0')}`);
  await keyValueStore.setItem(invitationProgressKey(identity.publicKey), encryptLocal(progress, identity, random));
  const account = (await readAccount())!;
  const vault = await snapshot((await loadSettings())!, account.url);
  expect(vault.invitationProgress.at(-1)).toBe(progress.at(-1));
  await seal(JSON.stringify(vault), account);
});

test('a vault opens only for its account, and only whole', async () => {
  await register(server);
  const account = (await readAccount())!;
  const { url } = account;
  const { publicKey } = await getIdentity();
  const vault = await snapshot((await loadSettings())!, url);
  const sealed = await seal(JSON.stringify(vault), account);
  expect(readVault(await unseal(sealed, account), publicKey, url)).toEqual(vault);

  const unopened = 'Не удалось открыть сохранённые контакты. Данные на телефоне не изменены.';
  await expect(unseal(sealed, { ...account, login: 'boris' })).rejects.toThrow(unopened);
  await expect(unseal(sealed, { ...account, key: 'f'.repeat(64) })).rejects.toThrow(unopened);
  // The form of the iv is checked before anything is decrypted, hence a different message from
  // that for a wrong key or login.
  await expect(unseal({ ...sealed, iv: sealed.iv.toUpperCase() }, account)).rejects.toThrow(
    'Копия аккаунта повреждена.',
  );

  const foreign = 'Копия не соответствует аккаунту. Данные не заменены.';
  const refused: [string, string, string][] = [
    [JSON.stringify(vault), 'b'.repeat(64), url],
    [JSON.stringify(vault), publicKey, 'https://rivu.test'],
    [JSON.stringify({ ...vault, token: '' }), publicKey, url],
    [JSON.stringify(vault).slice(0, -1), publicKey, url],
  ];
  for (const [text, key, origin] of refused) expect(() => readVault(text, key, origin)).toThrow(foreign);
});

test('a vault that the server would refuse is not sealed', async () => {
  const owner = { key: 'a'.repeat(64), url: 'https://rivu.test', login: 'anna' };
  // The seal adds 16 bytes.
  expect((await seal('x'.repeat(65_001 - 16), owner)).ciphertext).toHaveLength(86_668);
  // Base64 turns every three bytes begun into four characters: 65,001 bytes give 86,668, exactly
  // the limit, and one byte more gives 86,672.
  await expect(seal('x'.repeat(65_002 - 16), owner)).rejects.toThrow('Список слишком большой');
});

test('what was sealed under one address of the server opens when another is asked', async () => {
  const origins = ['https://192.0.2.1', 'https://rivu.test', 'https://page.test'];
  const openAt = (right: string) => async (origin: string) => {
    if (origin !== right) throw new Error(`not at ${origin}`);
    return 'open';
  };
  const [ip, domain, page] = origins as [string, string, string];
  for (const [asked, right] of [
    [ip, ip],
    [ip, domain],
    [domain, ip],
    [page, domain],
  ] as const) {
    expect(await openAccountVault(asked, openAt(right), origins)).toEqual({ origin: right, value: 'open' });
  }
  // An address outside the list is tried alone. Had the others been tried too, the first of them
  // would have opened it.
  const strange = 'https://elsewhere.test';
  await expect(openAccountVault(strange, openAt(ip), origins)).rejects.toThrow(`not at ${strange}`);
});
