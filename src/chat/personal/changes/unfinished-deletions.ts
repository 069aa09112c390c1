import { tryAll } from '@/chat/try-all';
import { keyValueStore } from '@/platform/key-value-store';

/**
 * The stored deletions of a chat of which the server or the peer has yet to hear, by their keys. After a start each one is
 * looked at once; from then on a finished one costs nothing.
 */
export class UnfinishedDeletions {
  private readonly keys = new Set<string>();
  private listing: Promise<void> | undefined;

  constructor(private readonly prefixes: () => readonly string[]) {}

  add(key: string): void {
    this.keys.add(key);
  }

  /** `finish` tells whether nothing is left to do for the deletion under a key. */
  async workOff(finish: (key: string) => Promise<boolean>): Promise<void> {
    this.listing ??= this.list();
    await this.listing;
    await tryAll(this.untried(), async key => {
      // Out first: whoever adds it again meanwhile has more to do for it.
      this.keys.delete(key);
      let isFinished = false;
      try {
        isFinished = await finish(key);
      } finally {
        if (!isFinished) this.keys.add(key);
      }
    });
  }

  private async list(): Promise<void> {
    try {
      for (const prefix of this.prefixes()) for (const key of await keyValueStore.getKeys(prefix)) this.keys.add(key);
    } catch (failure) {
      this.listing = undefined;
      throw failure;
    }
  }

  /** What is added meanwhile is among them. */
  private *untried(): Iterable<string> {
    const tried = new Set<string>();
    for (const key of this.keys) {
      if (tried.has(key)) continue;
      tried.add(key);
      yield key;
    }
  }
}
