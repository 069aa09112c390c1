import { createElement, Fragment, type ReactNode, useMemo, useRef, useState } from 'react';
import { messageKey } from '@/model/activities/chat-steps';
import type { ToolEntry } from '@/model/activities/packet-text';
import type { AnyMessage } from '@/model/messages/message-records';
import type { ToolMessage } from '@/screens/message/bubble/tool-message';
import type { MessageAction } from '@/screens/message/press/context-menu';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { type ChatTool, chatTools, type ToolChat } from './chat-tool';

/** Runs what opens a tool, unless the user is in the middle of something. */
type Begin = (open: () => void) => void;

type ChatToolsOptions<Message> = Omit<ToolChat, 'entries'> & {
  messages: readonly Message[];
  canWrite: boolean;
  /** It stays the same function. */
  begin: Begin;
};

/** All tools of one open chat. One of them at a time lies over it. */
export function useChatTools<Message extends AnyMessage>(options: ChatToolsOptions<Message>) {
  const { messages, canWrite, begin, ...shown } = options;
  const { chat, isFree } = shown;
  const [tools] = useState(chatTools);
  const entryOf = useMemo(
    () =>
      (message: AnyMessage): ToolEntry => ({ message, author: chat?.authorOf(message) ?? '' }),
    [chat],
  );
  const entries = useMemo(() => messages.map(entryOf), [messages, entryOf]);
  const [holder, setHolder] = useState<ChatTool>();
  const parts = tools.map(tool => tool({ ...shown, entries, isFree: isFree && (holder ?? tool) === tool }));
  const opened = tools.find((_, place) => parts[place]!.isOpen);
  if (opened !== holder) setHolder(() => opened);

  const makers = useSameList(parts.flatMap(({ messageOf }) => messageOf ?? []));
  const hidden = useSameList(canWrite ? parts.flatMap(part => part.hidden ?? []) : []);
  const messageOf = useMemo(
    () =>
      (message: AnyMessage): ToolMessage | undefined => {
        const entry = entryOf(message);
        for (const make of makers) {
          const made = make(entry);
          if (made) return startedBy(begin, made);
        }
      },
    [entryOf, makers, begin],
  );

  return {
    isOpen: opened !== undefined,
    windows: together(parts.map(({ window }) => window)),
    banners: together(parts.map(({ banner }) => banner)),
    strips: isFree && !opened && together(parts.map(({ strip }) => strip)),
    composerRows: canWrite
      ? rowsStartedBy(
          begin,
          parts.flatMap(({ composerRows = [] }) => composerRows),
        )
      : [],
    messageOf,
    /** The messages without those that stand in a tool alone. */
    left: useMemo(
      () => (hidden.length ? messages.filter((_, place) => !isAmong(hidden, entries[place]!)) : messages),
      [messages, entries, hidden],
    ),
    /** Opens the tool that alone shows a message; false for all others. */
    showHidden(message: AnyMessage): boolean {
      if (!isAmong(hidden, entryOf(message))) return false;
      messageOf(message)?.open?.();
      return true;
    },
    onShown: useSteadyHandler((seen: readonly AnyMessage[]) => {
      for (const { onShown } of parts) onShown?.(seen.map(entryOf));
    }),
  };
}

function isAmong(sets: readonly ReadonlySet<string>[], entry: ToolEntry): boolean {
  return sets.some(keys => keys.has(messageKey(entry)));
}

function startedBy(begin: Begin, { open, press, menuRows = [], ...made }: ToolMessage): ToolMessage {
  return {
    ...made,
    open: open && (() => begin(open)),
    press: press && (() => begin(press)),
    menuRows: rowsStartedBy(begin, menuRows),
  };
}

function rowsStartedBy(begin: Begin, rows: readonly MessageAction[]): MessageAction[] {
  return rows.map(row => ({ ...row, run: () => begin(row.run) }));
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
