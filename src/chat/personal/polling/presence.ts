import { messagePresenceVisible } from '@/android/reception/reception-state';
import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { retryCutOffJobs } from '@/core/storage/media/attachment-jobs';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import type { Messenger } from '../messenger/messenger';
import { type ReceptionSnapshot, ReceptionSuperseded, requireReception } from './reception-snapshot';
import { setServer } from './server-state';
import { traced } from './traced-step';

/** Some of the contacts, as the server sees them at one moment. */
export type PresencePage = {
  readonly audienceVersion?: string;
  readonly peers: readonly unknown[];
  readonly serverTime: number;
  /** Where the next page begins. */
  readonly next?: number;
  readonly isLast: boolean;
};

const LAST_OFFSET = 8191;
/** Without news for so long, nobody on a later page counts as there. */
const FRESH_MS = 16_000;
const PAGES_PAUSE_MS = 45_000;

export const presenceOperations = {
  /**
   * Refreshes the hub, tells the server of this device, and hears who is there. `beforePresence` runs between the two.
   * Gives the inbox revision for which the refresh holds; nothing while the profile has no server.
   */
  async refreshPresence(
    this: Messenger,
    beforePresence: () => void = () => {},
    snapshot?: ReceptionSnapshot,
  ): Promise<number | undefined> {
    const revision = await traced('refresh', () => this.refresh(snapshot));
    const { api } = this;
    if (revision === undefined || !api) return undefined;
    requireReception(this, snapshot);
    beforePresence();

    const signature = presenceSignature(this);
    this.presenceLease = false;
    const reply = await traced('presence', () => askPresence(this, api));
    requireReception(this, snapshot);
    if (presenceSignature(this) !== signature) throw new ReceptionSuperseded();
    if (isRecord(reply) && reply.retiredContactsChanged === true) {
      this.privacyRevision++;
      this.inboxRevision++;
      this.inboxAt = 0;
      throw new ReceptionSuperseded();
    }
    const page = parsePage(reply);
    this.presenceLease = page !== undefined;
    this.heartbeatAt = Date.now();
    const isBack = setServer(this, 'online');
    if (isBack) retryCutOffJobs();
    if (takeFirstPage(this, page) || isBack) this.emit();
    this.profileMetadata.announceProfileMetadata();
    this.profileMetadata.recoverContactProfiles();
    // A call needs them at once.
    api.iceServers().catch(() => {});
    return revision;
  },

  /** Whether anybody has come or gone. Who says the same as before stays the same object for the screens. */
  applyPresencePage(this: Messenger, peers: readonly unknown[], serverTime: number): boolean {
    const observedAt = Date.now();
    let hasNews = false;
    for (const entry of peers) {
      if (!isRecord(entry) || typeof entry.publicKey !== 'string' || typeof entry.state !== 'string') continue;
      const { publicKey: peer, state, lastSeenAt } = entry;
      const known = this.presence.get(peer);
      if (!this.dialogs.has(peer) || this.blocked.has(peer) || (known?.serverTime ?? 0) > serverTime) continue;
      if (known?.state === state && known.lastSeenAt === lastSeenAt) {
        Object.assign(known, { serverTime, observedAt });
        continue;
      }
      this.presence.set(peer, { state, lastSeenAt, serverTime, observedAt });
      hasNews = true;
    }
    return hasNews;
  },

  /** Reads the pages behind the first one, while the loop goes on. */
  readRemainingPresence(this: Messenger, api: ServerClient, version: string, offset: number): void {
    const { scannedPresence, privacyRevision } = this;
    const age = scannedPresence?.version === version ? Date.now() - scannedPresence.at : Number.POSITIVE_INFINITY;
    if (this.presencePageWork?.version === version || (age >= 0 && age < PAGES_PAUSE_MS)) return;
    const work = { version };
    this.presencePageWork = work;
    const isCurrent = () =>
      !this.closed &&
      this.presencePageWork === work &&
      this.presenceVersion === version &&
      this.privacyRevision === privacyRevision &&
      this.server === 'online' &&
      messagePresenceVisible();
    readPages(this, api, version, offset, isCurrent)
      .then(isComplete => {
        if (isComplete) this.scannedPresence = { version, at: Date.now() };
      })
      .catch(() => {})
      .finally(() => {
        if (this.presencePageWork === work) this.presencePageWork = undefined;
      });
  },
};

/** What the server is told of this device, besides the chat on screen. */
function presenceSignature(hub: Messenger): string {
  const peers = [...hub.dialogs.values()].map(({ contact }) => [contact.publicKey, contact.mode]);
  return JSON.stringify([peers, messagePresenceVisible(), hub.activeReceptionSession()]);
}

/** A server that refuses only this is there all the same. */
async function askPresence(hub: Messenger, api: ServerClient): Promise<unknown> {
  const { active, dialogs, instance, visiblePeer } = hub;
  try {
    return await api.presence(
      [...dialogs.values()].map(({ contact }) => contact),
      {
        visible: messagePresenceVisible(),
        busy: active !== undefined,
        callSession: hub.activeCall?.session,
        instance,
        focus: visiblePeer,
      },
    );
  } catch (failure) {
    const isRefusal = failure instanceof ServerRequestError && failure.status !== 401 && failure.status !== 403;
    if (isRefusal) return undefined;
    throw failure;
  }
}

/** Whether anybody has come or gone. */
function takeFirstPage(hub: Messenger, page: PresencePage | undefined): boolean {
  const version = page?.audienceVersion;
  let hasNews = false;
  if (version === undefined || version !== hub.presenceVersion) {
    hasNews = hub.presence.size > 0;
    hub.presence.clear();
  }
  hub.presenceVersion = version;
  if (!page) return hasNews;
  const { peers, serverTime, next } = page;
  if (next !== undefined && forgetSilent(hub)) hasNews = true;
  if (hub.applyPresencePage(peers, serverTime)) hasNews = true;
  if (version !== undefined && next !== undefined) hub.readRemainingPresence(hub.api!, version, next);
  return hasNews;
}

function forgetSilent({ presence }: Messenger): boolean {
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
async function readPages(
  hub: Messenger,
  api: ServerClient,
  version: string,
  first: number,
  isCurrent: () => boolean,
): Promise<boolean> {
  for (let offset: number | undefined = first; offset !== undefined; ) {
    const page = parsePage(await api.presencePage(hub.instance, version, offset), offset);
    if (!isCurrent() || page?.audienceVersion !== version) return false;
    if (hub.applyPresencePage(page.peers, page.serverTime)) hub.emit();
    if (page.isLast) return true;
    offset = page.next;
  }
  return false;
}

/** Nothing for a reply that is no page. A next one that isn't behind `offset` would never end. */
function parsePage(reply: unknown, offset = 0): PresencePage | undefined {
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
