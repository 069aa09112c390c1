import { createListeners } from '@/basics/listeners';
import { createSerialQueue } from '@/basics/serial-queue';
import { isFirstVisit } from '@/platform/first-visit';
import { incomingLinks } from '@/platform/incoming-links';
import { secrets } from '@/platform/secrets';

const APP_SCHEMES = ['app.roda.messenger:', 'rivu:', 'vodudi:'];
const STORED_KEY = 'roda.pending-invitation-link.v1';
const LAUNCH_KEY = 'roda.launch.v1';
/** Long enough for somebody who registers first. */
const LAUNCH_MS = 30 * 60_000;

const isToken = (value: string) => /^[0-9a-f]{32}\.[0-9a-f]{64}$/.test(value);

/** The token of a link that invites into the app, or null for every other link. */
export function nativeInvitationToken(link: string): string | null {
  let address: URL;
  try {
    address = new URL(link);
  } catch {
    return null;
  }
  if (!APP_SCHEMES.includes(address.protocol) || address.host !== 'invite') return null;
  const inFragment = new URLSearchParams(address.hash.slice(1)).get('invite');
  const token = inFragment ?? new URLSearchParams(address.search).get('invite');
  return token !== null && isToken(token) ? token : null;
}

/** A link with one person's invitation or a way to a server in it, as it is; null for every other one. */
function personalLink(link: string): string | null {
  return /^https?:[^#]*#(contact|access)=/.test(link) ? link : null;
}

export type InvitationStorage = {
  get(): Promise<string | null>;
  set(token: string): Promise<void>;
  remove(): Promise<void>;
};

/** The one invitation that waits for an answer. It survives a restart; a newer one takes its place. */
export function createPendingInvitationStore(
  storage: InvitationStorage,
  read: (link: string) => string | null = nativeInvitationToken,
  isReadable: (stored: string) => boolean = isToken,
) {
  const listeners = createListeners();
  const writes = createSerialQueue();
  let pending: string | null = null;
  let generation = 0;

  const change = (token: string | null) => {
    generation++;
    pending = token;
    listeners.notify();
  };
  return {
    get: () => pending,
    watch: listeners.add,
    async load(): Promise<void> {
      const before = generation;
      const stored = await storage.get();
      // A link that came meanwhile is newer.
      if (generation !== before || stored === null || !isReadable(stored)) return;
      pending = stored;
      listeners.notify();
    },
    /** Whether the link was an invitation. */
    async capture(link: string): Promise<boolean> {
      const token = read(link);
      if (token === null) return false;
      change(token);
      await writes.run(STORED_KEY, () => storage.set(token));
      return true;
    },
    /** Ends the invitation that was answered; false when another one waits by now. */
    async clear(token: string): Promise<boolean> {
      if (pending === null || token !== pending) return false;
      change(null);
      await writes.run(STORED_KEY, () => storage.remove());
      return true;
    },
  };
}

const invitation = createPendingInvitationStore({
  get: () => secrets.get(STORED_KEY),
  set: token => secrets.set(STORED_KEY, token, 'when-unlocked'),
  remove: () => secrets.remove(STORED_KEY),
});

export const { get: pendingInvitationLink, watch: watchInvitationLink, clear: clearInvitationLink } = invitation;

const launch = createPendingInvitationStore(
  {
    async get() {
      const stored = await secrets.get(LAUNCH_KEY);
      const { link, expires } = JSON.parse(stored ?? '{}') as { link?: string; expires?: number };
      return link && expires && expires > Date.now() ? link : null;
    },
    // It holds keys.
    set: link => secrets.set(LAUNCH_KEY, JSON.stringify({ link, expires: Date.now() + LAUNCH_MS }), 'when-unlocked'),
    remove: () => secrets.remove(LAUNCH_KEY),
  },
  personalLink,
  link => personalLink(link) !== null,
);

/** The personal link that has opened the app, until it was followed. */
export const { get: launchLink, watch: watchLaunchLink } = launch;

export function clearLaunch(): void {
  const link = launch.get();
  // What can't be removed ends by itself.
  if (link) launch.clear(link).catch(() => {});
}

let isListening = false;
/** On a first visit nothing is stored. */
let isStoredRead = isFirstVisit();

/** Takes in the invitations that open the app or reach it while it runs. Further calls only repeat a reading that failed. */
export function captureInvitationLink(): void {
  if (!isStoredRead) {
    isStoredRead = true;
    Promise.all([invitation.load(), launch.load()]).catch(() => {
      // On a locked phone the entry can't be read: a push may have started the process there.
      isStoredRead = false;
    });
  }
  if (isListening) return;
  isListening = true;

  const capture = async (link: string) => {
    await Promise.all([invitation, launch].map(store => store.capture(link)));
  };
  // The invitation itself is held in memory; only its storage can fail.
  const ignore = () => {};
  let hasNewerLink = false;
  incomingLinks.watch(link => {
    hasNewerLink = true;
    capture(link).catch(ignore);
  });
  incomingLinks.first(async link => (hasNewerLink ? undefined : capture(link))).catch(ignore);
}
