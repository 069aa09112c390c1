import { encodeMediaBase64 } from '@/core/crypto/codecs';
import { attachmentLabel, parseAttachment } from '@/core/formats/attachment';
import { partCount } from '@/core/formats/attachment-limits';
import { readMediaParts } from '@/core/formats/part-pipelines';
import type { AttachmentDelivery } from '@/core/formats/progressive-preview';
import { groupMessageOptions } from '@/model/messages/groups/group-messages';
import type { MessageOptions } from '@/model/messages/message-records';
import type { OutgoingIntent } from '../../outgoing-intent';
import { GroupAudienceChangedError, GroupRevisedError } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import { secureActive } from '../conversation/secure-road';
import { assertOriginalAudience } from '../sending/audience';
import { mediaPrefix, writeBlob } from '../sending/blob-space';
import type { GroupOutgoingState } from '../sending/outgoing-places';
import { sendNew } from '../sending/send-message';
import type { PrepareGroupMedia } from '../sending/store-message';
import { removeWaitingWire } from '../sending/waiting-wires';
import { stableWire } from '../sending/wire';
import type { BlobGuard } from '../sending/wire-records';
import { LiveVideoUpload } from './live-upload';
import { collectGroupVideo } from './part-collector';

/** A video that is being encoded. */
export type GroupVideoSource = {
  /** The most bytes that it may get. */
  readonly maximum: number;
  readonly name: string;
  /** Complete once the last fragment was read. */
  readonly delivery: AttachmentDelivery;
  /** The bytes in order; the end gives the size and the SHA-256 of the whole. */
  fragments(): AsyncGenerator<Uint8Array, { bytes: number; digest: string }>;
  close(): Promise<void>;
};

/**
 * Sends a video while it is still being prepared. Before its message is stored a failure leaves nothing behind; from then on
 * it is sent like any other. After a `GroupRevisedError` it can begin anew by itself.
 */
export async function sendStreamingGroupVideo(
  chat: GroupConversation,
  openSource: () => Promise<GroupVideoSource>,
  caption: string | undefined,
  options: MessageOptions,
  onQueued: () => void,
  intent: OutgoingIntent,
  signal: AbortSignal,
): Promise<void> {
  const place = chat.places.outgoingState(intent);
  const { id } = place;
  if (place.held.isStored) {
    onQueued();
    return chat.outbox.retry(id);
  }
  const { begunFiles } = chat;
  if (begunFiles.isBegun(id)) throw new Error('Не удалось проверить очередь отправки.');
  begunFiles.begin(id);

  const { revision } = chat.summary;
  const check = () => {
    chat.places.outgoingState(intent);
    chat.assertSending(signal);
    assertOriginalAudience(chat, place);
    if (chat.summary.revision !== revision) throw new GroupRevisedError();
  };
  let source: GroupVideoSource | undefined;
  const close = async () => {
    const open = source;
    source = undefined;
    await open?.close();
  };
  let upload: LiveVideoUpload | undefined;
  let isNoted = false;
  let isQueued = false;
  try {
    const content = groupMessageOptions(options);
    source = await openSource();
    const { maximum, name } = source;
    check();
    if (await canStream(chat)) {
      upload = new LiveVideoUpload(chat, maximum, signal, check);
      await upload.begin();
    }
    isNoted = true;
    await begunFiles.note(id);
    const { bytes, digest } = await collectGroupVideo(source, check, keepParts(chat, id, signal, check, upload));
    const { delivery } = source;
    const file = { name, mime: 'video/mp4', kind: 'video', bytes, digest, parts: partCount(bytes) };
    const attachment = parseAttachment({ ...file, delivery, caption });
    await close();
    check();
    await upload?.finish(bytes);
    const queued = () => {
      isQueued = true;
      onQueued();
    };
    const text = attachmentLabel(attachment);
    await sendNew(chat, { text, attachment, ...content }, queued, takeReservation(chat, upload, check), intent);
  } finally {
    try {
      if (isNoted) await leaveNote(chat, place, upload);
    } finally {
      begunFiles.end(id);
      const isOwn = chat.publicKey === place.owner && !chat.closed && !chat.hub.closed;
      if (upload && isOwn && !(isQueued && upload.isUsable)) upload.discard();
      await close();
    }
  }
}
async function canStream(chat: GroupCore): Promise<boolean> {
  const { groupVideoStream, protocol } = chat.hub;
  return groupVideoStream && protocol === 2 && !(await secureActive(chat, true));
}

/** Stores the parts. Those that others follow leave at once, the last ones with the message. */
function keepParts(
  chat: GroupCore,
  id: string,
  signal: AbortSignal,
  check: () => void,
  upload: LiveVideoUpload | undefined,
) {
  const prefix = mediaPrefix(chat, { id, from: 'me', author: chat.publicKey });
  const guard: BlobGuard = {};
  return async (first: number, parts: readonly Uint8Array[], more: boolean) => {
    await readMediaParts(parts.length, signal, async (place, runSignal) => {
      check();
      const index = first + place;
      const part = { index, base64: encodeMediaBase64(parts[place]!) };
      await writeBlob(chat, `${prefix}part:${index}`, part, runSignal, guard);
      check();
    });
    if (more) await upload?.send(first, parts);
  };
}

/** Builds what is sent of the message on the parts that the server has already. */
function takeReservation(
  chat: GroupConversation,
  upload: LiveVideoUpload | undefined,
  check: () => void,
): PrepareGroupMedia {
  return async (message, checkPlace) => {
    check();
    if (!upload?.isUsable) return;
    const { reservation } = upload;
    if (message.secureCheckpoint) throw new GroupAudienceChangedError();
    const wire = await stableWire(chat, message, undefined, reservation);
    checkPlace();
    if (wire.id !== reservation.id) throw new GroupAudienceChangedError();
  };
}

/** Of a message that was not stored nothing stays. */
async function leaveNote(
  chat: GroupConversation,
  { id, held }: GroupOutgoingState,
  upload: LiveVideoUpload | undefined,
): Promise<void> {
  if (!held.isStored) {
    const message = { id, from: 'me', author: chat.publicKey } as const;
    await chat.hub.storage.blobRemovePrefix(mediaPrefix(chat, message));
    if (upload) await removeWaitingWire(chat, message, upload.reservation.id);
  }
  await chat.begunFiles.forget(id);
}
