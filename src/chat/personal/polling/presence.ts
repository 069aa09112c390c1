import { messagePresenceVisible } from '@/android/reception/reception-state';
import { isRecord } from '@/basics/record-checks';
import { retryCutOffJobs } from '@/core/storage/media/attachment-jobs';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import type { Messenger } from '../messenger/messenger';
import { parsePage } from './presence-pages';
import { type ReceptionSnapshot, ReceptionSuperseded, requireReception } from './reception-snapshot';
import { goOnAfterOutage, setServer } from './server-state';
import { traced } from './traced-step';

export const presenceOperations = {
  /**
   * Refreshes the hub, tells the server of this device, and hears who is there. `beforePresence` runs once the first is done.
   * Gives the inbox revision for which the refresh holds; nothing while the profile has no server.
   */
  async refreshPresence(
    this: Messenger,
    beforePresence: () => void = () => {},
    snapshot?: ReceptionSnapshot,
  ): Promise<number | undefined> {
    // Beside the lists, which seldom bring anything new: a call rings only after both.
    const early = this.api && this.server === 'online' ? beginPresence(this, this.api) : undefined;
    const revision = await traced('refresh', () => this.refresh(snapshot));
    const { api } = this;
    if (revision === undefined || !api) return undefined;
    requireReception(this, snapshot);
    beforePresence();

    this.presenceLease = false;
    const isCurrent = early?.signature === presenceSignature(this);
    const asked = isCurrent ? early : beginPresence(this, api);
    const reply = await asked.reply;
    requireReception(this, snapshot);
    if (presenceSignature(this) !== asked.signature) throw new ReceptionSuperseded();
    if (isRecord(reply) && reply.retiredContactsChanged === true) {
      this.timetable.askForLists();
      this.timetable.askForInbox();
      throw new ReceptionSuperseded();
    }
    const page = parsePage(reply);
    this.presenceLease = page !== undefined;
    this.timetable.notePresence();
    const isNews = setServer(this, 'online');
    // Single requests may have been cut off although the server was there all the time.
    if (isNews) goOnAfterOutage(this);
    retryCutOffJobs();
    if (this.presencePages.takeFirstPage(page) || isNews) this.emit();
    this.profileMetadata.announceProfileMetadata();
    this.profileMetadata.recoverContactProfiles();
    // A call needs them at once.
    api.iceServers().catch(() => {});
    return revision;
  },
};

/** What the server is told of this device, besides the chat on screen. */
function presenceSignature(hub: Messenger): string {
  const peers = [...hub.dialogs.values()].map(({ contact }) => [contact.publicKey, contact.mode]);
  return JSON.stringify([peers, messagePresenceVisible(), hub.calls.activeReceptionSession]);
}

function beginPresence(
  hub: Messenger,
  api: ServerClient,
): { readonly signature: string; readonly reply: Promise<unknown> } {
  const reply = traced('presence', () => askPresence(hub, api));
  // Whoever waits for it hears of the failure; perhaps nobody does.
  reply.catch(() => {});
  return { signature: presenceSignature(hub), reply };
}

/** A server that refuses only this is there all the same. */
async function askPresence(hub: Messenger, api: ServerClient): Promise<unknown> {
  const { calls, dialogs, instance, visiblePeer } = hub;
  try {
    return await api.presence(
      [...dialogs.values()].map(({ contact }) => contact),
      {
        visible: messagePresenceVisible(),
        busy: calls.active !== undefined,
        callSession: calls.current?.session,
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
