import { isExactRecord } from '@/basics/record-checks';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { existingAccessClient, loadAccess } from '@/net/api/access/access-client';
import { serverOrigin } from '@/net/api/access/server-access';
import { type ChatRecovery, isUnusedChatRecovery } from '@/net/api/fence/unused-recovery';
import { secureMessaging } from '../engine/bridge';

/** The way to the profile's server, opened for one check. */
export type OrdinaryChatRecoveryAccess = {
  readonly origin: string;
  /** The server's answer, as it came. */
  check(): Promise<unknown>;
  close(): void;
};

export type OrdinaryChatRecoveryServices = {
  status(owner: string): Promise<unknown>;
  /** The server of the stored access; nothing without one. */
  currentOrigin(): Promise<string | undefined>;
  access(): Promise<OrdinaryChatRecoveryAccess | undefined>;
};

const MOST_SHARED_REQUESTS = 32;
const PROFILE_CHANGED = 'Профиль изменился. Откройте чат снова.';

/**
 * Decides whether a profile that is blocked by an untouched placeholder may write to ordinary chats: when its server says so,
 * and nothing has changed by the time it has. A failed request fails the check; it is no answer.
 */
export function createOrdinaryChatRecovery(services: OrdinaryChatRecoveryServices): ChatRecovery['allow'] {
  const requests = new Map<string, Promise<unknown>>();

  function ask(question: string, access: OrdinaryChatRecoveryAccess): Promise<unknown> {
    const running = requests.get(question);
    if (running !== undefined) return running;
    const request = access.check();
    if (requests.size >= MOST_SHARED_REQUESTS) return request;
    requests.set(question, request);
    const forget = () => void requests.delete(question);
    request.then(forget, forget);
    return request;
  }

  return async (owner, status, expectedOrigin) => {
    if (!isUnusedChatRecovery(owner, status)) return false;
    const { instance, revision } = status;
    const profile = leaseProfile(PROFILE_CHANGED);
    if ((await profile.identity()).publicKey !== owner) throw new Error(PROFILE_CHANGED);

    const access = await profile.wait(services.access());
    if (!access) return false;
    try {
      const { origin } = access;
      const isSameServer = async () => (await profile.wait(services.currentOrigin())) === origin;
      if (expectedOrigin !== undefined && expectedOrigin !== origin) return false;

      const question = JSON.stringify([owner, origin, instance, revision]);
      const permit = await profile.wait(ask(question, access));
      if (!isPermit(permit, owner) || !(await isSameServer())) return false;

      const latest = await profile.wait(services.status(owner));
      if (!(await isSameServer())) return false;
      return isUnusedChatRecovery(owner, latest) && latest.instance === instance && latest.revision === revision;
    } finally {
      access.close();
    }
  };
}

function isPermit(answer: unknown, owner: string): boolean {
  return (
    isExactRecord(answer, ['v', 'owner', 'ordinaryAllowed']) &&
    answer.v === 1 &&
    answer.owner === owner &&
    answer.ordinaryAllowed === true
  );
}

export async function readOrdinaryChatRecoveryOrigin(): Promise<string | undefined> {
  const access = await loadAccess();
  return access && serverOrigin(access.url);
}

/** The check of the app, by the stored access of the signed-in profile. */
export const allowUnusedChatRecovery: ChatRecovery['allow'] = createOrdinaryChatRecovery({
  status: secureMessaging.status,
  currentOrigin: readOrdinaryChatRecoveryOrigin,
  async access() {
    const stored = await loadAccess();
    if (!stored) return undefined;
    const client = await existingAccessClient(stored.url, 'vps-relay');
    return {
      origin: serverOrigin(stored.url),
      check: () => client.ordinaryMessagingStatus(),
      close: () => client.close(),
    };
  },
});
