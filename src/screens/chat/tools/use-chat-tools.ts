import { createElement, Fragment, type ReactNode, useContext, useMemo, useRef, useState } from 'react';
import { useGrownList } from '@/basics/grown-list';
import type { OpenChat } from '@/chat/open-chat';
import { messageKey } from '@/model/activities/chat-steps';
import type { ToolEntry } from '@/model/activities/packet-text';
import type { AnyMessage } from '@/model/messages/message-records';
import type { ToolMessage } from '@/screens/message/bubble/tool-message';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { TogetherToolsPortal } from '@/ui/kit/windows/tool-host';
import { WordsChat } from '@/ui/kit/windows/unsent-words';
import { type ChatTool, chatTools, type OpenTool, type ToolChat } from './chat-tool';

type ChatToolsOptions<Message> = Omit<ToolChat, 'entries' | 'opened' | 'open' | 'openMessage' | 'close'> & {
  messages: readonly Message[];
  canWrite: boolean;
  /** What is open may stay, also below a call, though none can be opened there. */
  canStay: boolean;
  /** Runs what opens a tool, unless the user is in the middle of something. */
  begin: (open: () => void) => void;
  /** The chat whose message field takes what somebody was writing in a tool, where this one has none. */
  wordsTo?: OpenChat | undefined;
};

type OpenedTool = { tool: ChatTool; what: unknown; chat: OpenChat; key: number };

/** All tools of one open chat. One of them at a time lies over it. */
export function useChatTools<Message extends AnyMessage>(options: ChatToolsOptions<Message>) {
  const { messages, canWrite, canStay, begin, wordsTo, ...shown } = options;
  const { chat, isFree } = shown;
  // A room that is opened from a card has no field: there the chat of the card has it.
  const wordsChat = useContext(WordsChat) ?? wordsTo ?? chat;
  const [tools] = useState(chatTools);
  const entryOf = useMemo(() => {
    const known = new WeakMap<AnyMessage, ToolEntry>();
    return (message: AnyMessage): ToolEntry => {
      const entry = known.get(message) ?? { message, author: chat?.authorOf(message) ?? '' };
      known.set(message, entry);
      return entry;
    };
  }, [chat]);
  const entries = useGrownList(messages, entryOf);

  const [held, setHeld] = useState<OpenedTool>();
  const lastKey = useRef(0);
  const opened = held && canStay && held.chat === chat ? held : undefined;
  const open: OpenTool = useSteadyHandler((tool: ChatTool, what: unknown) => {
    if ((isFree || opened) && chat) begin(() => setHeld({ tool, what, chat, key: ++lastKey.current }));
  });
  const openMessage: (entry: ToolEntry) => void = useSteadyHandler(({ message }) => messageOf(message)?.open?.());
  const close = () => setHeld(now => (now === held ? undefined : now));
  const parts = tools.map(tool => {
    const isOwn = opened?.tool === tool;
    return tool({
      ...shown,
      entries,
      isFree: isFree && (!opened || isOwn),
      opened: isOwn ? (opened.what as never) : undefined,
      open,
      openMessage,
      close,
    });
  });
  const window = opened && parts[tools.indexOf(opened.tool)]?.window;
  if (held && !window) setHeld(undefined);

  const makers = useSameList(parts.flatMap(({ messageOf }) => messageOf ?? []));
  const events = useSameList(parts.flatMap(part => part.events ?? []));
  // Each set is asked for every message of the chat.
  const hidden = useSameList(canWrite ? parts.flatMap(({ hidden }) => (hidden?.size ? hidden : [])) : []);
  const messageOf = useMemo(
    () =>
      (message: AnyMessage): ToolMessage | undefined => {
        const entry = entryOf(message);
        for (const make of makers) {
          const made = make(entry);
          if (made) return made;
        }
      },
    [entryOf, makers],
  );

  return {
    open,
    openMessage,
    canOpen: isFree,
    isOpen: !!window,
    /** Whatever is opened begins anew, also what was open before. */
    window: createElement(
      WordsChat.Provider,
      { value: wordsChat },
      createElement(TogetherToolsPortal, null, createElement(Fragment, { key: opened?.key }, window)),
    ),
    banners: together(parts.map(({ banner }) => banner)),
    events,
    strips: isFree && !window && together(parts.map(({ strip }) => strip)),
    composerRows: canWrite ? parts.flatMap(({ composerRows = [] }) => composerRows) : [],
    messageOf,
    /** The messages without those that stand in a tool alone. */
    left: useMemo(
      () => (hidden.length ? messages.filter((_, place) => !isAmong(hidden, entries[place]!)) : messages),
      [messages, entries, hidden],
    ),
    /** What the timeline shows of a message: itself, or what it answers where it stands in a tool alone. */
    placeOf(message: AnyMessage): AnyMessage | undefined {
      let place: AnyMessage | undefined = message;
      // Others choose what they answer: it may lead in a circle.
      const passed = new Set<AnyMessage>();
      while (place && isAmong(hidden, entryOf(place))) {
        if (passed.has(place)) return undefined;
        passed.add(place);
        place = place.replyTo && chat?.messageOf(place.replyTo);
      }
      return place;
    },
    /** Opens the tool that alone shows a message; false for all others. */
    showHidden(message: AnyMessage): boolean {
      const entry = entryOf(message);
      const isHidden = isAmong(hidden, entry);
      if (isHidden) openMessage(entry);
      return isHidden;
    },
    onShown: useSteadyHandler((seen: readonly AnyMessage[]) => {
      for (const { onShown } of parts) onShown?.(seen.map(entryOf));
    }),
  };
}

function isAmong(sets: readonly ReadonlySet<string>[], entry: ToolEntry): boolean {
  return sets.some(keys => keys.has(messageKey(entry)));
}

/** Each tool keeps its place, so none needs a key. */
const together = (views: readonly ReactNode[]) => createElement(Fragment, null, ...views);

/** The same list as long as it holds the same. */
function useSameList<Item>(list: readonly Item[]): readonly Item[] {
  const last = useRef(list);
  const { current } = last;
  if (list.length !== current.length || list.some((item, place) => item !== current[place])) last.current = list;
  return last.current;
}
