import { useMemo } from 'react';
import { usePart, useWatched, type WatchedRecord } from '@/basics/use-part';
import type { OpenChat } from '@/chat/open-chat';
import { challengeMessage } from '@/model/activities/challenge/packet';
import { type ChallengePresentation, challengePresentation } from '@/model/activities/challenge/presentation';
import { entryKey, entryRef, type ToolEntry } from '@/model/activities/packet-text';
import type { MessageRef } from '@/model/messages/message-records';
import type { ChatTool } from '@/screens/chat/tools/chat-tool';
import type { ToolMessage } from '@/screens/message/bubble/tool-message';
import { ChallengeCard } from './challenge-card';
import { ChallengePanel } from './challenge-panel';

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
  const roots = [...(presentation?.roots.keys() ?? [])].join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a card is there as soon as it is known what it belongs to
  const messageOf = useMemo(
    () => (entry: ToolEntry) =>
      chat && shownMessage(entry, { chat, challenges, nameOf, open: root => open(useChallenge, root) }),
    [chat, challenges, nameOf, open, roots],
  );
  return {
    messageOf,
    hidden: presentation?.hidden,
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
  nameOf: (publicKey: string) => string;
  open: (root: MessageRef) => void;
};

function shownMessage(entry: ToolEntry, { open, ...shown }: ShownChallenges): ToolMessage | undefined {
  const { roots, rootOf } = shown.challenges.current() ?? {};
  const root = rootOf?.get(entryKey(entry));
  const thread = root && roots?.get(root);
  if (!thread) return undefined;
  const show = () => open(entryRef(thread.root.entry));
  // An answer that came too late is a photo as any other.
  if (challengeMessage(entry.message)?.kind === 'entry') return { open: show };
  return { open: show, card: <Card {...shown} entry={entry} root={root} onOpen={show} /> };
}

type CardProps = Omit<ShownChallenges, 'open'> & { entry: ToolEntry; root: string; onOpen: () => void };

/** It follows its challenge by itself: no row of the chat is drawn for that. */
function Card({ chat, challenges, nameOf, entry, root, onOpen }: CardProps) {
  const { thread, completion } = usePart(challenges, shown => ({
    thread: shown?.roots.get(root),
    completion: !!shown?.completions.has(entryKey(entry)),
  }));
  return (
    thread && <ChallengeCard thread={thread} chat={chat} onOpen={onOpen} authorName={nameOf} completion={completion} />
  );
}
