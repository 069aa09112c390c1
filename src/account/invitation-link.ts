import { createListeners } from '@/basics/listeners';
import { createSerialQueue } from '@/basics/serial-queue';
import { incomingLinks } from '@/platform/incoming-links';
import { secrets } from '@/platform/secrets';

const APP_SCHEMES = ['app.roda.messenger:', 'rivu:', 'vodudi:'];
const STORED_KEY = 'roda.pending-invitation-link.v1';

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

export type InvitationStorage = {
  get(): Promise<string | null>;
  set(token: string): Promise<void>;
  remove(): Promise<void>;
};

/** The one invitation that waits for an answer. It survives a restart; a newer one takes its place. */
export function createPendingInvitationStore(storage: InvitationStorage) {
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
      if (generation !== before || stored === null || !isToken(stored)) return;
      pending = stored;
      listeners.notify();
    },
    /** Whether the link was an invitation. */
    async capture(link: string): Promise<boolean> {
      const token = nativeInvitationToken(link);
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

let isListening = false;
let isStoredRead = false;

/** Takes in the invitations that open the app or reach it while it runs. Further calls only repeat a reading that failed. */
export function captureInvitationLink(): void {
  if (!isStoredRead) {
    isStoredRead = true;
    invitation.load().catch(() => {
      // On a locked phone the entry can't be read: a push may have started the process there.
      isStoredRead = false;
    });
  }
  if (isListening) return;
  isListening = true;

  // The invitation itself is held in memory; only its storage can fail.
  const capture = (link: string) => void invitation.capture(link).catch(() => {});
  let hasNewerLink = false;
  incomingLinks.watch(link => {
    hasNewerLink = true;
    capture(link);
  });
  incomingLinks.first().then(
    link => {
      if (link && !hasNewerLink) capture(link);
    },
    () => {},
  );
}
