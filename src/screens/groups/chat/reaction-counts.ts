import type { GroupMessage } from '@/model/messages/message-records';
import { REACTIONS } from '@/model/messages/reactions';
import type { ReactionCount } from '@/screens/message/bubble/bubble-props';

/** How many have chosen each emoji. */
export function reactionCounts({ groupReactions = {} }: GroupMessage, own: string): ReactionCount[] {
  const chosen = Object.values(groupReactions);
  const mine = groupReactions[own];
  return REACTIONS.flatMap(emoji => {
    const count = chosen.filter(reaction => reaction.emoji === emoji).length;
    const isMine = mine?.emoji === emoji;
    return count ? [{ emoji, count, mine: isMine, pending: isMine && !!mine.pending }] : [];
  });
}
