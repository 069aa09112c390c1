import { sharedTime } from '@/basics/shared-time';
import { hex } from '@/core/crypto/codecs';
import { type Attachment, attachmentLabel, parseAttachment } from '@/core/formats/attachment';
import { hasStoryEnded, validateSpecialContent } from '@/core/formats/special-content';
import { removeAttachment, saveAttachment } from '@/core/storage/media/attachment-store';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { ChatMessage, MessageOptions } from '@/model/messages/message-records';
import { randomBytes } from '@/platform/random';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import type { OutgoingIntent } from '../../../outgoing-intent';
import type { Conversation } from '../../conversation/conversation';
import { assertNotCancelled, type OutgoingClaim, withAudience } from '../../sending/store-own-message';

export const sendAttachmentOperations = {
  /**
   * Stores a photo, video or file and sends it. `onSaved` is called when it is stored: from then on it leaves, also after a
   * restart. Resolves with the first attempt to send it. `given` is the place that was taken when the file was picked: after
   * a failure it is still held.
   */
  async sendAttachment(
    this: Conversation,
    meta: Attachment,
    bytes: Uint8Array,
    options: MessageOptions = {},
    onSaved?: (id: string) => void,
    given?: OutgoingIntent,
  ): Promise<void> {
    this.assertOpen();
    const attachment = parseAttachment(meta);
    const parsed = parseMessageOptions(options);
    validateSpecialContent(parsed, 'attachment', attachment);
    const { statusStory, profileCover } = parsed;
    if (statusStory && (await this.publications.storyDeleted('me', statusStory.id))) return;

    // A status or a cover has no place in the conversation.
    const claim = statusStory || profileCover ? undefined : this.claimOutgoing('media', given);
    const { id, time } = claim?.intent ?? { id: hex(randomBytes(16)), time: sharedTime() };
    const message: ChatMessage = {
      id,
      from: 'me',
      text: attachmentLabel(attachment),
      attachment,
      time,
      status: 'pending',
      ...parsed,
    };
    await store(this, message, attachment, bytes, claim);
    onSaved?.(id);
    if (statusStory || profileCover) await this.publications.purgeExpiredStories();
    if (statusStory && (await this.publications.storyDeleted('me', statusStory.id))) {
      await this.publications.queueStoryFiles(statusStory.id, [id]);
      await this.publications.flushStoryDeletions().catch(() => {});
      return;
    }
    await this.retry(id);
  },
};

/** The file first: a message that is in the history has all that belongs to it. */
async function store(
  chat: Conversation,
  message: ChatMessage,
  attachment: Attachment,
  bytes: Uint8Array,
  claim: OutgoingClaim | undefined,
): Promise<void> {
  const { identity, peer, secureTarget } = chat;
  const { id, statusStory } = message;
  let hasFile = false;
  try {
    const checkpoint = await prepareSecureChat(identity.publicKey, secureTarget);
    if (statusStory && hasStoryEnded(statusStory)) throw new Error('Срок статуса истёк.');
    chat.assertOpen();
    assertNotCancelled(claim);
    hasFile = true;
    await saveAttachment(identity, peer, id, attachment, bytes);
    await chat.serialize(async () => {
      assertNotCancelled(claim);
      await chat.appendOutgoing(withAudience(message, checkpoint));
    });
    if (claim) claim.place.phase = 'committed';
  } catch (error) {
    if (hasFile) await removeAttachment(identity, peer, 'me', id).catch(() => {});
    if (claim) {
      claim.place.phase = 'reserved';
      if (claim.automatic || claim.place.cancelRequested) claim.intent.cancel();
    }
    throw error;
  }
}
