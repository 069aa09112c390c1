import type { ReceptionContext } from '@/android/reception/reception-work';
import { liveCall } from '@/calls/state/call-state';
import type { ServerClient } from '@/net/api/client/server-client';
import { nativeReceptionTrace } from '@/net/events/reception-trace';
import type { Messenger } from '../messenger/messenger';
import type { InboxPace } from './inbox-portion';
import { type Inbox, readInboxAtPace } from './inbox-read';
import { type PrivacyLists, type PrivacyMarks, privacyMarks } from './privacy-lists';

/** For so long what was read ahead counts as fresh. */
const FRESH_MS = 6000;

/** What the next poll begins with, read while the present one still runs: a call can't wait for that one to end. */
export type ReceptionSnapshot = {
  readonly revision: number;
  readonly privacyRevision: number;
  readonly started: number;
  readonly deadline: number;
  readonly session: string;
  /** Whether whoever asked for it still wants it. */
  readonly isWanted: () => boolean;
  /** The lists that held when the reading began, and those that it found. */
  readonly begun: PrivacyMarks;
  found?: PrivacyMarks;
  readonly reads: Promise<PreparedReads>;
};

type PreparedReads = PrivacyLists & { readonly inbox: Inbox };

/** Ends a reception that went on from what no longer holds. That is no failure: the next poll begins anew, at once. */
export class ReceptionSuperseded extends Error {}

export const receptionSnapshotOperations = {
  prepareNextReception(this: Messenger, wake?: ReceptionContext): void {
    const { api, timetable } = this;
    if (this.nextReception || !this.pollWork || !api || wake?.isCurrent?.() === false) return;
    if (wake?.kind !== 'call' && !hasLiveCall(this)) return;
    const started = Date.now();
    const snapshot: ReceptionSnapshot = {
      revision: timetable.inboxRevision,
      privacyRevision: timetable.privacyRevision,
      started,
      deadline: Math.min(started + FRESH_MS, wake?.deadline ?? Number.POSITIVE_INFINITY),
      session: this.calls.activeReceptionSession,
      isWanted: () => wake?.isCurrent?.() !== false,
      begun: this.privacyApplied,
      reads: readAhead(api, this.inboxPace).then(reads => {
        snapshot.found = privacyMarks(reads);
        return reads;
      }),
    };
    // The poll that takes it hears of a failure; perhaps none does.
    snapshot.reads.catch(() => {});
    this.nextReception = snapshot;
  },

  /**
   * Whether what it holds may be taken in. News that came since don't matter: on a slow network the signals of a call come
   * faster than a poll ends.
   */
  snapshotCurrent(this: Messenger, snapshot: ReceptionSnapshot): boolean {
    const { privacyRevision, session, isWanted, begun, found } = snapshot;
    const isApplied = (list: keyof PrivacyMarks) =>
      !found || [begun[list], found[list]].includes(this.privacyApplied[list]);
    return (
      !this.closed &&
      this.timetable.privacyRevision === privacyRevision &&
      this.calls.activeReceptionSession === session &&
      isWanted() &&
      isApplied('removals') &&
      isApplied('blocks')
    );
  },
};

/** Whether it was read a moment ago. The poll that takes it then may last longer than that: the network may be slow. */
export function isFresh({ started, deadline }: ReceptionSnapshot): boolean {
  const now = Date.now();
  return now >= started && now < deadline;
}

/** To be called after every wait: fails when the hub was closed, or when `snapshot` no longer holds. */
export function requireReception(hub: Messenger, snapshot?: ReceptionSnapshot): void {
  if (hub.closed || (snapshot && !hub.snapshotCurrent(snapshot))) throw new ReceptionSuperseded();
}

function hasLiveCall({ calls: { current } }: Messenger): boolean {
  return current !== undefined && liveCall(current);
}

async function readAhead(api: ServerClient, pace: InboxPace): Promise<PreparedReads> {
  nativeReceptionTrace('js-next-read-start');
  const privacy = api.receptionPrivacy(nativeReceptionTrace);
  const [removals, blocks, inbox] = await Promise.all([
    privacy.removals,
    privacy.blocks,
    readInboxAtPace(api, pace, true),
  ]);
  nativeReceptionTrace('js-next-read-done');
  return { removals, blocks, inbox };
}
