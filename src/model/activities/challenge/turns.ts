import { sharedTime } from '@/basics/shared-time';
import { stepAuthor } from '../chat-steps';
import { type ChallengeThread, isOnServer } from './threads';

/**
 * Whether it is this member's turn to answer. In an ordered challenge there are turns as long as the server has its first photo:
 * whoever hasn't fetched that by then never sees the challenge, and the others don't wait for them.
 */
export function canContributeChallenge(thread: ChallengeThread, member: string, now = sharedTime()): boolean {
  const { present, contributions, root } = thread;
  if (!isOpen(thread) || thread.completed) return false;
  const answered = new Set(contributions.map(stepAuthor));
  const waiting = present.filter(person => !answered.has(person));
  return root.packet.mode === 'ordered' && isOnServer(thread, now) ? waiting[0] === member : waiting.includes(member);
}

/** The owner may finish at any time, the others once every participant has answered. */
export function canFinishChallenge(thread: ChallengeThread, member: string): boolean {
  const { participants, contributions, root } = thread;
  const everybodyAnswered = contributions.length === participants.length;
  return isOpen(thread) && participants.includes(member) && (member === stepAuthor(root) || everybodyAnswered);
}

function isOpen({ launch, completion, incomplete }: ChallengeThread): boolean {
  return Boolean(launch) && !completion && !incomplete;
}
