import { canReceiveForegroundMessages, messagePresenceVisible } from '@/android/reception/reception-state';
import { nativeSignalReceptionAllowed } from '@/android/reception/reception-work';
import { sharedTime } from '@/basics/shared-time';
import { open, type PeerPacket } from '@/core/crypto/sealed-packets';
import { isStrictRtcPacket } from '@/net/api/fence/call-signal';
import { nativeReceptionTrace } from '@/net/events/reception-trace';
import type { Messenger } from '../messenger/messenger';
import type { InboxEnvelope } from '../reception/inbox';
import { SHORT } from './inbox-portion';
import { envelopeKey, isSignal, readInbox } from './inbox-read';
import type { Poll } from './reception-loop';
import { requireReception } from './reception-snapshot';

/** How long a call rings, and by how much the caller's clock may run ahead. */
const OLDEST_OFFER_MS = 45_000;
const CLOCK_TOLERANCE_MS = 90_000;

/**
 * Loads the chats whose envelopes can't wait until all histories are loaded in their turn: that of somebody who is
 * calling, and one whose messages are wanted now. The messages of the others stay at the server until then.
 */
export async function openUrgentDialogs(
  hub: Messenger,
  poll: Poll,
  envelopes: readonly InboxEnvelope[],
): Promise<void> {
  const waiting = envelopes.filter(({ sender }) => hub.dialogs.get(sender)?.initialized === false);
  for (const { sender } of waiting) hub.histories.pendingIncomingPeers.add(sender);
  if (waiting.length === 0) return;

  const loadable = waiting.filter(({ sender }) => hub.histories.mayLoad(hub.dialogs.get(sender)!));
  const caller = loadable.find(envelope => isSignal(envelope) && freshOffer(hub, envelope));
  if (caller && (await nativeSignalReceptionAllowed())) {
    requireReception(hub, poll.snapshot);
    nativeReceptionTrace('js-caller-history-start');
    const isOpen = await openDialog(hub, caller.sender);
    nativeReceptionTrace(`js-caller-history-${isOpen ? 'done' : 'failed'}`);
  }
  if (poll.snapshot || poll.hasOpenedChat || envelopes.some(isSignal)) return;
  const isAnyOpen = envelopes.some(({ sender }) => hub.dialogs.get(sender)?.initialized);
  const wanted = wantedSender(hub, loadable, isAnyOpen);
  if (wanted === undefined) return;
  poll.hasOpenedChat = true;
  await openDialog(hub, wanted);
}

/** A call can't wait until a recording has come on a slow network. */
export async function giveWayToCalls(hub: Messenger): Promise<void> {
  const { api, inboxPace, knownEnvelopes } = hub;
  if (!api || !inboxPace.endLongRead) return;
  // The long read may bring the offer first: the call is to be set up all the same.
  const { offered } = knownEnvelopes;
  const { envelopes } = await readInbox(api, undefined, SHORT);
  const news = envelopes.filter(envelope => isSignal(envelope) && !offered.has(envelopeKey(envelope)));
  // A contact who sends signals without a call would keep away whatever is long, without anybody hearing of them.
  if (news.some(envelope => hub.calls.isCalling || freshOffer(hub, envelope))) inboxPace.giveWay();
}

/**
 * A call rings only when the server still calls it on: that is asked while all else is, too. During a call nothing is opened for
 * that: its own signals come in numbers.
 */
export function askForCallers(hub: Messenger, envelopes: readonly InboxEnvelope[]): void {
  if (hub.calls.isCalling) return;
  for (const envelope of envelopes) {
    const offer = isSignal(envelope) ? freshOffer(hub, envelope) : undefined;
    if (offer) hub.dialogs.get(envelope.sender)!.conversation.calls.askStatus(String(offer.data.session));
  }
}

/** Whose messages somebody waits for: the phone, for the message that a push has announced, or the user. */
function wantedSender(hub: Messenger, loadable: readonly InboxEnvelope[], isAnyOpen: boolean): string | undefined {
  if (hub.calls.isCalling || !canReceiveForegroundMessages()) return undefined;
  const first = loadable[0]?.sender;
  if (hub.messagePush.current) return first;
  if (!messagePresenceVisible()) return undefined;
  const shown = hub.visiblePeer ?? hub.histories.requestedPeer;
  return loadable.find(({ sender }) => sender === shown)?.sender ?? (isAnyOpen ? undefined : first);
}

/** A history that can't be loaded holds up nobody else. */
async function openDialog(hub: Messenger, peer: string): Promise<boolean> {
  const dialog = hub.dialogs.get(peer);
  if (!dialog) return false;
  await hub.histories.initializeDialog(dialog).catch(() => {});
  if (dialog.initialized) hub.histories.pendingIncomingPeers.delete(peer);
  return dialog.initialized;
}

function freshOffer({ identity, dialogs }: Messenger, envelope: InboxEnvelope): PeerPacket | undefined {
  try {
    const packet = open(envelope, identity!, envelope.sender);
    const age = sharedTime() - packet.time;
    const isFresh =
      packet.type === 'offer' &&
      packet.id === envelope.id &&
      packet.mode === dialogs.get(envelope.sender)!.contact.mode &&
      age >= -CLOCK_TOLERANCE_MS &&
      age <= OLDEST_OFFER_MS &&
      isStrictRtcPacket(packet);
    return isFresh ? packet : undefined;
  } catch {
    return undefined;
  }
}
