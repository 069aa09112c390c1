import { quietChallengeSteps } from './challenge/quiet-steps';
import { stepKey } from './chat-steps';
import { surprisePresentation } from './experiment/surprise';
import type { ToolEntry } from './packet-text';

/**
 * The messages of a chat that only move an activity on: they raise no notice and don't count as unread. Named by author
 * and id, with a colon between. Only groups have challenges.
 */
export function quietActivityKeys(
  entries: readonly ToolEntry[],
  members: readonly string[],
  groupId?: string,
): ReadonlySet<string> {
  const people = members.map(publicKey => ({ publicKey, name: '' }));
  const quiet = new Set<string>();
  for (const { actions, conflict, incomplete } of surprisePresentation(entries, people).roots.values()) {
    // When somebody comes or leaves, the chat shows them again: that makes no news of them.
    if (!conflict && !incomplete) for (const action of actions) quiet.add(stepKey(action));
  }
  if (groupId !== undefined) for (const key of quietChallengeSteps(entries, groupId)) quiet.add(key);
  return quiet;
}
