import { isRecord } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import { settlesWithin } from '@/basics/settles-within';
import { type Identity, validatePublicKey } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { t } from '@/core/i18n/language';
import { accountChanged } from '@/model/contacts/account-listeners';
import { listContacts } from '@/model/contacts/contact-list';
import { requireOpenProfile } from '@/model/contacts/open-profile';
import { forgetSharedHere } from '@/model/messages/shared-here';
import { accessClient, loadAccess } from '@/net/api/access/access-client';
import type { ServerClient } from '@/net/api/client/server-client';
import { keyValueStore } from '@/platform/key-value-store';
import type { Messenger } from './messenger';

export type BlockedContact = { readonly publicKey: string; readonly name: string };

const MOST_BLOCKED = 1000;
const LONGEST_STOP_MS = 4000;

const storageKey = ({ publicKey }: Identity) => `roda.blocked.v1:${publicKey}`;
const writes = createSerialQueue();

/** Whom the open profile has blocked, as the server said last. */
export async function readBlockedContacts(): Promise<BlockedContact[]> {
  return readStored(await getIdentity());
}

/** Stores the server's list of blocked keys with their names. An empty list, and no change, once `current` says no. */
export async function rememberBlockedContacts(
  peers: unknown,
  current: () => boolean = () => true,
): Promise<BlockedContact[]> {
  const keys = parseBlocklist(peers);
  return writes.run('', async () => {
    if (!current()) return [];
    const identity = await getIdentity();
    const stored = await readStored(identity);
    const known = keys.length > 0 ? [...(await listContacts()), ...stored] : [];
    if (!current()) return [];
    const blocked = keys.map(publicKey => {
      const name = known.find(contact => contact.publicKey === publicKey)?.name;
      return { publicKey, name: name ?? t('Контакт {0}', [publicKey.slice(0, 8)]) };
    });
    if (JSON.stringify(blocked) === JSON.stringify(stored)) return blocked;
    // Another phone may have blocked them, before their chats were read here.
    await forgetSharedHere(identity.publicKey, keys);
    requireOpenProfile(identity);
    await keyValueStore.setItem(storageKey(identity), encryptLocal(blocked, identity, random));
    accountChanged();
    return blocked;
  });
}

/** The server's list, or the stored one of a profile without a server. */
export async function refreshBlockedContacts(): Promise<BlockedContact[]> {
  return (await askServer(client => client.blocklist())) ?? readBlockedContacts();
}

/** Blocks a contact, or lets them write again. Hand the keys that it gives to the hub. */
export async function changeBlockedContact(publicKey: string, blocked: boolean): Promise<BlockedContact[]> {
  const list = await askServer(client => client.setBlocked(publicKey, blocked));
  if (!list) throw new Error('Сначала подключите профиль к серверу.');
  return list;
}

/** The same for somebody whose chat may be open. Who is let in again later doesn't follow the user by that. */
export async function setBlocked(hub: Messenger | undefined, peer: string, isBlocked: boolean): Promise<void> {
  if (hub?.calls.isWith(peer)) throw new Error('Сначала завершите текущий звонок.');
  const dialog = hub?.dialogs.get(peer);
  if (isBlocked && dialog?.initialized) {
    const { locations } = dialog.conversation;
    await locations.stopAll();
    // A block closes the chat: whoever hasn't heard of the stop by then sees the place as shared for hours.
    await settlesWithin(locations.flushLocations(), LONGEST_STOP_MS);
  }
  const blocked = await changeBlockedContact(peer, isBlocked);
  hub?.applyBlocklist(blocked.map(({ publicKey }) => publicKey));
}

export const blockedContactsOperations = {
  /** The set stays the same object while nothing in it changes. Whether it did. */
  replaceBlocklist(this: Messenger, blocked: ReadonlySet<string>): boolean {
    if (blocked.size === this.blocked.size && [...blocked].every(key => this.blocked.has(key))) return false;
    this.blocked = blocked;
    return true;
  },

  /** Takes a new list of blocked keys, and closes their chats. */
  applyBlocklist(this: Messenger, keys: readonly string[]): void {
    if (keys.some(peer => this.calls.isWith(peer))) throw new Error('Сначала завершите текущий звонок.');
    const isNew = this.replaceBlocklist(new Set(keys));
    const dropped = keys.filter(peer => this.removal.removePeerState(peer));
    if (!isNew && dropped.length === 0) return;
    this.emit();
    this.wake();
  },
};

async function readStored(identity: Identity): Promise<BlockedContact[]> {
  const stored = await keyValueStore.getItem(storageKey(identity));
  const list = stored === null ? [] : decryptLocal(stored, identity);
  if (!Array.isArray(list) || !list.every(isBlockedContact)) throw new Error('Не удалось прочитать чёрный список.');
  return list;
}

function isBlockedContact(value: unknown): value is BlockedContact {
  return (
    isRecord(value) &&
    validatePublicKey(value.publicKey as string) === value.publicKey &&
    typeof value.name === 'string'
  );
}

function parseBlocklist(peers: unknown): string[] {
  const isList = Array.isArray(peers) && peers.length <= MOST_BLOCKED;
  if (!isList || !peers.every(key => validatePublicKey(key) === key)) {
    throw new Error('Сервер вернул неверный чёрный список.');
  }
  return peers;
}

/** Stores the list with which the server answers; nothing for a profile without a server. */
async function askServer(ask: (client: ServerClient) => Promise<unknown>): Promise<BlockedContact[] | undefined> {
  const identity = await getIdentity();
  const access = await loadAccess();
  if (!access) return undefined;
  const client = await accessClient(access.url, 'vps-relay');
  try {
    const reply = await ask(client);
    return await rememberBlockedContacts(isRecord(reply) ? reply.peers : undefined, () => {
      // Another profile has a list of its own.
      requireOpenProfile(identity);
      return true;
    });
  } finally {
    client.close();
  }
}
