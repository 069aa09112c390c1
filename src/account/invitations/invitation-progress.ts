import { createListeners } from '@/basics/listeners';
import { createSerialQueue } from '@/basics/serial-queue';
import { type Identity, sameKeys } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { random } from '@/core/crypto/profile/native-profile';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { invitationProgressKey } from '@/core/crypto/profile/stored-keys';
import { accountChanged } from '@/model/contacts/account-listeners';
import { type SharedContact, saveSharedContact } from '@/model/contacts/contact-list';
import { hydrateTestingContacts } from '@/model/contacts/test-contacts';
import { keyValueStore } from '@/platform/key-value-store';
import { checkInvitationProgress } from '../vault/vault';
import type { ContactCodeItem } from './contact-code';

const PROFILE_CHANGED = 'Профиль изменился. Откройте его снова.';

type Caller = {
  /** The profile for which the list was asked. */
  identity?: Identity;
  /** False once the caller's profile has changed. */
  shouldProcess?: () => boolean;
};

/** What a code makes known, with the mark by which it is never told again. */
type News = { mark: string; text: string; name: string; added?: SharedContact };

const runs = createSerialQueue();
const notices = createListeners<[text: string, name?: string]>();

/**
 * Calls `listener` with a text to be translated and the name that it is about; a failure is about nobody. Gives back the
 * function that ends it.
 */
export const watchInvitationNotices = notices.add;
export const announceInvitation = notices.notify;

export const noticeOfAddition = 'Пользователь {0} успешно добавлен.';

/**
 * Makes contacts of the people behind accepted codes, once for each code, and tells who waits for one. All lists in the
 * process wait for each other. A card that can't be saved fails the run after the others, and is tried again with the next.
 */
export function processAccountInvitations(items: readonly ContactCodeItem[], caller: Caller = {}): Promise<void> {
  const profile = leaseProfile(PROFILE_CHANGED);
  const check = () => {
    profile.check();
    if (caller.shouldProcess?.() === false) throw new Error(PROFILE_CHANGED);
  };
  const isWanted = () => {
    try {
      check();
      return true;
    } catch {
      return false;
    }
  };

  return runs.run('', async () => {
    const identity = await profile.identity();
    check();
    if (caller.identity && !sameKeys(caller.identity, identity)) throw new Error(PROFILE_CHANGED);
    const key = invitationProgressKey(identity.publicKey);
    const stored = await keyValueStore.getItem(key);
    check();
    const marks = new Set(stored === null ? [] : checkInvitationProgress(decryptLocal(stored, identity)));

    const failures: unknown[] = [];
    const attempt = async (work: Promise<unknown>) => {
      const isDone = await work.then(
        () => true,
        failure => {
          failures.push(failure);
          return false;
        },
      );
      check();
      return isDone;
    };
    const peers = items.flatMap(({ peer }) => peer ?? []);
    await attempt(hydrateTestingContacts(peers, isWanted));
    for (const item of items) {
      const news = newsOf(item, marks);
      if (!news || marks.has(news.mark)) continue;
      if (news.added && !(await attempt(saveSharedContact(news.added, isWanted)))) continue;
      marks.add(news.mark);
      await keyValueStore.setItem(key, encryptLocal([...marks], identity, random));
      check();
      accountChanged();
      announceInvitation(news.text, news.name);
    }
    if (failures.length) throw failures[0];
  });
}

function newsOf(item: ContactCodeItem, marks: ReadonlySet<string>): News | undefined {
  const { id, state, peer, waitingPeer } = item;
  const done = `done:${id}`;
  if (state === 'accepted' && item.autoAccept && peer) {
    return { mark: done, text: noticeOfAddition, name: peer.name, added: peer };
  }
  if (state !== 'ready' || !item.outgoing || !waitingPeer || marks.has(done)) return undefined;
  return {
    mark: `ready:${id}:${waitingPeer.accountId}`,
    text: '{0} принял(а) приглашение и ожидает код.',
    name: waitingPeer.name,
  };
}
