/*
 * Gathers the surprise threads of all given chats into one list of events for `RolesHistory`. Each
 * chat gets an index of its threads, from which the keys for the lookup of hidden events and then
 * the remaining threads are taken. A pressed event leads back to its source and root entry, which
 * go to `onOpen`.
 */
import type { OpenChat } from '@/chat/open-chat';
import { stepKey } from '@/model/activities/chat-steps';
import { buildExperimentIndex, type ExperimentIndex } from '@/model/activities/experiment/threads';
import type { ToolEntry } from '@/model/activities/packet-text';
import type { TogetherSource } from '../recipients/sources';
import { useHiddenEvents } from '../surprise/hidden-events';
import { newestThreads } from '../surprise/newest-threads';
import { RolesHistory } from '../surprise/roles-history';

type PastSurprisesProps = {
  sources: readonly TogetherSource[];
  enabled: boolean;
  onOpen: (source: TogetherSource, root: ToolEntry) => void;
};

/** All surprises that the user has had part in, chat by chat. */
export function PastSurprises({ sources, enabled, onOpen }: PastSurprisesProps) {
  const chats = sources.map(source => {
    const index = indexOf(source);
    const surprises = [...index.threads.values()].filter(({ root }) => root.packet.tool === 'surprise');
    return { source, chat: source.chat, index, keys: surprises.map(({ root }) => stepKey(root)) };
  });
  // Chats without a surprise are left out of the lookup. The hook itself runs in every render,
  // even with an empty list.
  const isHidden = useHiddenEvents(chats.filter(({ keys }) => keys.length > 0));
  const events = chats.flatMap(({ source, chat, index }) =>
    newestThreads(index, 'surprise', key => isHidden(chat, key)).map(thread => ({
      source,
      chat,
      room: source.name,
      thread,
    })),
  );
  return (
    <RolesHistory
      events={events}
      disabled={!enabled}
      onOpen={({ source, thread }) => onOpen(source, thread.root.entry)}
    />
  );
}

/** Chats are drawn with every change of any of them, and hardly ever has that one a new message. */
const known = new WeakMap<OpenChat['messages'], { people: string; index: ExperimentIndex }>();

/**
 * Reuses the index while both the message list and the people are the same. The list is compared
 * by identity, so new messages must come as a new array: one changed in place would keep its old
 * index.
 */
function indexOf({ chat, participants }: TogetherSource): ExperimentIndex {
  // A rename or another join time changes this text, and the index is built anew though no message
  // came.
  const people = participants.map(({ publicKey, name, joinedAt }) => `${publicKey}${joinedAt}${name}`).join();
  const held = known.get(chat.messages);
  if (held?.people === people) return held.index;
  const entries = chat.messages.map(message => ({ message, author: chat.authorOf(message) }));
  const index = buildExperimentIndex(entries, participants);
  known.set(chat.messages, { people, index });
  return index;
}
