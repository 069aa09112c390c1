import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { usePart, useWatched, type WatchedRecord } from '@/basics/use-part';
import type { OpenChat } from '@/chat/open-chat';
import { challengeMessage } from '@/model/activities/challenge/packet';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import {
  type PhotoPointPresentation,
  photoPointOverviewEntries,
  photoPointPresentation,
  photoPointThreadEntries,
} from '@/model/activities/photo-point/presentation';
import { photoPointKey } from '@/model/activities/photo-point/thread-record';
import type { PhotoPointTarget } from '@/model/activities/photo-point/threads';
import type { ChatTool, ToolChat } from '@/screens/chat/tools/chat-tool';
import type { ToolMessage } from '@/screens/message/bubble/tool-message';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { useShownEntries } from '../activity/use-shown-entries';
import { showEntries, useNewEntries } from '../seen/use-seen';
import { PhotoPointNews } from './activity';
import { PhotoPointDraftSheet } from './draft/draft-sheet';
import { PhotoPointForward } from './forward';
import { PhotoPointMessage } from './message-card';
import { PhotoPointSheet, type PhotoPointSheetProps } from './thread/thread-sheet';
import { photoPointCard } from './thread-card';

/** What is open: a new photo, or what people say about one, perhaps at one of the questions. Both go by their keys. */
export type OpenPhotoPoint = 'new' | { root: string; question?: string | undefined };

/** People ask where something is on a photo, and others show it. */
export const usePhotoPoint: ChatTool<OpenPhotoPoint> = tool => {
  const { chat, entries, nameOf, open, openMessage } = tool;
  const isRoom = !!chat && isPhotoRoom(chat);
  const presentation = useMemo(() => photoPointPresentation(entries, isRoom), [entries, isRoom]);
  const threads = useWatched(presentation);
  const { shown, onShown } = useShownEntries();
  const rootKeys = [...presentation.roots.keys()].join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a photo changes its form with the first question
  const messageOf = useMemo(() => {
    const show = (entry: ToolEntry) => {
      const target = threads.current().index.targets.get(entryKey(entry));
      if (target) open(usePhotoPoint, placeOf(target, entry));
    };
    return (entry: ToolEntry) => chat && photoPointMessage(entry, { chat, threads, nameOf, show });
  }, [chat, threads, nameOf, open, rootKeys]);
  return {
    messageOf,
    hidden: useMemo(() => hiddenMessages(presentation), [presentation]),
    onShown,
    strip: chat && (
      <PhotoPointNews
        chat={chat}
        entries={entries}
        threads={presentation}
        shown={shown}
        onOpen={entry => {
          const root = entryKey(entry);
          // A photo not by its message: that may belong to a challenge. A card leads to a chat of its own.
          if (presentation.roots.has(root)) open(usePhotoPoint, { root });
          else openMessage(entry);
        }}
      />
    ),
    window: photoPointWindow(tool, presentation),
  };
};

type ShownThreads = {
  chat: OpenChat;
  threads: WatchedRecord<PhotoPointPresentation>;
  nameOf: (publicKey: string) => string;
  show: (entry: ToolEntry) => void;
};

/** What the chat makes of a photo, and of what belongs to one. */
function photoPointMessage(entry: ToolEntry, { chat, threads, nameOf, show }: ShownThreads): ToolMessage | undefined {
  const key = entryKey(entry);
  const { index, roots } = threads.current();
  if (!index.targets.has(key)) return undefined;
  const open = () => show(entry);
  if (!roots.has(key)) return { open, press: entry.message.attachment ? undefined : open };
  return {
    isWide: true,
    open,
    press: open,
    below: state => (
      <ThreadCard chat={chat} threads={threads} root={key} nameOf={nameOf} receipt={state} onPress={open} />
    ),
  };
}

type ThreadCardProps = Omit<ShownThreads, 'show'> & { root: string; receipt: ReactNode; onPress: () => void };

/** It follows its thread by itself: no row of the chat is drawn for that. */
function ThreadCard({ chat, threads, root, nameOf, receipt, onPress }: ThreadCardProps) {
  const thread = usePart(threads, ({ roots }) => roots.get(root));
  const entries = thread ? photoPointThreadEntries(thread) : [];
  const [unread = 0] = useNewEntries([{ activity: 'point', chat, entries }]);
  if (!thread) return null;
  return <PhotoPointMessage card={photoPointCard(thread, unread, nameOf)} receipt={receipt} onPress={onPress} />;
}

/**
 * What belongs to a photo stands with it. An album shows no card, nor does the step of a challenge: there the questions stay
 * among the messages.
 */
function hiddenMessages({ hidden, rootOf, roots }: PhotoPointPresentation): ReadonlySet<string> {
  const hasCard = (key: string) => {
    const message = roots.get(rootOf.get(key)!)!.root.message;
    return message.attachment?.album === undefined && !challengeMessage(message);
  };
  return new Set([...hidden].filter(hasCard));
}

function photoPointWindow(tool: ToolChat<OpenPhotoPoint>, { index }: PhotoPointPresentation): ReactNode {
  const { chat, name, nameOf, people, opened, open, close, afterwards } = tool;
  if (!chat || !opened) return undefined;
  const leave = () => {
    close();
    afterwards();
  };
  const begin = mayBegin(chat) ? () => open(usePhotoPoint, 'new') : undefined;
  if (opened === 'new') {
    return (
      begin && (
        <PhotoPointDraftSheet
          chat={chat}
          recipientName={name}
          entries={[...index.threads.values()].map(({ root }) => root)}
          onExisting={entry => open(usePhotoPoint, { root: entryKey(entry) })}
          onSent={leave}
          onClose={close}
        />
      )
    );
  }
  const thread = index.threads.get(opened.root);
  return (
    thread && (
      <OpenThread
        chat={chat}
        thread={thread}
        initialQuestion={opened.question}
        company={{ people, nameOf }}
        onNew={begin}
        onClose={leave}
      />
    )
  );
}

/** Whether the chat is there for photos alone. In the room of an event people talk as in any other chat. */
function isPhotoRoom({ summary }: OpenChat): boolean {
  return summary?.purpose?.tool === 'point';
}

/** In the room of one card only whoever made that begins others. */
function mayBegin(chat: OpenChat): boolean {
  return !isPhotoRoom(chat) || chat.summary?.purpose?.creator === chat.publicKey;
}

/** Where a message belongs. Its photo stays open when the message itself goes. */
function placeOf({ thread, question }: PhotoPointTarget, entry: ToolEntry): Exclude<OpenPhotoPoint, 'new'> {
  const root = entryKey(thread.root);
  const isAsked = entryKey(entry) !== root && question && thread.questions.includes(question);
  return { root, question: isAsked ? photoPointKey(question.entry) : undefined };
}

type OpenThreadProps = Omit<PhotoPointSheetProps, 'onReadEntries' | 'onForwardPhoto'>;

function OpenThread(props: OpenThreadProps) {
  const { chat, thread } = props;
  const [forwarded, forward] = useState<ToolEntry>();
  const isVisible = useAppVisible();
  const show = (entries: readonly ToolEntry[]) => {
    if (isVisible) showEntries({ activity: 'point', chat, entries });
  };
  const overview = photoPointOverviewEntries(thread);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a list with the same entries is the same
  useEffect(() => show(overview), [chat, isVisible, overview.map(entryKey).join()]);
  return (
    <>
      <PhotoPointSheet {...props} onReadEntries={show} onForwardPhoto={forward} />
      {forwarded && <PhotoPointForward entry={forwarded} source={chat} onClose={() => forward(undefined)} />}
    </>
  );
}
