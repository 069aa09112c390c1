import { useContext, useMemo } from 'react';
import { usePart, useWatched, type WatchedRecord } from '@/basics/use-part';
import type { OpenChat } from '@/chat/open-chat';
import { challengeMessage } from '@/model/activities/challenge/packet';
import { type ChallengePresentation, challengePresentation } from '@/model/activities/challenge/presentation';
import { entryKey, entryRef, type ToolEntry } from '@/model/activities/packet-text';
import type { MessageRef } from '@/model/messages/message-records';
import type { ChatTool } from '@/screens/chat/tools/chat-tool';
import { CanOpenTools, type ToolMessage } from '@/screens/message/bubble/tool-message';
import { useShownEntries } from '../activity/use-shown-entries';
import { ChallengeCard } from './challenge-card';
import { ChallengePanel } from './challenge-panel';
import { useReadSteps } from './session/use-chat-challenges';

/** Something new, or what this message has begun. */
export type OpenChallenge = 'new' | MessageRef;

/** One of a group sets a task, and the others do it one after the other. */
export const useChallenge: ChatTool<OpenChallenge> = ({ chat, name, entries, people, nameOf, opened, open, close }) => {
  const groupId = chat?.summary?.id;
  const presentation = useMemo(
    () => (groupId ? challengePresentation(entries, { groupId, members: people }) : undefined),
    [entries, groupId, people],
  );
  const challenges = useWatched(presentation);
  const { shown, onShown } = useShownEntries();
  // The end of a challenge may be there before its last step, which takes longer.
  const cards = presentation && [...presentation.roots.keys(), ...presentation.completions.keys()].join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a card is there as soon as it is known what it belongs to
  const messageOf = useMemo(
    () => (entry: ToolEntry) =>
      chat && shownMessage(entry, { chat, challenges, shown, nameOf, open: root => open(useChallenge, root) }),
    [chat, challenges, shown, nameOf, open, cards],
  );
  return {
    messageOf,
    hidden: presentation?.hidden,
    onShown,
    window: chat && presentation && opened && (
      <ChallengePanel
        chat={chat}
        name={name}
        participants={people}
        initialRoot={opened === 'new' ? undefined : opened}
        authorName={nameOf}
        onClose={close}
      />
    ),
  };
};

type ShownChallenges = {
  chat: OpenChat;
  challenges: WatchedRecord<ChallengePresentation | undefined>;
  /** The messages on screen. */
  shown: WatchedRecord<ReadonlySet<string>>;
  nameOf: (publicKey: string) => string;
  open: (root: MessageRef) => void;
};

function shownMessage(entry: ToolEntry, { open, ...props }: ShownChallenges): ToolMessage | undefined {
  const { roots, rootOf, hidden } = props.challenges.current() ?? {};
  const key = entryKey(entry);
  const root = rootOf?.get(key);
  const thread = root && roots?.get(root);
  if (!thread) return undefined;
  const show = () => open(entryRef(thread.root.entry));
  // An answer that came too late is a photo as any other.
  if (challengeMessage(entry.message)?.kind === 'entry') return hidden?.has(key) ? { open: show } : undefined;
  return { open: show, namesQuoted: true, card: <Card {...props} entry={entry} root={root} onOpen={show} /> };
}

type CardProps = Omit<ShownChallenges, 'open'> & { entry: ToolEntry; root: string; onOpen: () => void };

/** It follows its challenge by itself: no row of the chat is drawn for that. */
function Card({ chat, challenges, shown, nameOf, entry, root, onOpen }: CardProps) {
  const { thread, completion } = usePart(challenges, known => ({
    thread: known?.roots.get(root),
    completion: !!known?.completions.has(entryKey(entry)),
  }));
  const isOnScreen = usePart(shown, keys => keys.has(entryKey(entry)));
  const isSeen = useContext(CanOpenTools) && isOnScreen;
  // The invitation is news, and the chat shows nothing else of it.
  useReadSteps(chat, isSeen && thread?.launch ? [thread.launch] : []);
  return (
    thread && <ChallengeCard thread={thread} chat={chat} onOpen={onOpen} authorName={nameOf} completion={completion} />
  );
}
