import { useEffect, useSyncExternalStore } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import { seenEntries } from './seen-entries';

/** Where it is kept what the user has seen of the photo questions, and of the surprises, of a chat. */
const seenScopes = {
  point: ({ contextKey }: Pick<OpenChat, 'contextKey'>) => contextKey,
  surprise: ({ contextKey }: Pick<OpenChat, 'contextKey'>) => `surprise:${contextKey}`,
};

export type SeenActivity = keyof typeof seenScopes;

/** What belongs to one thing that people do together in a chat. */
export type SeenThread = { activity: SeenActivity; chat: OpenChat; entries: readonly ToolEntry[] };

/** How many entries of each thread are new to the user. The component is drawn again when that changes. */
export function useNewEntries(threads: readonly SeenThread[]): number[] {
  const others = threads.map(({ activity, chat, entries }) => ({
    owner: chat.publicKey,
    scope: seenScopes[activity](chat),
    keys: leftToSee(chat, entries).map(entryKey),
  }));
  const count = () =>
    others.map(({ owner, scope, keys }) => keys.filter(key => seenEntries.isNew(owner, scope, key)).length).join();
  const all = JSON.stringify(others);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a list with the same entries is the same
  useEffect(() => {
    // All threads of a chat at once: each answer has everybody count anew.
    for (const scope of new Set(others.map(({ scope }) => scope))) {
      const asked = others.filter(each => each.scope === scope);
      const keys = new Set(asked.flatMap(({ keys }) => keys));
      void seenEntries.load(asked[0]!.owner, scope, [...keys]);
    }
  }, [all]);
  const counts = useSyncExternalStore(seenEntries.watch, count).split(',');
  return threads.map((_, place) => Number(counts[place]));
}

/** The user has these entries before their eyes: they aren't new any more, and their authors hear that they were read. */
export function showEntries({ activity, chat, entries }: SeenThread): void {
  const others = othersOf(chat, entries);
  // What fails is done when they are shown again.
  seenEntries.mark(chat.publicKey, seenScopes[activity](chat), others.map(entryKey)).catch(() => {});
  const unread = others.filter(({ message }) => message.readAt === undefined).map(({ message }) => message.id);
  if (unread.length) chat.markRead(unread).catch(() => {});
}

/**
 * Groups tell every device of the user what was read. What the timeline leaves out was read in its thread: whoever did that,
 * or said something there, has seen what it began with, too.
 */
function leftToSee(chat: OpenChat, entries: readonly ToolEntry[]): readonly ToolEntry[] {
  const others = othersOf(chat, entries);
  if (!chat.summary) return others;
  const isKnown = ({ author, message }: ToolEntry) =>
    message.replyTo !== undefined && (author === chat.publicKey || message.readAt !== undefined);
  return entries.some(isKnown) ? others.filter(entry => entry.message.replyTo && !isKnown(entry)) : others;
}

function othersOf({ publicKey }: OpenChat, entries: readonly ToolEntry[]): ToolEntry[] {
  return entries.filter(({ author }) => author !== publicKey);
}
