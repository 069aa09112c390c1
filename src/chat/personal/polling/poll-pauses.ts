import { canReceiveForegroundMessages, messagePresenceVisible } from '@/android/reception/reception-state';
import { warmQualityAccess } from '@/calls/quality/quality-access';
import type { InboxTopic } from '@/net/events/messenger-lifecycle';
import { steadyTimers } from '@/platform/steady-timers';
import type { Messenger } from '../messenger/messenger';
import { giveWayToCalls } from './urgent-dialogs';

/** Between two polls: while a call is being connected, while nobody but the poll tells of news, and usually. */
const CALL_MS = 350;
const WATCHFUL_MS = 1200;
const USUAL_MS = 7000;

/** Everything that wants fresh data asks for a poll. There is one at a time, and the last one starts the next. */
export const wakeRequestsOperations = {
  /** Something may have changed, nobody knows what. */
  wake(this: Messenger): void {
    if (this.api) warmQualityAccess(this.api);
    this.requestWake(true);
  },

  /** Something new waits in an inbox. */
  wakeInbox(this: Messenger, topic?: InboxTopic): void {
    this.requestWake(false, topic === 'personal');
  },

  /** Asks for the secure messages of a chat that was just opened. */
  refreshOpenedNativeChat(this: Messenger, peer: string): void {
    if (this.closed || !this.identity || !messagePresenceVisible() || !canReceiveForegroundMessages()) return;
    if (this.calls.isCalling || this.blocked.has(peer)) return;
    this.timetable.askForSecure();
    this.wakeInbox('personal');
  },

  /** With `refresh` also contacts, blocks and presence are asked for. `hasMessages` says that messages are what waits. */
  requestWake(this: Messenger, refresh: boolean, hasMessages = false): void {
    if (this.closed) return;
    if (refresh) this.timetable.askForLists();
    this.timetable.askForInbox();
    if (!refresh) this.prepareNextReception();
    if (!this.pollWork) {
      void this.poll();
      return;
    }
    this.timetable.askForPoll(refresh);
    if (!hasMessages) return;
    this.receiveMessagesNow?.();
    giveWayToCalls(this).catch(() => {});
  },

  /** Whoever calls while a poll runs gets that one. It never fails. */
  poll(this: Messenger): Promise<void> {
    if (this.closed) return Promise.resolve();
    this.endTimer();
    this.pollWork ??= this.runPoll().then(() => {
      this.pollWork = undefined;
      if (!this.closed) planNextPoll(this);
    });
    return this.pollWork;
  },

  /** Sends the acknowledgements of call signals that could wait. */
  async drainCandidateAcks(this: Messenger): Promise<void> {
    const { api } = this;
    if (api) await this.incoming.drainSignalAcks((items, isCurrent) => api.ackBatch(items, isCurrent));
  },
};

export function needsFastPolling({ dialogs }: Messenger): boolean {
  for (const { conversation } of dialogs.values()) if (conversation.calls.needsFastPolling()) return true;
  return false;
}

function planNextPoll(hub: Messenger): void {
  const delay = hub.timetable.endPoll() ? 0 : delayOfNextPoll(hub);
  void hub.histories.hydrateDialogs();
  void hub.offlineAlerts.restoreOfflineHomeAlerts();
  // Out of sight a phone's timers stand still: what has come meanwhile, as a call, would wait until somebody looks.
  if (delay === 0) void hub.poll();
  else hub.endTimer = steadyTimers.after(delay, () => void hub.poll());
}

function delayOfNextPoll(hub: Messenger): number {
  if (needsFastPolling(hub)) return CALL_MS;
  return !hub.eventsReady && hub.server === 'online' && messagePresenceVisible() ? WATCHFUL_MS : USUAL_MS;
}
