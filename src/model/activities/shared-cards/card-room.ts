import { type Group, isGroupActive } from '../../messages/groups/group-record';
import { type SurprisePresentation, surprisePresentation } from '../experiment/surprise';
import type { ExperimentThread } from '../experiment/threads';
import { refKey, type ToolEntry } from '../packet-text';
import { type PhotoPointPresentation, photoPointPresentation } from '../photo-point/presentation';
import { type PhotoPointThread, photoPointCardAuthor } from '../photo-point/thread-record';
import { readTogetherSharedCard, type TogetherSharedCardRecord } from './card-text';

/** The discussion that a card leads to, by its tool. */
export type SharedCardDiscussion = { root: ToolEntry } & (
  | { photo: PhotoPointPresentation; photoThread: PhotoPointThread; surprise?: never; surpriseThread?: never }
  | { surprise: SurprisePresentation; surpriseThread: ExperimentThread; photo?: never; photoThread?: never }
);

/** Whether the group still is the room of this card, with `member` in it and the creator in charge. */
export function matchesTogetherSharedRoom(
  card: TogetherSharedCardRecord,
  member: string,
  group: Group | null | undefined,
): group is Group {
  const purpose = group?.purpose;
  return (
    group?.id === card.roomId &&
    isGroupActive(group) &&
    purpose?.kind === 'together' &&
    purpose.tool === card.tool &&
    purpose.cardId === card.cardId &&
    purpose.creator === card.creator &&
    group.members.some(({ publicKey }) => publicKey === member) &&
    group.members.some(({ publicKey, role }) => publicKey === card.creator && role === 'admin')
  );
}

/** Finds what the card leads to among the messages of its room, or nothing when it can't be opened any more. */
export function resolveTogetherSharedCard(
  card: TogetherSharedCardRecord,
  member: string,
  group: Group | null | undefined,
  entries: readonly ToolEntry[],
): SharedCardDiscussion | undefined {
  if (!matchesTogetherSharedRoom(card, member, group)) return undefined;
  const root = entries.find(({ message, author }) => author === card.root.author && message?.id === card.root.id);
  if (!root || root.message.deleted || root.message.forwarded || readTogetherSharedCard(root)) return undefined;

  const key = refKey(card.root);
  if (card.tool === 'point') {
    const photo = photoPointPresentation(entries);
    const photoThread = photo.roots.get(key);
    const isSound = photoThread?.root === root && photoPointCardAuthor(photoThread) === card.creator;
    return isSound ? { root, photo, photoThread } : undefined;
  }
  const surprise = surprisePresentation(entries, group.members);
  const surpriseThread = surprise.roots.get(key);
  return surpriseThread?.root.entry === root ? { root, surprise, surpriseThread } : undefined;
}
