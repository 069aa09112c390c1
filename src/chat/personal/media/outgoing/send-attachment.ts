import { sharedTime } from '@/basics/shared-time';
import { hex } from '@/core/crypto/codecs';
import { type Attachment, attachmentLabel, parseAttachment } from '@/core/formats/attachment';
import { hasStoryEnded, validateSpecialContent } from '@/core/formats/special-content';
import { removeAttachment, saveAttachment } from '@/core/storage/media/attachment-store';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { ChatMessage, MessageOptions } from '@/model/messages/message-records';
import { randomBytes } from '@/platform/random';
import type { OutgoingIntent } from '../../../outgoing-intent';
import type { ChatCore } from '../../conversation/chat-core';
import type { Conversation } from '../../conversation/conversation';
import { storeMessage } from '../../sending/store-message';

/**
 * Stores a photo, video or file and sends it. `onSaved` is called when it is stored: from then on it leaves, also after a
 * restart. Resolves with the first attempt to send it. `given` is the place that was taken when the file was picked: after
 * a failure it is still held.
 */
export async function sendAttachment(
  chat: ChatCore & Pick<Conversation, 'places' | 'publications'>,
  meta: Attachment,
  bytes: Uint8Array,
  options: MessageOptions = {},
  onSaved?: (id: string) => void,
  given?: OutgoingIntent,
): Promise<void> {
  chat.assertOpen();
  const attachment = parseAttachment(meta);
  const parsed = parseMessageOptions(options);
  validateSpecialContent(parsed, 'attachment', attachment);
  const { statusStory, profileCover } = parsed;
  if (statusStory && (await chat.publications.storyDeleted('me', statusStory.id))) return;

  // A status or a cover has no place in the conversation.
  const intent = statusStory || profileCover ? undefined : (given ?? chat.places.reserveOutgoingLane('media'));
  const { id, time } = intent ?? { id: hex(randomBytes(16)), time: sharedTime() };
  const message: ChatMessage = {
    id,
    from: 'me',
    text: attachmentLabel(attachment),
    attachment,
    time,
    status: 'pending',
    ...parsed,
  };
  const { identity, peer } = chat;
  const files = {
    save: () => saveAttachment(identity, peer, id, attachment, bytes),
    remove: () => removeAttachment(identity, peer, 'me', id),
  };
  const store = (check: () => void) => storeMessage(chat, message, check, files);
  const checkStatus = () => {
    if (statusStory && hasStoryEnded(statusStory)) throw new Error('Срок статуса истёк.');
  };
  await (intent ? chat.places.store(intent, !given, store) : store(checkStatus));
  onSaved?.(id);
  if (statusStory || profileCover) await chat.publications.purgeExpiredStories();
  if (statusStory && (await chat.publications.storyDeleted('me', statusStory.id))) {
    await chat.publications.queueStoryFiles(statusStory.id, [id]);
    await chat.publications.flushStoryDeletions().catch(() => {});
    return;
  }
  await chat.retry(id);
}
