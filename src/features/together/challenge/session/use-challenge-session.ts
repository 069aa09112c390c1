import { useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { refKey } from '@/model/activities/packet-text';
import type { MessageRef } from '@/model/messages/message-records';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import { askToDiscard } from '@/ui/kit/windows/ask-to-discard';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { useHeldUp } from '../../shared/use-held-up';
import { hasAnswered } from '../sending/send-challenge';
import { useChallengeDraft } from './use-challenge-draft';
import { useChallengeWork } from './use-challenge-work';
import { useChatChallenges, useReadSteps } from './use-chat-challenges';
import { useDestination } from './use-destination';
import { type ChallengePageName, usePages } from './use-pages';
import { usePlayback } from './use-playback';

export type ChallengePanelProps = {
  /** Of a group. */
  chat: OpenChat;
  /** Of the group. */
  name: string;
  participants: readonly ToolPerson[];
  /** What to open first; without it the challenges of the group are listed. */
  initialRoot?: MessageRef | undefined;
  /** Also of somebody who has left. */
  authorName: (publicKey: string) => string;
  onClose: () => void;
};

export type ChallengeSession = ReturnType<typeof useChallengeSession>;

/** How an open challenge window stands. What people do in it are functions beside this, which get it. */
export function useChallengeSession(props: ChallengePanelProps) {
  const { initialRoot, authorName, onClose } = props;
  // A step that is carried on leads into another group.
  const destination = useDestination();
  const { chat, name, participants } = destination.moved ?? props;
  const own = chat.publicKey;
  const index = useChatChallenges(chat);
  const [root, setRoot] = useState(initialRoot);
  const thread = root && index.threads.get(refKey(root));
  const playback = usePlayback(thread);
  useReadSteps(chat, thread?.events);
  const isHeldUp = useHeldUp(chat, thread?.events ?? []);
  const { pages, page, show, add, leave } = usePages(initialRoot ? 'thread' : 'list');
  const work = useChallengeWork(chat, () => playback.setPlaying(false));

  const isCreating = pages.includes('config') || page === 'transfer';
  const draft = useChallengeDraft({ chat, index, participants, isCreating });
  useBegunWork(draft.isTouched || work.isBusy);
  const isLocked = isCreating ? !!draft.saved.started : !!thread && hasAnswered(thread, own);

  return {
    chat,
    /** Of the group. */
    name,
    participants,
    own,
    nameOf: (key: string) => participants.find(({ publicKey }) => publicKey === key)?.name ?? authorName(key),
    photoOf: (key: string) => participants.find(({ publicKey }) => publicKey === key)?.photo,
    index,

    /** The challenge that is open; without a `thread` it has left the chat. */
    root,
    thread,
    setRoot,
    playback,
    isHeldUp,

    pages,
    /** The one that is seen. */
    page,
    show,
    leave,
    open(...next: readonly ChallengePageName[]) {
      work.say('');
      add(...next);
    },
    back() {
      work.say('');
      playback.setPlaying(false);
      if (pages.length === 1) return onClose();
      const below = () => show(pages.slice(0, -1));
      if (page !== 'config' && page !== 'transfer' && (page !== 'first' || isCreating)) return below();
      const leaveAll = () => {
        draft.clear();
        below();
      };
      if (isLocked || !draft.isTouched) return leaveAll();
      askToDiscard(leaveAll);
    },

    work,
    draft,
    /** A challenge is being made, and not the own step in one. */
    isCreating,
    /** What was written stands in the chat already. */
    isLocked,
    destination,
  };
}

/** Shows another challenge of the group. */
export function openThread({ setRoot, playback, show }: ChallengeSession, root: MessageRef): void {
  setRoot(root);
  playback.show(0);
  show(['list', 'thread']);
}
