/*
 * Turns what the coordinator reports for one profile into work on its chats and journals. Each
 * hook takes a lease first and checks it after waiting, so it fails when the profile was changed
 * or closed meanwhile. News for a room goes through `endpointOf`, which replays staged messages to
 * an open chat before anything newer reaches it. Without an open chat, the journals and the staged
 * archive keep the news.
 */
import { hasPendingPersonalWithdrawal } from '@/model/messages/withdrawal-markers';
import { isOwnSecureStoryPublication } from '@/secure/lifecycle/stories/archive';
import type { SecureCoordinatorArchive } from '../coordinator/contracts';
import { type ChatLease, leaseChats } from './chat-lease';
import { deliver, failureOf } from './delivery';
import { endpointKey, latestEndpoint } from './endpoint-registry';
import { readEngineStatus } from './engine-status';
import { deliveryFailures, recoveryArchive, stagedArchive } from './journals';
import type { SecureChatEndpoint, SecureDeliveryFailure } from './received-message';
import { replayStaged } from './staged-replay';
import { chatFailure } from './target';

/** Carries what the coordinator receives, and what becomes of own messages, to the chats of a profile. */
export function createArchiveHooks(owner: string): Omit<SecureCoordinatorArchive, 'beforeMigration'> {
  return {
    async save(entry) {
      const lease = leaseChats(owner);
      const endpoint = await endpointOf(owner, lease, entry.message.conversation);
      // `deliver` gets the check as well, because `wait` looks at the lease only after the whole
      // delivery, too late for the steps within it.
      await lease.wait(deliver(owner, entry, endpoint, lease.check));
    },

    async published(id, room, seq) {
      const lease = leaseChats(owner);
      // A confirmation that belongs to an own status ends here, since no chat has a message for
      // it.
      if (await lease.wait(isOwnSecureStoryPublication(owner, room, id))) return;
      const status = await lease.wait(readEngineStatus(owner));
      const device = status?.device?.device;
      // A message can't be both published and finally failed, so this stops before either is
      // passed on. `failureOf` leaves out `unpublished-expired`, so a message that was sent again
      // after that can still be confirmed.
      if (device && (await lease.wait(failureOf(owner, room, device, id)))) {
        throw new Error('Противоречивое подтверждение доставки. Сообщение сохранено.');
      }
      const endpoint = await endpointOf(owner, lease, room);
      if (endpoint) await endpoint.published?.(id, seq, lease.check);
      else await stagedArchive.published(owner, room, id, seq, lease.check);
      // The two calls above aren't wrapped in `wait`, so the lease is checked once more before the
      // hook counts as done.
      lease.check();
    },

    async failed({ reason, ...failure }) {
      const lease = leaseChats(owner);
      // An invitation that has expired takes no message along: it can still be sent with another one.
      if (reason === 'unpublished-expired') await lease.wait(deliveryFailures.save(owner, { ...failure, reason }));
      else await tellFailure(owner, lease, { ...failure, reason });
    },

    async recovery(record) {
      const lease = leaseChats(owner);
      await lease.wait(recoveryArchive.save(owner, record));
      const { kind, disposition, logicalId: id, room, oldQueueId: queueId, device } = record.receipt;
      // Every record is saved, but only a retired application message with an id is told to a
      // chat, as cancelled.
      if (kind === 'application' && disposition === 'retired' && id !== undefined) {
        await tellFailure(owner, lease, { room, id, queueId, device, reason: 'cancelled' });
      }
    },

    async personalWithdrawal(peer, id) {
      const lease = leaseChats(owner);
      const identity = await lease.identity();
      return lease.wait(hasPendingPersonalWithdrawal(identity, peer, id));
    },
  };
}

/** The chat of a room, once it has what waited for it; nothing while it isn't open. */
async function endpointOf(owner: string, lease: ChatLease, room: string): Promise<SecureChatEndpoint | undefined> {
  const status = await lease.wait(readEngineStatus(owner));
  const fence = status?.fences.find(known => known.room === room);
  // A room without a fence is an error, unlike a known room whose chat isn't open, for which the
  // result is `undefined`.
  if (!fence) throw chatFailure();
  const endpoint = latestEndpoint(endpointKey(owner, fence.contextKey));
  if (endpoint) await lease.wait(replayStaged(owner, room, endpoint));
  return endpoint;
}

/** Notes it first: a chat that isn't open meets it with its message. */
async function tellFailure(owner: string, lease: ChatLease, failure: SecureDeliveryFailure): Promise<void> {
  await lease.wait(deliveryFailures.save(owner, failure));
  const endpoint = await endpointOf(owner, lease, failure.room);
  await endpoint?.failed?.(failure, lease.check);
  lease.check();
}
