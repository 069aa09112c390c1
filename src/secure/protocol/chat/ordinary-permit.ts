import { isExactRecord } from '@/basics/record-checks';
import { type Identity, sameKeys } from '@/core/crypto/identity';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { existingAccessClient, loadAccess } from '@/net/api/access/access-client';
import { serverOrigin } from '@/net/api/access/server-access';
import { requireSignedIn, watchSession } from '@/net/api/access/session';
import { type AuthTrace, measureMediaAuth } from '@/net/api/fence/auth-timing';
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
  /** Changes with the signed-in profile. */
  generation(): number;
  identity(): Promise<Identity>;
  status(owner: string): Promise<unknown>;
  /** The server of the stored access; nothing without one. */
  currentOrigin(): Promise<string | undefined>;
  access(): Promise<OrdinaryChatRecoveryAccess | undefined>;
};

const MOST_SHARED_REQUESTS = 32;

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

  return async (owner, status, expectedOrigin, trace?: AuthTrace) => {
    if (!isUnusedChatRecovery(owner, status)) return false;
    const { instance, revision } = status;
    const generation = services.generation();
    const readIdentity = () => measureMediaAuth(trace, 'auth-access', services.identity);
    const { secretKey, historyKey } = await readIdentity();
    const recheck = async () => {
      const now = await readIdentity();
      if (services.generation() !== generation || !sameKeys(now, { publicKey: owner, secretKey, historyKey })) {
        throw new Error('Профиль изменился. Откройте чат снова.');
      }
    };
    await recheck();

    const access = await measureMediaAuth(trace, 'auth-access', services.access);
    if (!access) return false;
    try {
      const { origin } = access;
      const isSameServer = async () =>
        (await measureMediaAuth(trace, 'auth-access', services.currentOrigin)) === origin;
      if (expectedOrigin !== undefined && expectedOrigin !== origin) return false;

      await recheck();
      const question = JSON.stringify([owner, origin, generation, instance, revision, secretKey, historyKey]);
      const permit = await measureMediaAuth(trace, 'auth-remote', () => ask(question, access));
      await recheck();
      if (!isPermit(permit, owner) || !(await isSameServer())) return false;

      await recheck();
      const latest = await measureMediaAuth(trace, 'auth-local', () => services.status(owner));
      await recheck();
      if (!(await isSameServer())) return false;
      await recheck();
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

let sessions = 0;
watchSession(() => {
  sessions += 1;
});

export async function readOrdinaryChatRecoveryOrigin(): Promise<string | undefined> {
  const access = await loadAccess();
  return access && serverOrigin(access.url);
}

/** The check of the app, by the stored access of the signed-in profile. */
export const allowUnusedChatRecovery: ChatRecovery['allow'] = createOrdinaryChatRecovery({
  generation: () => sessions,
  async identity() {
    requireSignedIn();
    const identity = await getIdentity();
    requireSignedIn();
    return identity;
  },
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
