import { attachmentCaption } from '@/core/formats/attachment';
import { voiceFileName } from '@/core/storage/media/prepared-media-identity';
import { writtenText } from '@/model/activities/packet-text';
import type { ChatMessage } from '@/model/messages/message-records';
import { clipboard } from '@/platform/clipboard';

type FileMessage = Pick<ChatMessage, 'text' | 'attachment' | 'voice'>;

/**
 * Puts one photo on the clipboard, or else what is written with the files. Gives what to tell the user. `check` fails when
 * nobody waits for it any more.
 */
export async function copyChatFiles<Message extends FileMessage>(
  files: readonly Message[],
  load: (message: Message) => Promise<{ mime: string; bytes: Uint8Array }>,
  check: () => void,
): Promise<string> {
  check();
  const [file, ...others] = files;
  const { kind, mime } = file?.attachment ?? {};
  if (file && !others.length && kind === 'image' && (mime === 'image/jpeg' || mime === 'image/png')) {
    const coming = load(file).then(({ bytes }) => {
      check();
      return bytes;
    });
    await clipboard.setImage(coming, mime).catch(async () => {
      await coming;
      throw new Error('Не удалось скопировать фото. Попробуйте ещё раз.');
    });
    return 'Фото скопировано';
  }
  await copyMessageText(contactFileCopyText(files));
  return 'Подпись или название файла скопированы';
}

/** For each file its caption, or else its name. */
export function contactFileCopyText(files: readonly FileMessage[]): string {
  return files
    .map(file => {
      const { attachment, voice } = file;
      const caption = attachment && attachmentCaption(attachment);
      return caption?.trim() || writtenText(file).trim() || attachment?.name || voiceFileName(voice?.mime ?? '');
    })
    .join('\n\n');
}

export async function copyMessageText(text: string): Promise<void> {
  if (!(await clipboard.setText(text))) throw new Error('Не удалось скопировать текст. Попробуйте ещё раз.');
}
