import { t } from '@/core/i18n/language';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import { acquireMediaResource } from '@/core/storage/cache/media-resources';
import { voiceFileName } from '@/core/storage/media/prepared-media-identity';
import type { ChatMessage } from '@/model/messages/message-records';
import { savingModule } from '@/native/saving';
import { shareSheet } from '@/platform/share-sheet';
import { copyForExternalApp } from './external-copy';

/** A message that is ready for other apps. */
export type MessageShare = {
  share(): Promise<void>;
  /** For a file: false when the user gave up. */
  save?(): Promise<boolean>;
  /** Deletes the copy, unless another app has got it. */
  dispose(): void;
};

/** `source`: the chat that the message is in. */
export async function prepareMessageShare(
  source: MediaSource | undefined,
  message: ChatMessage,
): Promise<MessageShare> {
  const { text, attachment, voice } = message;
  const file = attachment ?? (voice && { name: voiceFileName(voice.mime), mime: voice.mime, kind: 'file' });
  if (!file) return { share: () => shareSheet.shareText(text), dispose() {} };
  if (!(await shareSheet.available())) throw new Error('Меню отправки недоступно на этом устройстве.');
  if (!source) throw new Error('Диалог не готов.');

  const { name, mime, kind } = file;
  // Held as long as the copy: in a browser that is read where the original lies.
  const { promise, release } = acquireMediaResource(source, message);
  try {
    const copy = await copyForExternalApp((await promise).url, name);
    return {
      share() {
        copy.handOver();
        return shareSheet.shareFile(copy.uri, { mimeType: mime, dialogTitle: t('Отправить') });
      },
      async save() {
        copy.handOver();
        if (kind === 'file') return savingModule().saveFile(copy.uri, name, mime);
        return (await savingModule().saveGallery(copy.uri, name, mime)) !== false;
      },
      dispose() {
        void copy.dispose();
        release();
      },
    };
  } catch (error) {
    release();
    throw error;
  }
}
