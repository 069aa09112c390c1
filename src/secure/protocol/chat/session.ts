/*
 * Opens and shares one messaging session for each owner: an engine-backed coordinator joined to
 * the relay of a server client. A caller finds the promise in `sessions` or starts `open`, which
 * takes the identity, waits for the engine, loads the access data and then connects. The map holds
 * promises, not finished sessions, so callers that come during the opening get the same one.
 * `provideSecureSessions` must have run before, or the opening fails.
 */
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { accessClient, loadAccess } from '@/net/api/access/access-client';
import type { ServerClient } from '@/net/api/client/server-client';
import { SecureConversationCoordinator } from '../coordinator/coordinator';
import { readySecureMessaging, secureMessaging } from '../engine/bridge';
import { createArchiveHooks } from './archive-hooks';
import { leaseChats } from './chat-lease';
import { repeatLostRequests } from './lost-requests';
import { sessionServices } from './session-services';

/** What the secure chats of an open profile share. */
export type SecureMessagingSession = {
  readonly owner: string;
  readonly client: ServerClient;
  readonly coordinator: SecureConversationCoordinator;
  status(): Promise<SecureMessagingStatus | null>;
  close(): void;
};

const sessions = new Map<string, Promise<SecureMessagingSession>>();

/** The owner's session. Callers at the same time share one, and after a failure the next one begins anew. */
export function secureMessagingSession(owner: string): Promise<SecureMessagingSession> {
  const held = sessions.get(owner);
  // The identity is asked for again although the session exists: if the lease refuses it, the
  // caller gets that error and not the held session.
  if (held)
    return leaseChats(owner)
      .identity()
      .then(() => held);
  const forget = () => {
    // A late failure or close of an older session must not remove the newer one that has taken its
    // place, hence the comparison.
    if (sessions.get(owner) === opening) sessions.delete(owner);
  };
  const opening = open(owner, forget);
  sessions.set(owner, opening);
  opening.catch(forget);
  return opening;
}

async function open(owner: string, forget: () => void): Promise<SecureMessagingSession> {
  const { beforeMigration, flushRetirements } = sessionServices();
  const lease = leaseChats(owner);
  const identity = await lease.identity();
  await lease.wait(readySecureMessaging());
  const access = await lease.wait(loadAccess());
  if (!access) throw new Error('Подключение к серверу не настроено.');
  const client = await accessClient(access.url, 'vps-relay');
  try {
    // `accessClient` isn't awaited through the lease, so the lease is checked here. Until the
    // session is returned nobody else can close the client, so a failure closes it.
    lease.check();
    client.bindOutboundOwner(owner);
    repeatLostRequests(client);
  } catch (error) {
    client.close();
    throw error;
  }
  const relay = client.secureMessagingRelay();
  const coordinator = new SecureConversationCoordinator(
    owner,
    secureMessaging,
    {
      ...relay,
      // Stands after the spread to replace the relay's own `register`. When the flush fails, the
      // card isn't sent.
      async register(card) {
        await flushRetirements(identity, client);
        return relay.register(card);
      },
    },
    { ...createArchiveHooks(owner), beforeMigration: context => beforeMigration(owner, context) },
  );
  return {
    owner,
    client,
    coordinator,
    status: () => secureMessaging.status(owner),
    close() {
      coordinator.close();
      client.close();
      forget();
    },
  };
}

/** Waits for nothing: what still runs ends at its next step. */
export function endSession(owner: string): void {
  // Removed from the map before it is closed, so the next caller opens a new session. One that is
  // still opening is closed as soon as it is there; one that failed has nothing to close.
  const held = sessions.get(owner);
  sessions.delete(owner);
  held?.then(session => session.close()).catch(() => {});
}
