import { encodeMediaBase64 } from '@/core/crypto/codecs';
import { type Attachment, attachmentLabel, parseAttachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { readMediaParts } from '@/core/formats/part-pipelines';
import { parseVoice, type VoiceMessage } from '@/core/formats/voice-message';
import { beginMediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import { assertShareableContact } from '@/model/contacts/unshareable-contacts';
import { groupMessageOptions } from '@/model/messages/groups/group-messages';
import { parseTextMessage } from '@/model/messages/message-options';
import type { GroupMessage, MessageOptions } from '@/model/messages/message-records';
import { SECURE_MESSAGING_REQUIRED } from '@/net/api/fence/secure-switches';
import { isSecureChatActive } from '@/secure/protocol/chat/active-rule';
import type { ComposerSubmission, OutgoingIntent } from '../../outgoing-intent';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import { VOICE_LABEL } from '../receiving/archive-rows';
import { mediaPrefix, writeBlob } from './blob-space';
import { discardPendingText, keepPendingText } from './composer-recovery';
import type { BlobGuard, OutgoingVideoPartReuse, RestoredOutgoing } from './wire-records';

/** What the sender gives; the rest of the message follows from its place. */
export type GroupContent = Pick<GroupMessage, 'text' | 'voice' | 'attachment'> & MessageOptions;

/** Stores the files of a message before the history has it. `check` fails once the message is not to be sent any more. */
export type PrepareGroupMedia = (message: GroupMessage, check: () => void) => Promise<void>;

export const sendMessageOperations = {
  /** All three call `onQueued` when the message is stored, and settle with the first attempt to send it. */
  async sendText(
    this: GroupConversation,
    text: string,
    onQueued?: (id: string) => void,
    options: MessageOptions = {},
    composer?: ComposerSubmission,
    given?: OutgoingIntent,
  ): Promise<void> {
    if (options.sharedContact) assertShareableContact(options.sharedContact.publicKey);
    const content = parseTextMessage({ text: text.trim(), ...options });
    await this.send(content, onQueued, undefined, given, composer);
  },

  async sendVoice(
    this: GroupConversation,
    voice: VoiceMessage,
    options: MessageOptions = {},
    onQueued?: (id: string) => void,
    intent?: OutgoingIntent,
  ): Promise<void> {
    const recording = parseVoice(voice);
    const { mime, duration, bytes } = recording;
    const content = { text: VOICE_LABEL, voice: { mime, duration, bytes }, ...groupMessageOptions(options) };
    const keep: PrepareGroupMedia = message => writeBlob(this, `${mediaPrefix(this, message)}voice`, recording);
    await this.send(content, onQueued, keep, intent);
  },

  async sendAttachment(
    this: GroupConversation,
    meta: Attachment,
    bytes: Uint8Array,
    options: MessageOptions = {},
    onQueued?: (id: string) => void,
    given?: OutgoingIntent,
  ): Promise<void> {
    const attachment = parseAttachment(meta);
    const parsed = groupMessageOptions(options);
    const intent = given ?? this.createOutgoing('media');
    const { hub } = this;
    let reuse: OutgoingVideoPartReuse | undefined;
    const keep: PrepareGroupMedia = async (message, check) => {
      reuse = holdForUpload(this, message, attachment, bytes);
      await storeParts(this, message, attachment, bytes, check, reuse);
    };
    try {
      this.outgoingState(intent);
      if (bytes.length !== attachment.bytes || (await hub.storage.digest(bytes)) !== attachment.digest) {
        throw new Error('Размер или контрольная сумма файла не совпадает.');
      }
      await this.send({ text: attachmentLabel(attachment), attachment, ...parsed }, onQueued, keep, intent);
    } catch (failure) {
      if (!given) intent.cancel();
      throw failure;
    } finally {
      if (reuse && hub.outgoingVideoParts === reuse) hub.outgoingVideoParts = undefined;
    }
  },

  async send(
    this: GroupConversation,
    content: GroupContent,
    onQueued?: (id: string) => void,
    prepareMedia?: PrepareGroupMedia,
    given?: OutgoingIntent,
    composer?: ComposerSubmission,
  ): Promise<void> {
    this.assertSending();
    groupMessageOptions(content);
    // A text that can't leave yet stays in the field.
    if (SECURE_MESSAGING_REQUIRED && composer) await isSecureChatActive(this.publicKey, this.secureTarget);
    const intent = given ?? this.createOutgoing(prepareMedia ? 'media' : 'text');
    const message = newMessage(this, content, this.outgoingState(intent));
    if (composer) return submit(this, message, intent, composer, onQueued);
    await this.persistOutgoing(message, intent, !given, prepareMedia);
    await deliver(this, message, onQueued);
  },
};

/** An own message that waits to be sent. */
export function newMessage(
  { publicKey, summary, epoch }: GroupCore,
  content: GroupContent,
  { id, time, recipients, recipientEpochs }: RestoredOutgoing,
): GroupMessage {
  const own = summary.members.find(member => member.publicKey === publicKey);
  return {
    ...content,
    id,
    author: publicKey,
    senderEpoch: epoch,
    ...(own && { authorName: own.name, authorColorIndex: own.colorIndex }),
    from: 'me',
    time,
    status: 'pending',
    recipients,
    recipientEpochs,
  };
}

/** The message is stored. What `onQueued` throws leaves it to be sent like any that waits. */
async function deliver(
  chat: GroupConversation,
  message: GroupMessage,
  onQueued: ((id: string) => void) | undefined,
): Promise<void> {
  try {
    onQueued?.(message.id);
    if (!chat.isSilentActivity(message)) chat.hub.hooks.sent?.();
  } catch (failure) {
    chat.outbox.sendDue();
    throw failure;
  }
  await chat.outbox.retry(message.id);
}

/** Shows the text at once, then records, stores and sends it. */
function submit(
  chat: GroupConversation,
  message: GroupMessage,
  intent: OutgoingIntent,
  composer: ComposerSubmission,
  onQueued: ((id: string) => void) | undefined,
): Promise<void> {
  const keep = () => keepPendingText(chat, message, composer.draft.stamp, () => chat.outgoingState(intent));
  const discard = () => discardPendingText(chat, message.id);
  const save = async () => {
    try {
      await (composer.preserve ? composer.preserve(keep, discard) : keep());
      await chat.persistOutgoing(message, intent, false);
    } catch (failure) {
      intent.deferPreparationFailure();
      throw failure;
    }
  };
  const send = async () => {
    await discard().catch(() => {});
    await deliver(chat, message, onQueued);
  };
  const accepted = (id: string) => composer.accepted(id);
  return chat.departures.texts.enqueue(message, save, send, intent.cancel, accepted);
}

/** A video that leaves as soon as it is stored needn't be read again for that. One at a time: it is large. */
function holdForUpload(
  chat: GroupConversation,
  { id, secureCheckpoint }: GroupMessage,
  { kind, roundVideo, digest }: Attachment,
  bytes: Uint8Array,
): OutgoingVideoPartReuse | undefined {
  const { hub } = chat;
  const isHeld = hub.protocol === 2 && kind === 'video' && !roundVideo && !secureCheckpoint && !hub.outgoingVideoParts;
  if (isHeld) hub.outgoingVideoParts = { chat, id, digest, bytes, hashes: [] };
  return isHeld ? hub.outgoingVideoParts : undefined;
}

async function storeParts(
  chat: GroupCore,
  message: GroupMessage,
  attachment: Attachment,
  bytes: Uint8Array,
  check: () => void,
  reuse: OutgoingVideoPartReuse | undefined,
): Promise<void> {
  const prefix = mediaPrefix(chat, message);
  const guard: BlobGuard = {};
  const trace = beginMediaTransferTrace('save', attachment.bytes);
  try {
    await readMediaParts(attachment.parts, undefined, async (index, signal) => {
      check();
      const start = index * FILE_PART_BYTES;
      const part = bytes.slice(start, start + FILE_PART_BYTES);
      if (reuse) reuse.hashes[index] = await chat.hub.storage.digest(part).catch(() => undefined);
      check();
      await writeBlob(chat, `${prefix}part:${index}`, { index, base64: encodeMediaBase64(part) }, signal, guard);
      check();
    });
    trace.finish('ok');
  } catch (failure) {
    trace.finish('error');
    throw failure;
  }
}
