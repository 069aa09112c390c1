import { isHex } from '@/basics/record-checks';
import { createSingleFlight } from '@/basics/single-flight';
import type { GroupCore } from '../conversation/group-core';
import { membershipKeys } from '../conversation/membership-keys';
import { mediaPrefix } from './blob-space';
import { findOwnMessage } from './waiting-messages';
import { waitingWireKey } from './waiting-wires';

/** What was begun in this run of the app, by the key of its notes and the message. Its chat may be opened anew meanwhile. */
export const begunInThisRun = new Set<string>();

/** Notes the files whose message the history doesn't hold yet. What a killed app leaves of them goes at the next start. */
export class BegunFiles {
  private isCleared = false;
  private readonly runs = createSingleFlight<void>();

  constructor(private readonly chat: GroupCore) {}

  /** Where the notes are stored. */
  get key(): string {
    const { publicKey, summary, epoch } = this.chat;
    return membershipKeys(publicKey, summary.id, epoch).begunFiles;
  }

  /** Nothing is left of earlier runs. */
  get areCleared(): boolean {
    return this.isCleared;
  }

  /** Notes a file while `work` stores it with its message. */
  async during(messageId: string, work: () => Promise<void>): Promise<void> {
    // A video that is still being made is noted already, for longer.
    if (this.isBegun(messageId)) return work();
    this.begin(messageId);
    try {
      await this.note(messageId);
      await work();
    } finally {
      this.end(messageId);
      await this.forget(messageId).catch(() => {});
    }
  }

  isBegun(messageId: string): boolean {
    return begunInThisRun.has(this.nameOf(messageId));
  }

  /** This run takes care of the file itself until `end`. */
  begin(messageId: string): void {
    begunInThisRun.add(this.nameOf(messageId));
  }

  end(messageId: string): void {
    begunInThisRun.delete(this.nameOf(messageId));
  }

  /** Until `forget` the next run takes care of the file, if this one doesn't get to it. */
  note(messageId: string): Promise<void> {
    return this.change(ids => [...new Set([...ids, messageId])]);
  }

  forget(messageId: string): Promise<void> {
    return this.change(ids => ids.filter(id => id !== messageId));
  }

  /** Removes what earlier runs have left, once. For this the chat has to know its history: what that lacks is gone. */
  clear(): Promise<void> {
    return this.isCleared ? Promise.resolve() : this.runs('', () => this.clearEarlier());
  }

  private async clearEarlier(): Promise<void> {
    const { chat } = this;
    const { hub, publicKey } = chat;
    for (const id of parseIds(await hub.storage.get(this.key))) {
      chat.assertOpen();
      if (this.isBegun(id)) continue;
      const message = findOwnMessage(chat, id);
      if (!message || message.deleted) {
        await hub.storage.blobRemovePrefix(mediaPrefix(chat, { id, from: 'me', author: publicKey }));
        await hub.storage.blobRemove(waitingWireKey(chat, id));
      }
      await this.forget(id);
    }
    this.isCleared = true;
  }

  private change(update: (ids: string[]) => string[]): Promise<void> {
    return this.chat.hub.storage.change(this.key, text => {
      const ids = update(parseIds(text));
      return ids.length ? JSON.stringify(ids) : null;
    });
  }

  private nameOf(messageId: string): string {
    return `${this.key}:${messageId}`;
  }
}

function parseIds(text: string | null): string[] {
  if (text === null) return [];
  try {
    const ids: unknown = JSON.parse(text);
    if (Array.isArray(ids) && ids.every(id => isHex(id, 32)) && new Set(ids).size === ids.length) return ids;
  } catch {}
  throw new Error('Не удалось проверить очередь отправки.');
}
