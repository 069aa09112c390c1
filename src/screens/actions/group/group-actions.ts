/*
 * Adds to the shared chat actions what a group needs: who has read a message, who has reacted to
 * it, whether it can be deleted for everyone, and complaints. Questions about readers and deletion
 * go through `useServerAnswer`, once there is a chat and something to ask about, while reactions
 * are read from the message itself. The shared actions are set up first, since the questions
 * depend on what they hold.
 */
import { useState } from 'react';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { askDeletionStatus } from '@/chat/groups/deletion/deletion-status';
import { memberEpoch } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import type { ReactionValue } from '@/model/messages/reactions';
import { useChatActions } from '@/screens/actions/shared/chat-actions';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useServerAnswer } from './server-answer';

/** A message, and what the user wants to know: who has read it, or who has chosen an emoji for it. */
type People = { message: GroupMessage; emoji?: ReactionValue };

type GroupActionsOptions = {
  chat: GroupConversation | undefined;
  /** As they are shown. */
  messages: readonly GroupMessage[];
  isReadOnly: boolean;
  focusComposer: () => void;
  /** Leads to a complaint about whoever wrote a message. */
  onReport?: ((message: GroupMessage) => void) | undefined;
};

export type GroupMessageActions = ReturnType<typeof useGroupMessageActions>;

/** What the user does with the messages of one group, one thing at a time. */
export function useGroupMessageActions({ chat, messages, isReadOnly, focusComposer, onReport }: GroupActionsOptions) {
  const own = chat?.publicKey ?? '';
  // `actions` is assigned further down, so this must not be called before that has happened.
  const current = (message: GroupMessage | undefined): GroupMessage | undefined =>
    message && actions.work.currentOf(message);
  const ownReactionTo = (message: GroupMessage | undefined) => current(message)?.groupReactions?.[own]?.emoji;
  const actions = useChatActions<GroupMessage>({
    chat,
    messages,
    isReady: chat !== undefined,
    isReadOnly,
    focusComposer,
    deletedForAll: 'Удалено у всех',
    // `deletionStatus` is declared below, which works because this runs after a failure and not
    // while the hook is being set up.
    onDeletionFailure: () => deletionStatus.recheck(),
  });
  const { work, selection, menu, close } = actions;
  const deletionStatus = useServerAnswer(chat && actions.deletion.messages, '', messages =>
    askDeletionStatus(chat!, messages),
  );

  const [people, setPeople] = useState<People>();
  // With an emoji there is nothing to ask, so looking at reactions doesn't load the readers.
  const asked = people && !people.emoji ? people.message : undefined;
  // The keys serve as a version: a new reader changes the string, and the list is loaded again.
  // Sorting keeps a mere change of order from doing that, as `b, a` and `a, b` both give `a:b`.
  const readBy = [...(current(asked)?.readBy ?? [])].sort().join(':');
  const readers = useServerAnswer(chat && asked, readBy, message => chat!.reads.readers(current(message) ?? message));
  const show = (next: People) => {
    // The sheet doesn't open during work or over a selection.
    if (work.isBusy || selection.isOpen) return;
    close();
    setPeople(next);
  };

  // `reactors` is worked out on each render, so somebody who changes their emoji drops out of an
  // open list. Of two reactions with the times 10 and 30, the one at 30 comes first.
  return {
    ...actions,
    covered: actions.covered || people !== undefined,
    ownReaction: ownReactionTo(menu) || undefined,
    react: useSteadyHandler(async (emoji: ReactionValue) => (current(menu) ? actions.react(emoji) : close())),
    deletionStatus,
    people,
    readers,
    /** Those who have chosen the emoji, newest first. */
    reactors: Object.entries(current(people?.message)?.groupReactions ?? {})
      .filter(([, { emoji }]) => emoji === people?.emoji)
      .sort(([, one], [, other]) => other.time - one.time)
      .map(([publicKey, { time }]) => ({ publicKey, time })),
    showReaders: useSteadyHandler((message: GroupMessage) => show({ message })),
    showReactionPeople: useSteadyHandler((message: GroupMessage, emoji: ReactionValue) => show({ message, emoji })),
    closePeople: useSteadyHandler(() => setPeople(undefined)),
    canReport: !!onReport && !!menu && !!chat && canReport(chat, menu),
    report: useSteadyHandler((message: GroupMessage) => {
      close();
      onReport?.(message);
    }),
  };
}

/** Members complain of members, as long as both are there. */
function canReport({ hub, summary, epoch, publicKey }: GroupConversation, { author }: GroupMessage): boolean {
  // The author must still have a member epoch, and the user's own must equal that of the
  // conversation. Nobody can complain about themselves.
  return (
    !hub.closed &&
    summary.state === 'active' &&
    author !== publicKey &&
    memberEpoch(summary, author) !== undefined &&
    memberEpoch(summary, publicKey) === epoch
  );
}
