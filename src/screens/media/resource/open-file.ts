import type { Attachment } from '@/core/formats/attachment';
import { coverChatWithMedia } from '@/ui/kit/windows/chat-cover';
import { openCopy } from './external-copy';

/** Hands a file, under its own name, to another app, which has a day to read it; a browser saves it. */
export async function openNativeMedia(uri: string, { name, mime }: Pick<Attachment, 'name' | 'mime'>): Promise<void> {
  const uncover = coverChatWithMedia();
  try {
    await openCopy(uri, name, mime || 'application/octet-stream');
  } catch {
    throw new Error(
      'Не удалось открыть файл. Установите приложение для этого формата или воспользуйтесь пунктом «Отправить».',
    );
  } finally {
    uncover();
  }
}
