import type { Attachment } from '@/core/formats/attachment';
import { fileNameFor } from '@/core/storage/cache/media-resource-loading';
import { files } from '@/platform/files';
import { newCacheFile } from '@/platform/new-cache-file';
import { shareSheet } from '@/platform/share-sheet';
import { coverChatWithMedia } from '@/ui/kit/windows/chat-cover';

/** Hands a copy of a file, under its own name, to another app; a browser saves it. */
export async function openNativeMedia(uri: string, { name, mime }: Attachment): Promise<void> {
  const uncover = coverChatWithMedia();
  const folder = `${newCacheFile('', 'share')}/`;
  try {
    const copy = folder + encodeURIComponent(fileNameFor(name));
    await files.copy(uri, copy);
    await shareSheet.shareFile(copy, { mimeType: mime || 'application/octet-stream' });
  } catch {
    await files.remove(folder).catch(() => {});
    throw new Error(
      'Не удалось открыть файл. Установите приложение для этого формата или воспользуйтесь пунктом «Отправить».',
    );
  } finally {
    uncover();
  }
}
