/*
 * Brings the letters shared with one contact into the chat with them. The runtime's letters are
 * filtered by peer and then go two ways: those that still wait to be opened fill the banner, while
 * the moments in a letter's life become dated events with cards. Messages that carry an invitation
 * get a card of their own, whose press leads to the letter.
 */
import { useMemo } from 'react';
import { openSocial } from '@/chat/letters/social-runtime';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import { t } from '@/core/i18n/language';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import type { AnyMessage } from '@/model/messages/message-records';
import type { ChatTool, ToolEvent } from '@/screens/chat/tools/chat-tool';
import type { ToolMessage } from '@/screens/message/bubble/tool-message';
import { JointEnvelopeInvitation, openInvitation } from './joint-invitation';
import { type LetterNews, SupportChatCard } from './letter-card';
import { PinnedChatEnvelopes } from './pinned-letters';

/** Letters in the chat of the two who write them, and the way to all else that they do together. */
export const useChatLetters: ChatTool = ({ chat, name, clearedAt = 0, isFree }) => {
  const peer = chat?.peer;
  // Takes the whole list from the runtime and filters it in the memo below, so that `letters`
  // stays the same array until the list or the peer changes. The memo of the events depends on
  // that.
  const all = useSocialRuntime(({ letters }) => letters);
  const letters = useMemo(() => all.filter(letter => letter.peer === peer), [all, peer]);
  // Clearing the chat empties the banner too: after a clearedAt of 800, a letter with the time 500
  // is no longer pinned.
  const awaited = letters.filter(letter => isAwaited(letter) && letter.time > clearedAt);
  return {
    composerRows: peer ? [{ title: t('Вместе'), icon: 'sparkle', isShining: true, run: () => openSocial(peer) }] : [],
    banner: <PinnedChatEnvelopes key={peer} letters={awaited} name={name} isVisible={isFree} />,
    events: useMemo(() => letters.flatMap(letter => eventsOf(letter, name)), [letters, name]),
    messageOf: useMemo(() => (peer ? ({ message }) => invitationOf(message, peer) : undefined), [peer]),
  };
};

/**
 * Serves the banner and eventsOf alike: a letter that waits gets no 'received' event, so it isn't
 * told of in both places.
 */
const isAwaited = ({ from, openedAt, declinedAt }: SocialLetter) =>
  from === 'peer' && openedAt === undefined && declinedAt === undefined;

/** What has become of a letter, each at its time. */
function eventsOf(letter: SocialLetter, name: string): ToolEvent[] {
  const { from, mode, time, openedAt, declinedAt, recipientSeenAt } = letter;
  const isJoint = mode === 'together';
  const isOwn = from === 'me';
  // An undefined time drops the moment. An own joint letter seen at 10 and opened at 20 gives
  // 'seen' and 'opened'. One from the peer gives 'received' only when it no longer waits, but
  // dated with the letter's own time, not that of its opening.
  const moments: readonly [LetterNews, number | undefined][] = [
    ['seen', isJoint && isOwn ? recipientSeenAt : undefined],
    ['declined', isJoint && isOwn ? declinedAt : undefined],
    ['received', isOwn || isAwaited(letter) ? undefined : time],
    ['opened', isJoint ? openedAt : undefined],
  ];
  return moments.flatMap(([news, time]) =>
    time === undefined
      ? []
      : {
          key: `letter:${news}:${socialLetterRef(letter)}`,
          time,
          card: () => <SupportChatCard letter={letter} news={news} name={name} />,
        },
  );
}

/**
 * A deleted message yields no card, even if it still carries its invitation.
 */
function invitationOf({ togetherInvite, deleted }: AnyMessage, peer: string): ToolMessage | undefined {
  if (!togetherInvite || deleted) return undefined;
  return {
    card: <JointEnvelopeInvitation invite={togetherInvite} peer={peer} />,
    press: () => openInvitation(togetherInvite, peer),
  };
}
