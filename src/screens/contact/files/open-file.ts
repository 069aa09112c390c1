/*
 * Copies a file into a cache folder of its own and opens the share sheet on the copy. Space is
 * reserved before copying, and a failure at any step from there removes the copy and ends in one
 * text for the user.
 */
import type { Attachment } from '@/core/formats/attachment';
import { fileNameFor } from '@/core/storage/cache/media-resource-loading';
import { reserveTemporaryCache } from '@/core/storage/cache/temporary-cache';
import { files } from '@/platform/files';
import { newCacheFile } from '@/platform/new-cache-file';
import { shareSheet } from '@/platform/share-sheet';
import { coverChatWithMedia } from '@/ui/kit/windows/chat-cover';

/**
 * In milliseconds: 24 × 60 × 60 × 1000.
 */
const DAY = 86_400_000;

/** Hands a file, under its own name, to another app, which has a day to read it; a browser saves it. */
export async function openNativeMedia(uri: string, { name, mime, bytes }: Attachment): Promise<void> {
  const uncover = coverChatWithMedia();
  const folder = `${newCacheFile('', 'share')}/`;
  // The name becomes part of a URI: "a #1.pdf" turns into "a%20%231.pdf", as a bare # would cut
  // the path short.
  const copy = folder + encodeURIComponent(fileNameFor(name));
  const reservation = await reserveTemporaryCache({
    key: folder,
    kind: 'media',
    bytes,
    expires: Date.now() + DAY,
    preserveUntilExpiry: true,
    // The file goes first, then the folder that held it.
    async remove() {
      await files.remove(copy);
      await files.remove(folder);
    },
  }).catch(() => undefined);
  try {
    // A failed reservation was turned into undefined above, so it is raised here, inside the
    // `try`, where the cover is still taken away.
    if (!reservation) throw new Error('No room for the copy');
    await files.borrow(uri, copy);
    await shareSheet.shareFile(copy, { mimeType: mime || 'application/octet-stream' });
    reservation.release();
  } catch {
    // A failed cleanup is ignored so that it can't replace the text below.
    await reservation?.remove().catch(() => {});
    throw new Error(
      'Не удалось открыть файл. Установите приложение для этого формата или воспользуйтесь пунктом «Отправить».',
    );
  } finally {
    uncover();
  }
}
