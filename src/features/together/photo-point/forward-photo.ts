import type { OpenChat } from '@/chat/open-chat';
import type { ToolEntry } from '@/model/activities/packet-text';
import { saveToolMessage } from '@/model/activities/shared-cards/delivery';

/**
 * Sends the photo of a message to another chat, without anything that was written with it. Gives the id of the copy once that is
 * stored there. `check` is asked after every wait, and throws when the copy isn't wanted any more.
 */
export async function forwardPhotoOnly(
  { message }: ToolEntry,
  source: OpenChat,
  target: OpenChat,
  check: () => void,
): Promise<string> {
  check();
  const { attachment } = message;
  if (message.deleted || attachment?.kind !== 'image') throw new Error(UNAVAILABLE);
  const prepared = await source.preparedMediaContext(message);
  const checkMedia = async () => {
    await prepared?.assertAvailable();
    check();
  };
  await checkMedia();
  const { meta, bytes } = await source.attachmentData(message);
  await checkMedia();
  if (meta.kind !== 'image' || meta.digest !== attachment.digest || bytes.length !== meta.bytes) {
    throw new Error(UNAVAILABLE);
  }
  const { caption: _, ...photo } = meta;
  return saveToolMessage(saved => target.sendAttachment(photo, bytes, { forwarded: true }, saved));
}

const UNAVAILABLE = 'Фото или этот вопрос больше недоступны.';
