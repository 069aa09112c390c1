import { createSerialQueue, type SerialQueue } from '@/basics/serial-queue';
import { createSingleFlight } from '@/basics/single-flight';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { SECURE_MESSAGING_REQUIRED } from '@/net/api/fence/secure-switches';
import { bindSecureMessagingPush } from '@/secure/lifecycle/push-binding';
import type { ReadySecureStatus } from '../coordinator/contracts';
import { type ChatLease, endChatLeases, leaseChats } from './chat-lease';
import { endpointKey, latestEndpoint } from './endpoint-registry';
import { readEngineStatus } from './engine-status';
import { endSession, secureMessagingSession } from './session';
import { sessionServices } from './session-services';
import { replayStaged } from './staged-replay';
import type { SecureFence } from './target';

/** `next` hasn't begun yet: whoever asks gets that one. */
type Passes = { readonly queue: SerialQueue; next?: Promise<void> | undefined };

const passes = new Map<string, Passes>();
/** One at a time for each profile. */
const upkeeps = createSingleFlight<void>();

/**
 * Exchanges with the relay what waits there and here. Whoever asks during a pass gets one more behind it, which all of them
 * share. Nobody waits for those behind that: where much is written, there is always another one.
 */
export function synchronizeSecureChats(owner: string): Promise<void> {
  const own: Passes = passes.get(owner) ?? { queue: createSerialQueue() };
  passes.set(owner, own);
  own.next ??= own.queue.run('', () => {
    own.next = undefined;
    return exchange(owner);
  });
  return own.next;
}

/** Receives first: making chats secure takes its time, and goes on beside it. */
async function exchange(owner: string): Promise<void> {
  const status = await readEngineStatus(owner);
  // So it is in the app, which then asks the server nothing.
  if (!SECURE_MESSAGING_REQUIRED && !hasSecureChats(status)) return;
  const isReceived = await receive(owner, status);
  const upkeep = upkeeps(owner, () => lookAfterChats(owner, status));
  if (isReceived) upkeep.catch(() => {});
  else await upkeep;
}

/** False without a secure chat: there is nothing to exchange. */
async function receive(owner: string, status: SecureMessagingStatus | null): Promise<boolean> {
  if (!hasSecureChats(status)) return false;
  const lease = leaseChats(owner);
  const { coordinator } = await lease.wait(secureMessagingSession(owner));
  for (const { room, contextKey } of status.fences) {
    const endpoint = latestEndpoint(endpointKey(owner, contextKey));
    if (endpoint) await lease.wait(replayStaged(owner, room, endpoint));
  }
  await lease.wait(coordinator.synchronize());
  return true;
}

async function lookAfterChats(owner: string, received: SecureMessagingStatus | null): Promise<void> {
  const lease = leaseChats(owner);
  try {
    if (SECURE_MESSAGING_REQUIRED) await lease.wait(sessionServices().prepareChats(owner));
  } finally {
    // A chat that can't become secure takes nothing from those that are.
    await lookAfterSecureChats(owner, lease, received);
  }
}

async function lookAfterSecureChats(
  owner: string,
  lease: ChatLease,
  received: SecureMessagingStatus | null,
): Promise<void> {
  const status = await lease.wait(readEngineStatus(owner));
  if (!hasSecureChats(status)) return;
  const isNew = ({ room }: SecureFence) => !received?.fences.some(fence => fence.room === room);
  if (status.fences.some(isNew)) await receive(owner, status);
  const { client } = await lease.wait(secureMessagingSession(owner));
  await sessionServices().flushRetirements(await lease.identity(), client);
  lease.check();
  await bindSecureMessagingPush(client, status.device.device);
}

function hasSecureChats(status: SecureMessagingStatus | null): status is ReadySecureStatus {
  return status?.ready === true && !status.legacyBlocked && status.fences.length > 0;
}

/** Ends what the profile's secure chats hold open. What still runs for them fails at its next step. */
export function closeSecureChats(owner: string): void {
  endChatLeases(owner);
  endSession(owner);
  passes.delete(owner);
}
