import { type Group, isGroupActive } from '../../messages/groups/group-record';
import { surprisePresentation } from '../experiment/surprise';
import type { ExperimentThread } from '../experiment/threads';
import { refKey, type ToolEntry } from '../packet-text';
import { photoPointPresentation } from '../photo-point/presentation';
import { type PhotoPointThread, photoPointCardAuthor } from '../photo-point/thread-record';
import type { TogetherSharedCardRecord } from './card-text';

/** The discussion that a card leads to, by its tool. */
export type SharedCardDiscussion = { root: ToolEntry } & (
  | { photoThread: PhotoPointThread; surpriseThread?: never }
  | { surpriseThread: ExperimentThread; photoThread?: never }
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

/**
 * Finds what the cards of a room lead to among its messages; nothing for one that can't be opened any more. However many they
 * are, the messages are read once.
 */
export function readTogetherRoom(
  { purpose, members }: Pick<Group, 'purpose' | 'members'>,
  entries: readonly ToolEntry[],
): (card: TogetherSharedCardRecord) => SharedCardDiscussion | undefined {
  const isAboutPhotos = purpose?.tool === 'point';
  const photos = isAboutPhotos ? photoPointPresentation(entries, true).roots : undefined;
  const surprises = isAboutPhotos ? undefined : surprisePresentation(entries, members).roots;
  return ({ creator, root: { author, id } }) => {
    const key = refKey({ author, id });
    const photoThread = photos?.get(key);
    const surpriseThread = surprises?.get(key);
    const root = photoThread?.root ?? surpriseThread?.root.entry;
    if (!root || root.message.forwarded) return undefined;
    if (surpriseThread) return { root, surpriseThread };
    return photoThread && photoPointCardAuthor(photoThread) === creator ? { root, photoThread } : undefined;
  };
}
