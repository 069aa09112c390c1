import { messagePresenceVisible } from '@/android/reception/reception-state';
import { nativeSignalReceptionAllowed } from '@/android/reception/reception-work';
import { assertPairWritable } from '@/core/storage/history/pair-state';
import { findMessage } from '@/model/messages/history-merge';
import { nativeReceptionTrace } from '@/net/events/reception-trace';
import type { Dialog } from '../messenger/dialog';
import type { Messenger } from '../messenger/messenger';
import type { InboxEnvelope } from '../reception/inbox';
import { type Inbox, isSignal } from './inbox-read';
import { lookForNewcomers } from './newcomers';
import { blockedPeers } from './privacy-lists';
import { type ReceptionSnapshot, requireReception } from './reception-snapshot';

/** An acknowledgement for which nobody waits has reached the server by then. */
const ACKNOWLEDGING_MS = 2000;
const LONG = 2 ** 18;

/**
 * Gives an envelope to its chat when the earlier ones of the same sender are through. Resolves when that is done, or has
 * failed: then the envelope comes again. Nothing when there is no room for it.
 */
function deliverInboxEnvelope(
  hub: Messenger,
  dialog: Dialog,
  envelope: InboxEnvelope,
  snapshot?: ReceptionSnapshot,
): Promise<void> | undefined {
  const { sender, id, kind } = envelope;
  return hub.incoming.enqueue(sender, id, kind, async () => {
    if (isSignal(envelope) && !(await nativeSignalReceptionAllowed())) return;
    const isOpen = () =>
      !hub.closed && dialog.initialized && hub.dialogs.get(sender) === dialog && !hub.blocked.has(sender);
    if (!isOpen() || (snapshot && !hub.snapshotCurrent(snapshot))) return;

    nativeReceptionTrace('js-delivery');
    const wake = isSignal(envelope) ? undefined : hub.messagePush.current;
    const deferAck = (isCurrent: () => boolean) =>
      hub.incoming.deferSignalAck(sender, id, () => isOpen() && isPaired(hub, dialog) && isCurrent());
    // While somebody waits, the next message comes before the server has heard of this one. Otherwise the phone may sleep.
    // A long one isn't left there for the next reading: on a slow network that would take twice the time.
    const fastAck = wake !== undefined || (messagePresenceVisible() && envelope.ciphertext.length <= LONG);
    let isDone = false;
    const deliver = async () => {
      isDone = await dialog.conversation.inbox.receive(envelope, { deferAck, fastAck });
    };
    await (wake ? hub.messagePush.deliver(wake, envelope, isKnown(dialog, envelope), deliver) : deliver());
    if (!isDone) return;
    const isAcknowledged = !dialog.conversation.inbox.unconfirmed.has(id);
    hub.knownEnvelopes.settle(envelope, isAcknowledged ? 0 : ACKNOWLEDGING_MS);
  });
}

/** Resolves when the signals are dealt with. Messages take their time: nobody waits for those of somebody else. */
export async function deliverEnvelopes(
  hub: Messenger,
  inbox: Inbox,
  snapshot: ReceptionSnapshot | undefined,
): Promise<void> {
  const left = hub.knownEnvelopes.unsettled(inbox);
  lookForNewcomers(hub, left);
  const signals: (Promise<void> | undefined)[] = [];
  for (const envelope of left) {
    const dialog = hub.dialogs.get(envelope.sender);
    if (!dialog?.initialized) continue;
    const delivery = deliverInboxEnvelope(hub, dialog, envelope, snapshot);
    if (isSignal(envelope)) signals.push(delivery);
  }
  await Promise.all(signals);
  requireReception(hub, snapshot);
  await dropBlocked(hub, left);
}

/** What blocked people have sent before they were blocked is never opened. */
async function dropBlocked(hub: Messenger, envelopes: readonly InboxEnvelope[]): Promise<void> {
  const held = envelopes.filter(({ sender }) => hub.blocked.has(sender));
  if (held.length === 0) return;
  const peers = blockedPeers(await hub.api!.blocklist());
  const blocked = held.filter(({ sender }) => !Array.isArray(peers) || peers.includes(sender));
  // Another device of the user has let the others in again: what they wrote since is for their chats.
  if (blocked.length < held.length) hub.wake();
  if (blocked.length === 0) return;
  await hub.api!.ackBatch(blocked.map(({ sender, id }) => ({ sender, id })));
  for (const envelope of blocked) hub.knownEnvelopes.settle(envelope);
}

function isKnown({ messages }: Dialog, { id }: InboxEnvelope): boolean {
  return findMessage(messages, { id, from: 'peer' }) !== undefined;
}

/** Whether the pairing in which the chat was opened is still in force. */
function isPaired({ identity }: Messenger, { contact }: Dialog): boolean {
  assertPairWritable(identity!.publicKey, contact.publicKey, contact.pairEpoch);
  return true;
}
