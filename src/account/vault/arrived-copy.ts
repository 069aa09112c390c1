import { isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { keptSettingsKey } from '@/core/crypto/profile/stored-keys';
import { parseSettings } from '@/core/formats/account-settings';
import { loadPairStates, pairState } from '@/core/storage/history/pair-state';
import { changeContacts, lastingContacts } from '@/model/contacts/contact-list';
import { type Contact, checkContacts } from '@/model/contacts/contact-record';
import { joinContacts } from '@/model/contacts/joined-contacts';
import { joinPhotoMark, loadOwnPhotoMark } from '@/model/contacts/own-profile/photo';
import { joinSettings } from '@/model/contacts/own-profile/settings';
import { keyValueStore } from '@/platform/key-value-store';
import { type AccountRecord, readAccount, storeAccount } from './account-record';
import { normalizeRecoveryKey } from './recovery-key';
import { type AccountVault, digestOf, openAccountVault, readVault, unseal } from './vault';

/** Opens the copy that the server gave, and makes it the account that the device knows, with all that is yet to be joined. */
export async function openCopy(
  reply: UnknownRecord,
  { login, url, key, salt }: Pick<AccountRecord, 'login' | 'url' | 'key' | 'salt'>,
): Promise<{ vault: AccountVault; record: AccountRecord }> {
  const opened = await openAccountVault(url, origin => unseal(reply.vault, { key, url: origin, login }));
  const vault = readVault(opened.value, reply.publicKey, opened.origin);
  // Stored, a revision that is none would make the account unreadable.
  if (!isIntegerWithin(reply.revision, 1)) throw wrongReply();
  const record: AccountRecord = {
    login,
    url: opened.origin,
    key,
    salt,
    revision: reply.revision,
    updated: isIntegerWithin(reply.updated, 0) ? reply.updated : 0,
    digest: await digestOf(vault),
    ...(vault.recoveryKey !== undefined && { recoveryKey: normalizeRecoveryKey(vault.recoveryKey) }),
    ...(vault.uploadIds && { uploadIds: vault.uploadIds }),
    arrived: { contacts: vault.contacts, settings: vault.settings, ...(vault.photo && { photo: vault.photo }) },
  };
  return { vault, record };
}

/**
 * Joins what the server's copy brought with what this device holds: both may have changed since they were the same. It can be
 * repeated when it was interrupted, and does nothing once it is done.
 */
export async function joinArrivedCopy(): Promise<void> {
  const account = await readAccount();
  if (!account?.arrived) return;
  const identity = await getIdentity();
  const { arrived, ...record } = account;
  await joinArrivedContacts(arrived.contacts, account.uploadIds, identity);

  const key = keptSettingsKey(identity.publicKey);
  const kept = await keyValueStore.getItem(key);
  const photoRevision = (await loadOwnPhotoMark(identity))?.revision;
  await joinSettings(
    [
      ...(kept === null ? [] : [{ settings: parseSettings(kept), photoRevision }]),
      { settings: arrived.settings, photoRevision: arrived.photo?.revision },
    ],
    photoRevision,
  );
  if (arrived.photo) await joinPhotoMark(arrived.photo, identity);
  await keyValueStore.removeItem(key);
  await storeAccount(record, identity);
}

async function joinArrivedContacts(
  arrived: readonly Contact[],
  uploadIds: readonly string[] | undefined,
  identity: Identity,
): Promise<void> {
  await loadPairStates(identity.publicKey);
  const held = await readCommonCopies(identity);
  // That broke off, and since then a sign-in may have brought another copy: whom it lacks may be here from the one before.
  const { lists, upload } = held.joining ? await joinWith(held.joining, held, identity) : held;
  // The server has taken it after all: what it lacks by now was taken away since.
  const isTaken = upload !== undefined && uploadIds?.includes(upload);
  const copies = { lists: isTaken ? lists.slice(-1) : lists, upload };
  await storeCommonCopies({ ...copies, joining: arrived }, identity);
  await joinWith(arrived, copies, identity);
}

/** Gives what the device and the server have in common then. */
async function joinWith(
  arrived: readonly Contact[],
  { lists, upload }: CommonCopies,
  identity: Identity,
): Promise<CommonCopies> {
  const isMetAnew = ({ publicKey, pairEpoch }: Contact) => {
    const state = pairState(identity.publicKey, publicKey);
    return state?.active === true && state.epoch !== pairEpoch;
  };
  const there = lastingContacts(identity, arrived);
  await changeContacts(identity, contacts => {
    const joined = joinContacts(lastingContacts(identity, contacts), there, lists, isMetAnew);
    return JSON.stringify(joined) === JSON.stringify(contacts) ? contacts : joined;
  });
  const copies = { lists: [arrived], upload };
  await storeCommonCopies(copies, identity);
  return copies;
}

/**
 * The contact lists that this device and the server had in common, the oldest first. They outlive a sign-out: by them the
 * next sign-in tells what is new on either side.
 */
export type CommonCopies = {
  lists: readonly (readonly Contact[])[];
  /** The last upload from here. Of two lists it is the later one, and its answer was lost. */
  upload?: string | undefined;
  /** A list of the server that the contacts here are being joined with. */
  joining?: readonly Contact[] | undefined;
};

export async function readCommonCopies(identity: Identity): Promise<CommonCopies> {
  const stored = await keyValueStore.getItem(copiesKey(identity.publicKey));
  const copies = stored === null ? [] : decryptLocal(stored, identity);
  // Earlier versions stored the lists alone.
  const { lists, upload, joining } = isRecord(copies) ? copies : { lists: copies };
  return {
    lists: Array.isArray(lists) ? lists.map(checkContacts) : [],
    upload: typeof upload === 'string' ? upload : undefined,
    joining: Array.isArray(joining) ? checkContacts(joining) : undefined,
  };
}

export async function storeCommonCopies({ lists, upload, joining }: CommonCopies, identity: Identity): Promise<void> {
  const copies = { lists: lists.map(withoutPictures), upload, joining: joining && withoutPictures(joining) };
  await keyValueStore.setItem(copiesKey(identity.publicKey), encryptLocal(copies, identity, random));
}

function withoutPictures(contacts: readonly Contact[]): Contact[] {
  return contacts.map(({ profilePhoto: _, profilePhotoRevision: __, ...contact }) => contact);
}

const copiesKey = (publicKey: string) => `roda.account-copies.v1:${publicKey}`;
