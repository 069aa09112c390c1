import { isRecord } from '@/basics/record-checks';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { listContacts, type SharedContact, saveSharedContact } from '@/model/contacts/contact-list';
import { loadSettings } from '@/model/contacts/own-profile/settings';
import { accessClient, loadAccess } from '@/net/api/access/access-client';
import { statusOf } from '@/net/api/client/request-errors';

/** Makes the support a contact, and gives its public key. Without a connection the contact of an earlier time will do. */
export async function supportContact(): Promise<string> {
  const profile = leaseProfile();
  const access = await profile.wait(loadAccess());
  const settings = await profile.wait(loadSettings());
  if (!access || !settings) throw new Error('Войдите в аккаунт для обращения в поддержку.');
  try {
    const peer = await connect(access.url, settings.displayName);
    profile.check();
    if (peer) {
      await saveSharedContact(peer);
      return peer.publicKey;
    }
  } catch (failure) {
    // The server has answered, and said no.
    if ((statusOf(failure) ?? 500) < 500) throw failure;
    const known = (await profile.wait(listContacts())).find(({ service }) => service === 'support');
    if (known) return known.publicKey;
    throw new Error('Для первого обращения нужна связь с сервером. Попробуйте после подключения.');
  }
  throw new Error('Поддержка пока не настроена.');
}

async function connect(url: string, name: string): Promise<SharedContact | undefined> {
  const client = await accessClient(url, 'vps-relay');
  try {
    const reply = await client.connectSupport(name);
    // What it holds is checked where it is saved.
    return isRecord(reply) && isRecord(reply.peer) ? (reply.peer as SharedContact) : undefined;
  } finally {
    client.close();
  }
}
