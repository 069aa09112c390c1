import { expect } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import type { ChatMessage } from '../messages/message-records';
import { createSeededRandom } from '../messages/seeded-random.fixture';
import { messageTombstone } from '../messages/tombstones';
import type { ToolEntry } from './packet-text';

/** For tests: people in the order of their keys. */
export const [anna, boris, vera, gleb] = ['a', 'b', 'c', 'd'].map(letter => letter.repeat(64)) as [
  string,
  string,
  string,
  string,
];

export const asMembers = (...keys: string[]) => keys.map(publicKey => ({ publicKey }));

/** A chat that a test plays message by message. */
export class PlayedChat {
  entries: ToolEntry[] = [];

  say(author: string, text: string, options: Partial<ChatMessage> = {}): ToolEntry {
    const count = this.entries.length + 1;
    const id = idOf(count);
    const message: ChatMessage = { id, from: 'peer', text, status: 'delivered', time: 1000 + count, ...options };
    const entry = { author, message };
    this.entries.push(entry);
    return entry;
  }

  /** What the chat holds once this message is deleted. */
  without(entry: ToolEntry): ToolEntry[] {
    const tombstone = messageTombstone(entry.message as ChatMessage);
    return this.entries.map(one => (one === entry ? { ...entry, message: tombstone } : one));
  }
}

/** Builds the index from many orders of the same messages. */
export function expectSameInAnyOrder(entries: readonly ToolEntry[], build: (entries: ToolEntry[]) => unknown): void {
  const expected = build([...entries]);
  for (let seed = 1; seed <= 20; seed++) {
    const random = createSeededRandom(seed);
    const order = new Map(entries.map(entry => [entry, random.below(2 ** 30)]));
    const shuffled = [...entries].sort((one, other) => order.get(one)! - order.get(other)!);
    expect(build(shuffled), `seed ${seed}`).toEqual(expected);
  }
}
