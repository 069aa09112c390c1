import { timePassed } from '@/basics/time-passed';
import type { Identity } from '@/core/crypto/identity';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { hasStoryEnded, type StatusStory } from '@/core/formats/special-content';
import {
  localHistoryKind,
  readLocalHistoryAsync,
  writeLocalHistoryAsync,
} from '@/core/storage/history/history-envelope';
import { ENVELOPE_START, readPages } from '@/core/storage/history/history-pages';
import { decryptLocalAsync, encryptLocalAsync } from '@/core/storage/history/large-history-crypto';
import { historyPageIds, personalHistoryManifest } from '@/core/storage/history/page-format';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { removeAttachment } from '@/core/storage/media/attachment-store';
import { saveHistoryDeletions } from '@/model/messages/deletion-marks';
import { personalHistoryKeys } from '@/model/messages/local/chat-loaders';
import type { ChatMessage } from '@/model/messages/message-records';
import { deleteLocalMessages } from '@/model/messages/tombstones';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import type { Messenger } from '../personal/messenger/messenger';
import { tryAll } from '../try-all';

type Status = ChatMessage & { readonly statusStory: StatusStory };

const PAUSE_MS = 60_000;
const PEER = /^roda\.history\.v1:[0-9a-f]{64}:([0-9a-f]{64}):(.+)$/;

/**
 * Statuses in histories that no chat has open, as those of blocked people: they were sent as messages once, and go when
 * they have ended. An open chat sees to its own.
 */
export class StoredCopies {
  /** When the next status of a history ends, and the name of the stored text of which that holds. */
  private readonly known = new Map<string, { name: string | undefined; expiresAt: number }>();
  private searchedAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly hub: Messenger,
    private readonly identity: Identity,
  ) {}

  /** Once a minute at most. A history that can't be read holds up no other. */
  async purge(): Promise<void> {
    if (timePassed(this.searchedAt) < PAUSE_MS) return;
    this.searchedAt = Date.now();
    const profile = leaseProfile();
    const owner = this.identity.publicKey;
    const stored = await profile.wait(keyValueStore.getKeys(`roda.history.v1:${owner}:`));
    const keys = stored.filter(key => localHistoryKind(key, owner) === 'personal' && !this.isOpened(key));
    for (const key of this.known.keys()) if (!keys.includes(key)) this.known.delete(key);
    await tryAll(keys, async key => {
      profile.check();
      const text = await profile.wait(keyValueStore.getItem(key));
      if (text === null) return;
      const [name] = await historyPageIds([text]);
      const known = this.known.get(key);
      if (known?.name === name && known && !hasStoryEnded(known)) return;
      const statuses = (await profile.wait(mayHoldStatuses(key, text))) ? await this.statusesIn(key) : [];
      profile.check();
      const ended = statuses.filter(({ statusStory }) => hasStoryEnded(statusStory));
      if (ended.length) return this.remove(key, ended);
      const expiresAt = Math.min(...statuses.map(({ statusStory }) => statusStory.expiresAt));
      this.known.set(key, { name, expiresAt });
    });
  }

  private isOpened(key: string): boolean {
    const [, peer = '', mode] = PEER.exec(key) ?? [];
    return mode === 'vps-relay' && this.hub.dialogs.has(peer);
  }

  private async statusesIn(key: string): Promise<Status[]> {
    const messages = await readMessages(key, await socialLetterStorage.get(key), this.identity);
    return messages.filter((message): message is Status => message.statusStory !== undefined && !message.deleted);
  }

  /** What they hold goes first: after a cut the next search finds them again. */
  private async remove(key: string, statuses: readonly Status[]): Promise<void> {
    const { identity } = this;
    const [, peer = ''] = PEER.exec(key) ?? [];
    const [, , relay] = personalHistoryKeys(identity.publicKey, peer);
    for (const { from, id } of statuses) await removeAttachment(identity, peer, from, id);
    await keyValueStore.multiRemove(statuses.map(({ id }) => `${relay}:outbox:${id}`));
    await saveHistoryDeletions(keyValueStore, key, identity, statuses, randomBytes);
    await socialLetterStorage.changeAsync(key, async text => {
      if (text === null) return null;
      const left = deleteLocalMessages(await readMessages(key, text, identity), statuses);
      return writeLocalHistoryAsync(key, left, identity, randomBytes, encryptLocalAsync);
    });
  }
}

/** Nearly all histories lie there to be read, and hold none: to look at their text is enough. */
async function mayHoldStatuses(key: string, text: string): Promise<boolean> {
  const manifest = personalHistoryManifest(key, text);
  if (!manifest) return !text.startsWith(ENVELOPE_START) || text.includes('"statusStory"');
  return [...(await readPages(key, manifest.rows)).values()].some(page => page.includes('"statusStory"'));
}

async function readMessages(key: string, text: string | null, identity: Identity): Promise<readonly ChatMessage[]> {
  return text === null ? [] : ((await readLocalHistoryAsync(key, text, identity, decryptLocalAsync)) as ChatMessage[]);
}
