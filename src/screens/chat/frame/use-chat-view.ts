import { type RefObject, useEffect, useMemo, useState } from 'react';
import { useWatched } from '@/basics/use-part';
import type { OpenChat } from '@/chat/open-chat';
import { type AnyMessage, keyInChat, type MessageRef, type QuotedRef } from '@/model/messages/message-records';
import type { ChatTargetKey } from '@/model/messages/unsent/drafts';
import type { ChatActions } from '@/screens/actions/shared/chat-actions';
import { useCallBusy, useMessenger } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useAppVisible, useMediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import type { GrowingMessageInputHandle } from '../composer/growing-input';
import { useComposer } from '../composer/use-composer';
import type { useChatTyping } from '../composer/use-typing';
import { useChatSearch } from '../search/use-chat-search';
import { useChosenRow } from '../timeline/use-chosen-row';
import { useRowHandlers } from '../timeline/use-row-handlers';
import type { ToolChat } from '../tools/chat-tool';
import { useChatTools } from '../tools/use-chat-tools';
import { useChatFrame } from './use-chat-frame';
import { useChatRequest } from './use-chat-request';

type ChatViewOptions<Message extends AnyMessage> = Pick<ToolChat, 'name' | 'clearedAt' | 'people' | 'nameOf'> & {
  chat: OpenChat | undefined;
  owner: string | undefined;
  target: ChatTargetKey;
  /** As they are shown. */
  messages: readonly Message[];
  actions: ChatActions<Message>;
  input: RefObject<GrowingMessageInputHandle | null>;
  typing: ReturnType<typeof useChatTyping>;
  /** A window of the screen lies over the chat. */
  isWindowOpen: boolean;
  canWrite: boolean;
  /** What is on screen counts as seen. */
  canRead: boolean;
  /** The chat is one between people: they can do more in it than talk. */
  hasTools: boolean;
  /** Leads to the message with this key. */
  showMessage: (key: string) => void;
  /** Leads to the message that another one answers. */
  showQuoted: (quoted: QuotedRef) => void;
  /** The user goes to another place in the chat. */
  onLeavePlace?: () => void;
  /** Gets why something could not be sent, translated; the empty text with each new attempt. */
  onFailure: (text: string) => void;
  onBack: () => void;
};

export type ChatView<Message extends AnyMessage = AnyMessage> = ReturnType<typeof useChatView<Message>>;

/** What all open chats have, and what of it lies over what: `isVisible` and `isFree` are the answer to that. */
export function useChatView<Message extends AnyMessage>(options: ChatViewOptions<Message>) {
  const { chat, owner, target, messages, actions, input, isWindowOpen, canWrite, hasTools, name, people, nameOf } =
    options;
  const { replies, covered, menu } = actions;
  const isSelecting = actions.selection.isOpen;
  const isChatCovered = useMessenger(({ chatCovered }) => chatCovered);
  const isCalling = useCallBusy();
  const isInFront = [useAppVisible(), !isChatCovered, !useMediaViewerVisible()].every(Boolean);

  const showNewest = useSteadyHandler((isAnimated: boolean) => {
    options.onLeavePlace?.();
    list.current?.showNewest(isAnimated);
  });
  const toNewest = useSteadyHandler(() => showNewest(true));
  // A tool that is opened from the menu of a message opens as that closes.
  const canHaveTool = canWrite && hasTools && !isWindowOpen && !isSelecting && (!covered || !!menu);
  const tools = useChatTools({
    chat,
    name,
    clearedAt: options.clearedAt,
    people,
    nameOf,
    messages,
    canWrite: canWrite && hasTools,
    canStay: canHaveTool,
    isFree: canHaveTool && !isChatCovered,
    replies,
    showNewest: toNewest,
    afterwards: toNewest,
    begin: useSteadyHandler((open: () => void) => {
      if (composer.isVoiceBusy) return;
      composer.putAway();
      open();
    }),
  });
  /** Whoever answers an older message still sees it while they write. */
  const showAnswered = () => {
    if (replies.reply && !frame.isTailSeen) options.showQuoted(replies.reply);
    else showNewest(false);
  };
  /** The user has turned to nothing else in the chat. */
  const isOnTop = !isWindowOpen && !covered && !tools.isOpen;
  /** They have the chat itself before their eyes. */
  const isVisible = isInFront && isOnTop;
  /** And does nothing with its messages. */
  const isFree = isVisible && !isSelecting;

  const composer = useComposer({
    chat,
    owner,
    target,
    input,
    replies,
    typing: options.typing,
    isFree,
    canWrite,
    onFailure: options.onFailure,
    onAccepted: () => showNewest(true),
  });
  const { isVoiceBusy, attaching } = composer;
  const isOccupied = isSelecting || isVoiceBusy || !!attaching;
  const canSearch = isVisible && !isOccupied;
  const search = useChatSearch({
    messages,
    // It waits below a call, a photo and another app.
    isEnabled: isOnTop && !isOccupied,
    jump(isAsked) {
      options.onLeavePlace?.();
      // A window over the chat would end the search.
      const isOpened = found && (isAsked || !place) && tools.showHidden(found);
      if (!isOpened && foundKey !== undefined) options.showMessage(foundKey);
    },
  });
  const found = useMemo(
    () => (search.key === undefined ? undefined : messages.find(message => keyInChat(message) === search.key)),
    [messages, search.key],
  );
  const place = found && tools.placeOf(found);
  const foundKey = place ? keyInChat(place) : search.key;
  const frame = useChatFrame({ isVisible, isSearching: search.open, canSee: isVisible && options.canRead });
  const { list, visibility } = frame;
  useChosenRow(list, menu, isSelecting);
  useChatRequest(owner, target, () => showNewest(false));

  const exit = useSteadyHandler(() => {
    if (!isFree || isVoiceBusy) return;
    input.current?.blur();
    options.onBack();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the quotes look again when a message has changed
  const quotes = useMemo(
    () => ({ messageOf: (quoted: MessageRef) => chat?.messageOf(quoted), nameOf }),
    [messages, chat, nameOf],
  );
  const openQuote = useSteadyHandler((quoted: QuotedRef) => {
    options.onLeavePlace?.();
    const found = quotes.messageOf(quoted);
    if (!found || !tools.showHidden(found)) options.showQuoted(quoted);
  });
  /** Where a window of the screen leads that closes in this moment: until then no tool opens. */
  const [located, locate] = useState<Message>();
  const showLocated = useSteadyHandler((message: Message) => {
    options.onLeavePlace?.();
    if (!tools.showHidden(message)) options.showMessage(keyInChat(message));
  });
  useEffect(() => {
    if (!located) return;
    locate(undefined);
    showLocated(located);
  }, [located, showLocated]);
  const { open, answer, retry } = useRowHandlers<Message>(chat, actions);
  const { beginCleanCopy: cleanCopy } = actions.forwarding;
  return {
    chat,
    messages,
    /** For the quotes of the messages. */
    quotes: useWatched(quotes),
    actions,
    canWrite,
    nameOf,
    isInFront,
    isVisible,
    isFree,
    /** Something lies over the chat, or is being done at its lower end. */
    isCovered: isChatCovered || isWindowOpen || covered || tools.isOpen || isVoiceBusy || attaching !== undefined,
    /** What is being done at the lower end of the chat doesn't give way to the timeline. */
    isBottomHeld: isSelecting || composer.isEmojiOpen || isVoiceBusy,
    /** Messages may be heard. */
    canPlay: isInFront && !isWindowOpen && !tools.isOpen && !isVoiceBusy && !isCalling,
    tools,
    /** Its key is that of the message by which the timeline shows the match. */
    search: { ...search, key: foundKey },
    frame,
    composer,
    showNewest,
    showAnswered,
    locate,
    /** What rows do when they are pressed. All functions stay the same for the life of the chat. */
    rowActions: useMemo(
      () => ({ open, answer, exit, openQuote, cleanCopy, retry, measure: visibility.rowRef }),
      [open, answer, exit, openQuote, cleanCopy, retry, visibility],
    ),
    /** What the header of the chat leads to. */
    ways: {
      isSearchOpen: search.open,
      canSearch,
      onBack: options.onBack,
      onSearch() {
        composer.setEmojiOpen(false);
        search.show();
      },
    },
  };
}
