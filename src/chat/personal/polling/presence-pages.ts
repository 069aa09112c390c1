import { messagePresenceVisible } from '@/android/reception/reception-state';
import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import type { PeerPresence } from '@/chat/presence-labels';
import type { ServerClient } from '@/net/api/client/server-client';
import type { HubCore } from '../messenger/hub-core';
import type { Timetable } from './timetable';

type PresenceHub = HubCore & {
  readonly api?: ServerClient;
  readonly instance: string;
  readonly presence: Map<string, PeerPresence>;
  readonly timetable: Timetable;
};

/** Some of the contacts, as the server sees them at one moment. */
type PresencePage = {
  readonly audienceVersion?: string;
  readonly peers: readonly unknown[];
  readonly serverTime: number;
  /** Where the next page begins. */
  readonly next?: number;
  readonly isLast: boolean;
};

const LAST_OFFSET = 8191;
/** Without news for so long nobody counts as there: they are on a later page, or the server says no more of them. */
const FRESH_MS = 16_000;
const PAGES_PAUSE_MS = 45_000;

/** Keeps up who of the contacts is there. Of many contacts the server tells page by page. */
export class PresencePages {
  /** The server's name for the list of people whose presence is known. */
  private version: string | undefined;
  private work: { readonly version: string } | undefined;
  /** The list whose pages were all read last. */
  private scanned: { readonly version: string; readonly at: number } | undefined;

  constructor(private readonly hub: PresenceHub) {}

  /** Whether anybody has come or gone. */
  takeFirstPage(page: PresencePage | undefined): boolean {
    const { presence } = this.hub;
    const version = page?.audienceVersion;
    let hasNews = false;
    if (version === undefined || version !== this.version) {
      hasNews = presence.size > 0;
      presence.clear();
    }
    this.version = version;
    if (!page) return hasNews;
    const { peers, serverTime, next } = page;
    if (this.applyPresencePage(peers, serverTime)) hasNews = true;
    if (this.forgetSilent()) hasNews = true;
    if (version !== undefined && next !== undefined) this.readRemainingPresence(this.hub.api!, version, next);
    return hasNews;
  }

  /** Whether anybody has come or gone. Who says the same as before stays the same object for the screens. */
  applyPresencePage(peers: readonly unknown[], serverTime: number): boolean {
    const { presence, dialogs, blocked } = this.hub;
    const observedAt = Date.now();
    let hasNews = false;
    for (const entry of peers) {
      if (!isRecord(entry) || typeof entry.publicKey !== 'string' || typeof entry.state !== 'string') continue;
      const { publicKey: peer, state, lastSeenAt } = entry;
      const known = presence.get(peer);
      if (!dialogs.has(peer) || blocked.has(peer) || (known?.serverTime ?? 0) > serverTime) continue;
      if (known?.state === state && known.lastSeenAt === lastSeenAt) {
        Object.assign(known, { serverTime, observedAt });
        continue;
      }
      // The server tells of contacts alone.
      if (!known) dialogs.get(peer)!.conversation.outbox.retryRefused();
      presence.set(peer, { state, lastSeenAt, serverTime, observedAt });
      hasNews = true;
    }
    return hasNews;
  }

  /** Reads the pages behind the first one, while the loop goes on. */
  private readRemainingPresence(api: ServerClient, version: string, offset: number): void {
    const { hub, scanned } = this;
    const { privacyRevision } = hub.timetable;
    const age = scanned?.version === version ? Date.now() - scanned.at : Number.POSITIVE_INFINITY;
    if (this.work?.version === version || (age >= 0 && age < PAGES_PAUSE_MS)) return;
    const work = { version };
    this.work = work;
    const isCurrent = () =>
      !hub.closed &&
      this.work === work &&
      this.version === version &&
      hub.timetable.privacyRevision === privacyRevision &&
      hub.server === 'online' &&
      messagePresenceVisible();
    this.readPages(api, version, offset, isCurrent)
      .then(isComplete => {
        if (isComplete) this.scanned = { version, at: Date.now() };
      })
      .catch(() => {})
      .finally(() => {
        if (this.work === work) this.work = undefined;
      });
  }

  private forgetSilent(): boolean {
    const { presence } = this.hub;
    let hasForgotten = false;
    for (const [peer, known] of presence) {
      const isThere = known.state === 'online' || known.state === 'busy';
      if (!isThere || Date.now() - (known.observedAt ?? 0) <= FRESH_MS) continue;
      presence.set(peer, { ...known, state: 'unknown' });
      hasForgotten = true;
    }
    return hasForgotten;
  }

  /** Whether all pages were read. */
  private async readPages(
    api: ServerClient,
    version: string,
    first: number,
    isCurrent: () => boolean,
  ): Promise<boolean> {
    const { hub } = this;
    for (let offset: number | undefined = first; offset !== undefined; ) {
      const page = parsePage(await api.presencePage(hub.instance, version, offset), offset);
      if (!isCurrent() || page?.audienceVersion !== version) return false;
      if (this.applyPresencePage(page.peers, page.serverTime)) hub.emit();
      if (page.isLast) return true;
      offset = page.next;
    }
    return false;
  }
}

/** Nothing for a reply that is no page. A next one that isn't behind `offset` would never end. */
export function parsePage(reply: unknown, offset = 0): PresencePage | undefined {
  if (!isRecord(reply)) return undefined;
  const { audienceVersion, peers, serverTime, next } = reply;
  if (!Array.isArray(peers) || typeof serverTime !== 'number' || !Number.isFinite(serverTime)) return undefined;
  return {
    peers,
    serverTime,
    ...(typeof audienceVersion === 'string' && { audienceVersion }),
    ...(isIntegerWithin(next, offset + 1, LAST_OFFSET) && { next }),
    isLast: next === undefined,
  };
}
