import { type AlbumMessage, type ImageAlbumGrouping, imageAlbumGroups } from '@/core/formats/image-album';

const nothingFolded: ImageAlbumGrouping<never> = { byHead: new Map(), headFor: new Map(), hidden: new Set() };

/**
 * The photos that were sent together stand in one row, that of the album's head. An album of which a photo was deleted or
 * can't be sent is shown photo by photo, and so is every album while messages are being selected.
 */
export function imageAlbumListProjection<Message extends AlbumMessage>(
  messages: readonly Message[],
  keyOf: (message: Message) => string,
  senderOf: (message: Message) => string,
  isSelecting = false,
): ImageAlbumGrouping<Message> {
  const albumOf = (message: Message) => `${senderOf(message)}:${message.attachment?.album?.id}`;
  const photos = messages.filter(({ attachment }) => attachment?.album);
  if (isSelecting || !photos.length) return nothingFolded;
  const broken = new Set(photos.filter(({ deleted, secureFailure }) => deleted || secureFailure).map(albumOf));
  const folded = imageAlbumGroups(messages, keyOf, senderOf);
  for (const [head, members] of folded.byHead) {
    if (!broken.has(albumOf(members[0]!))) continue;
    folded.byHead.delete(head);
    for (const key of members.map(keyOf)) {
      folded.headFor.delete(key);
      folded.hidden.delete(key);
    }
  }
  return folded;
}
