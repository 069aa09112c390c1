import { firstPlace } from '@/basics/first-place';
import { changedMessages } from '@/model/messages/local/chat-history';

/** By kind of work: whether a message needs it. */
type WorkTests<Kind extends string, Message> = { readonly [kind in Kind]: (message: Message) => boolean };

/** The messages of a chat that need something, by kind and in the order of the chat. */
export type WorkLists<Kind extends string, Message> = { readonly [kind in Kind]: readonly Message[] } & {
  /** All messages of the chat. */
  readonly source: readonly Message[];
};

/**
 * With the lists of an earlier state only what has changed since is looked at, however long the chat is. A list stays the same
 * object as long as nothing of it changes.
 */
export function listWork<Kind extends string, Message>(
  tests: WorkTests<Kind, Message>,
  compare: (one: Message, other: Message) => number,
  source: readonly Message[],
  earlier?: WorkLists<NoInfer<Kind>, Message>,
): WorkLists<Kind, Message> {
  if (earlier?.source === source) return earlier;
  const gone = earlier ? changedMessages(source, earlier.source) : [];
  const come = earlier ? changedMessages(earlier.source, source) : source;
  const lists: { [kind: string]: readonly Message[] } = {};
  for (const [kind, isDue] of Object.entries(tests) as [Kind, WorkTests<Kind, Message>[Kind]][]) {
    const due = come.filter(isDue);
    lists[kind] = earlier ? changed(earlier[kind], gone.filter(isDue), due, compare) : due;
  }
  return { ...lists, source } as WorkLists<Kind, Message>;
}

function changed<Message>(
  list: readonly Message[],
  gone: readonly Message[],
  come: readonly Message[],
  compare: (one: Message, other: Message) => number,
): readonly Message[] {
  if (!gone.length && !come.length) return list;
  const left = new Set(gone);
  const next = list.filter(message => !left.has(message));
  for (const message of come) {
    const place = firstPlace(next.length, at => compare(next[at]!, message) > 0);
    next.splice(place, 0, message);
  }
  return next;
}
