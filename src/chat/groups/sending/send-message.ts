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
import type { GroupPlace } from './outgoing-places';
import type { PrepareGroupMedia } from './store-message';
import type { BlobGuard, OutgoingVideoPartReuse } from './wire-records';

/** What the sender gives; the rest of the message follows from its place. */
type GroupContent = Pick<GroupMessage, 'text' | 'voice' | 'attachment'> & MessageOptions;

/** All three call `onQueued` when the message is stored, and settle with the first attempt to send it. */
export async function sendText(
  chat: GroupConversation,
  text: string,
  onQueued?: (id: string) => void,
  options: MessageOptions = {},
  composer?: ComposerSubmission,
  given?: OutgoingIntent,
): Promise<void> {
  if (options.sharedContact) assertShareableContact(options.sharedContact.publicKey);
  const content = parseTextMessage({ text: text.trim(), ...options });
  await sendNew(chat, content, onQueued, undefined, given, composer);
}

export async function sendVoice(
  chat: GroupConversation,
  voice: VoiceMessage,
  options: MessageOptions = {},
  onQueued?: (id: string) => void,
  intent?: OutgoingIntent,
): Promise<void> {
  const recording = parseVoice(voice);
  const { mime, duration, bytes } = recording;
  const content = { text: VOICE_LABEL, voice: { mime, duration, bytes }, ...groupMessageOptions(options) };
  const keep: PrepareGroupMedia = message => writeBlob(chat, `${mediaPrefix(chat, message)}voice`, recording);
  await sendNew(chat, content, onQueued, keep, intent);
}

export async function sendAttachment(
  chat: GroupConversation,
  meta: Attachment,
  bytes: Uint8Array,
  options: MessageOptions = {},
  onQueued?: (id: string) => void,
  given?: OutgoingIntent,
): Promise<void> {
  const attachment = parseAttachment(meta);
  const parsed = groupMessageOptions(options);
  const intent = given ?? chat.places.createOutgoing('media');
  const { hub } = chat;
  let reuse: OutgoingVideoPartReuse | undefined;
  const keep: PrepareGroupMedia = async (message, check) => {
    reuse = holdForUpload(chat, message, attachment, bytes);
    await storeParts(chat, message, attachment, bytes, check, reuse);
  };
  try {
    chat.places.outgoingState(intent);
    if (bytes.length !== attachment.bytes || (await hub.storage.digest(bytes)) !== attachment.digest) {
      throw new Error('Размер или контрольная сумма файла не совпадает.');
    }
    await sendNew(chat, { text: attachmentLabel(attachment), attachment, ...parsed }, onQueued, keep, intent);
  } catch (failure) {
    if (!given) intent.cancel();
    throw failure;
  } finally {
    if (reuse && hub.outgoingVideoParts === reuse) hub.outgoingVideoParts = undefined;
  }
}
/** Takes the place of a message unless it has one, stores it and sends it. */
export async function sendNew(
  chat: GroupConversation,
  content: GroupContent,
  onQueued?: (id: string) => void,
  prepareMedia?: PrepareGroupMedia,
  given?: OutgoingIntent,
  composer?: ComposerSubmission,
): Promise<void> {
  chat.assertSending();
  groupMessageOptions(content);
  // A text that can't leave yet stays in the field.
  if (SECURE_MESSAGING_REQUIRED && composer) await isSecureChatActive(chat.publicKey, chat.secureTarget);
  const intent = given ?? chat.places.createOutgoing(prepareMedia ? 'media' : 'text');
  const message = newMessage(chat, content, chat.places.outgoingState(intent));
  if (composer) return sendFromComposer(chat, message, intent, composer, onQueued);
  await chat.places.persistOutgoing(message, intent, !given, prepareMedia);
  await deliver(chat, message, onQueued);
}

/** An own message that waits to be sent. */
export function newMessage(
  { publicKey, summary, epoch }: GroupCore,
  content: GroupContent,
  { id, time, recipients, recipientEpochs }: GroupPlace,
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
    chat.outbox.flushOutbox();
    throw failure;
  }
  await chat.outbox.retry(message.id);
}

/** Shows the text at once, then records, stores and sends it. */
function sendFromComposer(
  chat: GroupConversation,
  message: GroupMessage,
  intent: OutgoingIntent,
  composer: ComposerSubmission,
  onQueued: ((id: string) => void) | undefined,
): Promise<void> {
  const keep = () => chat.unsavedTexts.keep(message, composer.draft.stamp, () => chat.places.outgoingState(intent));
  const discard = () => chat.unsavedTexts.forget(message.id);
  const save = async () => {
    try {
      await (composer.preserve ? composer.preserve(keep, discard) : keep());
      await chat.places.persistOutgoing(message, intent, false);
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
  chat: GroupCore,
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
