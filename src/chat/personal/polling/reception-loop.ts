import { canReceiveForegroundMessages, messagePresenceVisible } from '@/android/reception/reception-state';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { nativeReceptionTrace } from '@/net/events/reception-trace';
import { synchronizeSecureChats } from '@/secure/protocol/chat/synchronizing';
import { tellEnds } from '../calls/untold-ends';
import type { Messenger } from '../messenger/messenger';
import type { InboxEnvelope } from '../reception/inbox';
import { inBackground } from './background-work';
import { deliverEnvelopes } from './inbox-delivery';
import { charactersOf, type Inbox, isCutShort, isSignal, readInboxAtPace } from './inbox-read';
import { needsFastPolling } from './poll-pauses';
import { isFresh, type ReceptionSnapshot, ReceptionSuperseded, requireReception } from './reception-snapshot';
import { forgetPresence, setServer } from './server-state';
import { traced } from './traced-step';
import { askForCallers, openUrgentDialogs } from './urgent-dialogs';

/** One run of the loop. */
export type Poll = {
  readonly snapshot: ReceptionSnapshot | undefined;
  readonly privacyRevision: number;
  read?: InboxRead;
  /** What was read has signals, which wait until the server knows that this device is there, and for nothing else. */
  hasSignals?: true;
  /** Which inbox revision the lists of removed and blocked contacts were read for. */
  refreshed?: number | undefined;
  hasOpenedChat?: true;
  hasSynchronized?: true;
};

type InboxRead = { readonly revision: number; readonly reply: Promise<Inbox> };

/**
 * The inbox is read so often without being asked to: where the server tells of news, while somebody looks at the app and while
 * nobody does; otherwise in an open chat, and else.
 */
const INBOX_MS = { announced: 7000, unseen: 60_000, chat: 1200, usual: 2500 };
/** Characters that may come with every reply for nothing. */
const MOST_REPEATED = 2 ** 18;

export const receptionLoopOperations = {
  /** One pass over everything that comes and goes. It never fails. */
  async runPoll(this: Messenger): Promise<void> {
    nativeReceptionTrace('js-poll-start');
    try {
      await receive(this, beginPoll(this));
    } catch (failure) {
      if (!this.closed) noteFailure(this, failure);
    }
    nativeReceptionTrace('js-poll-done');
  },

  inboxDue(this: Messenger): boolean {
    if (needsFastPolling(this)) return true;
    const elapsed = this.timetable.inboxAge;
    if (this.eventsReady) {
      const pause = messagePresenceVisible() ? INBOX_MS.announced : INBOX_MS.unseen;
      return elapsed >= Math.max(pause, this.knownEnvelopes.pause);
    }
    return elapsed >= (this.server === 'online' && visibleInboxPeer(this) ? INBOX_MS.chat : INBOX_MS.usual);
  },
};

/** Whose messages somebody looks at as they come. */
function visibleInboxPeer(hub: Messenger): string | undefined {
  const peer = hub.visiblePeer;
  if (peer === undefined || hub.blocked.has(peer) || !hub.dialogs.get(peer)?.initialized) return undefined;
  return hub.isForegroundChat(peer) ? peer : undefined;
}

function beginPoll(hub: Messenger): Poll {
  const prepared = hub.nextReception;
  hub.nextReception = undefined;
  const snapshot = prepared && isFresh(prepared) && hub.snapshotCurrent(prepared) ? prepared : undefined;
  const poll: Poll = { snapshot, privacyRevision: hub.timetable.privacyRevision };
  if (snapshot) {
    // What has come since it was read is for the next poll.
    if (snapshot.revision !== hub.timetable.inboxRevision) hub.timetable.askForPoll();
    setRead(
      hub,
      poll,
      snapshot.revision,
      snapshot.reads.then(({ inbox }) => inbox),
    );
  } else if (hub.inboxDue()) askForInbox(hub, poll);
  return poll;
}

/** Reads the inbox beside whatever else the poll does. */
function askForInbox(hub: Messenger, poll: Poll): void {
  const { api } = hub;
  const { inboxRevision } = hub.timetable;
  if (!api || poll.read?.revision === inboxRevision) return;
  setRead(
    hub,
    poll,
    inboxRevision,
    traced('inbox', () => readInboxAtPace(api, hub.inboxPace)),
  );
}

function setRead(hub: Messenger, poll: Poll, revision: number, reply: Promise<Inbox>): void {
  const noted = reply.then(inbox => {
    if (inbox.envelopes.some(isSignal)) poll.hasSignals = true;
    askForCallers(hub, inbox.envelopes);
    return inbox;
  });
  poll.read = { revision, reply: noted };
  // Whoever needs it hears of the failure.
  noted.catch(() => {});
}

async function receive(hub: Messenger, poll: Poll): Promise<void> {
  const isWoken = hub.timetable.isInboxWanted;
  if (poll.snapshot || !hub.api || hub.timetable.isHeartbeatDue) await refresh(hub, poll);
  if (!hub.api) return;
  synchronizeWhenWoken(hub, poll);
  flushChats(hub);
  inBackground(hub, 'call ends', () => tellEnds(hub));

  const { read } = poll;
  const inbox = await read?.reply;
  const { hasSignals = false } = poll;
  // Signals are taken only while the server knows that this device is there.
  if ((hasSignals && poll.refreshed === undefined) || hub.timetable.isHeartbeatDue) await refresh(hub, poll);
  const { presenceLease } = hub;
  if (inbox) await deliver(hub, poll, inbox, presenceLease);
  void hub.drainCandidateAcks();
  synchronize(hub, poll);
  if (read && inbox && (presenceLease || !hasSignals)) noteCompletion(hub, poll, read.revision, inbox);
  // The news may be that another device of the user has answered.
  if (isWoken && hub.calls.current?.phase === 'incoming') hub.system?.check();
}

function noteCompletion(hub: Messenger, { refreshed }: Poll, revision: number, inbox: Inbox): void {
  hub.timetable.noteInbox(revision);
  if (refreshed !== undefined) hub.timetable.noteReceived(Math.min(revision, refreshed));
  noteOffer(hub, inbox);
}

/** Asks who may write, and who is there. Messages don't wait for the second answer: signals do. */
async function refresh(hub: Messenger, poll: Poll): Promise<void> {
  let early: Promise<void> = Promise.resolve();
  const receiveMessages = () => {
    early = early.then(() => receiveEarly(hub, poll)).catch(() => {});
  };
  try {
    poll.refreshed = await hub.refreshPresence(() => {
      synchronizeWhenWoken(hub, poll);
      if (poll.snapshot) return;
      receiveMessages();
      hub.receiveMessagesNow = receiveMessages;
    }, poll.snapshot);
  } finally {
    hub.receiveMessagesNow = undefined;
  }
  await early;
  requireReception(hub, poll.snapshot);
}

async function receiveEarly(hub: Messenger, poll: Poll): Promise<void> {
  // The lists that were read may miss somebody who was removed or blocked since.
  if (hub.closed || hub.timetable.privacyRevision !== poll.privacyRevision) return;
  // What comes with a signal is taken in together with it. A further reading may take long on a slow network.
  if (poll.hasSignals) return;
  // During a call the news are being read for the next poll, and this one must end.
  if (!hub.nextReception && hub.inboxDue()) askForInbox(hub, poll);
  const inbox = await poll.read?.reply;
  if (inbox && !poll.hasSignals) await deliver(hub, poll, inbox, false);
}

async function deliver(hub: Messenger, poll: Poll, inbox: Inbox, withSignals: boolean): Promise<void> {
  const { envelopes } = inbox;
  requireReception(hub, poll.snapshot);
  await openUrgentDialogs(hub, poll, envelopes);
  requireReception(hub, poll.snapshot);
  const taken = withSignals ? envelopes : envelopes.filter(envelope => !isSignal(envelope));
  await deliverEnvelopes(hub, { ...inbox, envelopes: taken }, poll.snapshot);
}

/** Sends what waits in all chats. Each reports its failures by itself, and tries again at the next poll. */
function flushChats({ dialogs }: Messenger): void {
  for (const { conversation, initialized } of dialogs.values()) if (initialized) conversation.flush().catch(() => {});
}

/**
 * After a long absence more waits than one reply holds: the rest is asked for as soon as these are dealt with. What can't be
 * taken in stays at the server and comes with every reply: the more that is, the less often it is fetched for nothing.
 */
function noteOffer(hub: Messenger, { envelopes, isPart }: Inbox): void {
  const isMoreWaiting = isPart || isCutShort(envelopes);
  const repeated = hub.knownEnvelopes.noteOffer(envelopes, isMoreWaiting);
  // What waits for its chat to be loaded, or for the user to come back, isn't stuck.
  const isTried = ({ sender }: InboxEnvelope) => canReceiveForegroundMessages() && hub.dialogs.get(sender)?.initialized;
  const stuck = repeated.filter(isTried);
  const isNothingNew = stuck.length > 0 && stuck.length === envelopes.filter(isTried).length;
  const mayBringMore = hub.inboxPace.noteOffer(
    (isMoreWaiting && isNothingNew) || charactersOf(stuck) > MOST_REPEATED,
    hub.knownEnvelopes.pause,
  );
  // Where nothing was new, asking again at once would bring no more.
  if ((isMoreWaiting && repeated.length < envelopes.length) || mayBringMore) {
    void hub.incoming.drainMessages().then(() => hub.wakeInbox());
  }
}

function synchronizeWhenWoken(hub: Messenger, poll: Poll): void {
  if (hub.timetable.isSecureWanted && !hub.calls.isCalling) synchronize(hub, poll);
}

/** Once in each poll. */
function synchronize(hub: Messenger, poll: Poll): void {
  if (poll.hasSynchronized) return;
  poll.hasSynchronized = true;
  hub.timetable.noteSecure();
  synchronizeSecureChats(hub.identity!.publicKey).catch(() => {});
}

function noteFailure(hub: Messenger, failure: unknown): void {
  hub.timetable.askForPresence();
  if (failure instanceof ReceptionSuperseded) {
    hub.timetable.askForPoll();
    return;
  }
  const isUnknown = failure instanceof ServerRequestError && failure.status === 401;
  nativeReceptionTrace(isUnknown ? 'js-poll-unauthorized' : 'js-poll-failed');
  const hasForgotten = forgetPresence(hub);
  const isNews = setServer(hub, !isUnknown ? 'offline' : failure.isDeleted ? 'deleted' : 'unauthorized');
  if (isNews || hasForgotten) hub.emit();
}
