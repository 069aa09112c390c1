import { decodeBase64 } from '@/core/crypto/codecs';
import { parseAttachment, parseFilePart } from '@/core/formats/attachment';
import { readMediaPartGroups, readMediaParts } from '@/core/formats/part-pipelines';
import type { GroupMessage } from '@/model/messages/message-records';
import { withMediaTransfer } from '../../media/transfer/transfer-slots';
import type { GroupCore } from '../conversation/group-core';
import { PendingGroupVideo } from '../video/pending-video';
import { assertPendingAccess } from './file-checks';
import { groupMediaPrefetch } from './part-prefetch';
import { createGroupPrefetchDisk } from './prefetch-disk';
import { isPeerFilm, prefetchKey } from './remote-file';
import { fetchArchiveParts, openArchivePart } from './server-parts';

/** Fetches what is there already of a file that its sender is still uploading. Does nothing while another file has the place. */
export async function fetchAhead(
  chat: GroupCore,
  message: GroupMessage,
  uploaded: readonly number[],
  signal: AbortSignal,
): Promise<void> {
  if (!uploaded.length || message.remote?.format !== 2) return;
  const { hub } = chat;
  const key = prefetchKey(message);
  const attachment = parseAttachment(message.attachment);
  const prefetch = groupMediaPrefetch(chat, key, true, attachment.parts, createGroupPrefetchDisk);
  if (!prefetch) return;
  const newVideo = () => new PendingGroupVideo(chat, message, attachment.bytes, attachment.parts);
  const video = isPeerFilm(message) ? prefetch.pendingVideo(newVideo) : undefined;
  const missing = await prefetch.missing(uploaded);
  if (!missing.length) return;

  const isOver = () => !hub.mediaActive || groupMediaPrefetch(chat, key) !== prefetch;
  const take = async (places: readonly number[], runSignal: AbortSignal) => {
    if (isOver()) return;
    const check = () => assertPendingAccess(chat, message, runSignal);
    const indexes = places.map(place => missing[place]!);
    check();
    const boxes = await fetchArchiveParts(chat, message, indexes, runSignal);
    check();
    for (const [place, sealed] of boxes.entries()) {
      const index = indexes[place]!;
      if (isOver()) return;
      if (!video) {
        await prefetch.save(index, sealed);
        continue;
      }
      const part = await openArchivePart(chat, message, index, sealed, runSignal);
      check();
      if (isOver()) return;
      video.accept(index, decodeBase64(parseFilePart(part, attachment, index)));
      prefetch.touch();
    }
  };
  await withMediaTransfer('receive', signal, () => {
    if (hub.groupFileReadBatch) return readMediaPartGroups(missing.length, signal, take);
    return readMediaParts(missing.length, signal, (place, runSignal) => take([place], runSignal));
  });
}
