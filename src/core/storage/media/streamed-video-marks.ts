import type { Identity } from '@/core/crypto/identity';
import { streamingVideoModule } from '@/native/streaming-video';
import { attachmentBlobs } from './blob-store';
import type { MediaSender } from './personal-media-guards';

const MARK = /:(me|peer):([0-9a-f]{32}):streamed-video$/;

const markOf = ({ publicKey }: Pick<Identity, 'publicKey'>, peer: string, from: MediaSender, id: string) =>
  `file:${publicKey}:${peer}:${from}:${id}:streamed-video`;

/**
 * Notes among the files of a message that the device's video module keeps its video. Comes before anything is kept: whoever
 * deletes the files, also those of a whole contact, finds the video by it.
 */
export function markStreamedVideo(identity: Identity, peer: string, from: MediaSender, id: string): Promise<void> {
  return attachmentBlobs.set(markOf(identity, peer, from, id), '1');
}

/** Keeps the video when this message is deleted: it lives on in another one. */
export function unmarkStreamedVideo(identity: Identity, peer: string, from: MediaSender, id: string): Promise<void> {
  return attachmentBlobs.remove(markOf(identity, peer, from, id));
}

/** Deletes the streamed video of a message, if it has one. Its mark goes with the other files. */
export async function removeStreamedVideo(
  identity: Identity,
  peer: string,
  from: MediaSender,
  id: string,
): Promise<void> {
  const mark = markOf(identity, peer, from, id);
  if ((await attachmentBlobs.get(mark)) !== null) await removeMarkedVideos([mark]);
}

/** Deletes the streamed videos that are noted among these keys of stored files: the film, its source and its key. */
export async function removeMarkedVideos(keys: readonly string[]): Promise<void> {
  for (const key of keys) {
    const [, from, id] = MARK.exec(key) ?? [];
    if (id) await streamingVideoModule().mediaV2RemoveTransfer?.(id, from === 'me' ? 'send' : 'receive');
  }
}

/** Deletes all streamed videos of a deleted profile. Comes before its files are deleted, and with them the marks. */
export async function clearStreamedVideoOwner(owner: string): Promise<void> {
  await removeMarkedVideos(await attachmentBlobs.keys(`file:${owner}:`));
}
