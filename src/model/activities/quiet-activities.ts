import { surprisePresentation } from './experiment/surprise';
import type { ToolEntry } from './packet-text';

/**
 * The messages of a personal chat that only move an activity on: they raise no notice and don't count as unread. Named by
 * author and id, with a colon between.
 */
export function quietActivityKeys(entries: readonly ToolEntry[], members: readonly string[]): ReadonlySet<string> {
  const people = members.map(publicKey => ({ publicKey, name: '' }));
  return surprisePresentation(entries, people).hidden;
}
