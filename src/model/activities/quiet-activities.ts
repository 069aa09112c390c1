import { quietChallengeSteps } from './challenge/presentation';
import { surprisePresentation } from './experiment/surprise';
import type { ToolEntry } from './packet-text';

/**
 * The messages of a chat that only move an activity on: they raise no notice and don't count as unread. Named by author
 * and id, with a colon between. Only groups have challenges.
 */
export function quietActivityKeys(entries: readonly ToolEntry[], groupId?: string): ReadonlySet<string> {
  // Who is in the chat doesn't matter here.
  const quiet = surprisePresentation(entries, []).hidden;
  if (groupId !== undefined) for (const key of quietChallengeSteps(entries, groupId)) quiet.add(key);
  return quiet;
}
