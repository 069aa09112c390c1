import { attachmentLabel } from '@/core/formats/attachment';
import type { AttachmentDelivery } from '@/core/formats/progressive-preview';
import { markStreamedVideo, unmarkStreamedVideo } from '@/core/storage/media/streamed-video-marks';
import { findMessage } from '@/model/messages/history-merge';
import { assertStreamable, parseMessageOptions } from '@/model/messages/message-options';
import type { ChatMessage, MessageOptions } from '@/model/messages/message-records';
import { mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import { randomBytes } from '@/platform/random';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import type { NativeProducer } from '../../../media/runtime/native-producer';
import type { MediaV2Runtime } from '../../../media/runtime/native-runtime';
import { type PickedVideo, videoBeginnings } from '../../../media/runtime/picked-video';
import { createMediaV2SenderControl } from '../../../media/streaming/content-key';
import { isMediaV2Producer } from '../../../media/streaming/receive-journal';
import {
  type MediaV2Checkpoint,
  type MediaV2OpenManifest,
  type MediaV2Plan,
  parseMediaV2Plan,
} from '../../../media/streaming/records';
import { mediaV2PairEpoch } from '../../../media/transfer/transfer-guard';
import type { OutgoingIntent } from '../../../outgoing-intent';
import type { ChatCore } from '../../conversation/chat-core';
import type { Conversation } from '../../conversation/conversation';
import { withAudience } from '../../sending/audience';
import { appendOutgoing } from '../../sending/store-message';
import { loadMediaV2Resume, removeMediaV2Resume, restartsOf, saveMediaV2Resume } from './resume-record';
import { mediaV2OutgoingBinding } from './video-binding';
import type { OutgoingVideo } from './video-job';

export type StreamingVideoRequest = {
  /** What was picked, or a producer that is ready to go. */
  readonly source: PickedVideo | NativeProducer;
  /** The best quality that there is. */
  readonly hd?: boolean;
  readonly caption?: string | undefined;
  /** The little picture that the own message shows until the video is sent. It never leaves the device. */
  readonly delivery?: AttachmentDelivery | Promise<AttachmentDelivery> | undefined;
  readonly options?: MessageOptions | undefined;
  readonly signal?: AbortSignal;
  /** Taken for its message earlier: after a failure whoever took it may try again, or gives it up. */
  readonly place?: OutgoingIntent;
  /** The message is in the history. */
  saved?(id: string): void;
  /** An own message that this one takes the place of, with its time. It is deleted for both sides once this one is stored, not before. */
  readonly replaces?: string;
};

const KEY_BYTES = 32;

/**
 * Sends a video while it is still being encoded. Before its message is stored a failure leaves nothing behind; from then on
 * the message shows how it goes. Resolves with the first attempt.
 */
export async function sendStreamingVideo(
  chat: ChatCore & Pick<Conversation, 'deleteMessages' | 'outgoingVideos' | 'places'>,
  request: StreamingVideoRequest,
): Promise<void> {
  chat.assertOpen();
  const runtime = chat.hooks.mediaV2();
  if (!runtime) throw new Error('Обновите Rivu: потоковая отправка видео недоступна в этой сборке.');
  const { identity, peer } = chat;
  const options = parseMessageOptions(request.options ?? {}, [identity.publicKey, peer]);
  assertStreamable(options);
  const { signal = chat.historySignal(), replaces } = request;
  const replaced = replaces === undefined ? undefined : findMessage(chat.messages, { id: replaces, from: 'me' });
  const intent = request.place ?? chat.places.reserveOutgoingLane('media', replaced && { time: replaced.time });
  return chat.outgoingVideos.attempt(intent.id, async () => {
    const video = await chat.places.store(intent, !request.place, check =>
      storeVideo(chat, runtime, { ...request, options, signal }, intent, check),
    );
    request.saved?.(video.id);
    // One that can't be deleted now goes once this one is sent, or the chat is next connected.
    if (replaces !== undefined) await chat.deleteMessages([{ id: replaces, from: 'me' }], 'all').catch(() => {});
    await chat.outgoingVideos.send(video);
  });
}

/** Stores the message of a video that is ready to be sent. After a failure nothing is left of it. */
async function storeVideo(
  chat: ChatCore,
  runtime: MediaV2Runtime,
  request: StreamingVideoRequest & { readonly options: MessageOptions; readonly signal: AbortSignal },
  { id, time }: OutgoingIntent,
  check: () => void,
): Promise<OutgoingVideo> {
  const { identity, peer } = chat;
  const { options, signal } = request;
  /** What has been begun, to be undone after a failure: the last first. */
  const begun: (() => unknown)[] = [];
  try {
    const { producer, plan, caption } = await openSource(runtime, request, id, begun);
    const { name, reservedBytes, maxSegments, sourceBytes, durationMs, segmentDurationMs } = plan;
    const attachment = {
      ...mediaV2ProvisionalAttachment({ name, reservedBytes, ...(caption && { caption }) }),
      delivery: (await request.delivery) ?? { v: 1 },
    };
    const audience = await prepareSecureChat(identity.publicKey, chat.secureTarget);
    const checkpoint: MediaV2Checkpoint = audience
      ? { protocol: 'secure-v3', ...audience }
      : { protocol: 'pair-v2', epoch: mediaV2PairEpoch(chat) };
    const video = { id, time, checkpoint, attachment, options };
    const { transport, authenticated } = await mediaV2OutgoingBinding(chat, { ...video, signal });

    begun.push(() => unmarkStreamedVideo(identity, peer, 'me', id));
    await markStreamedVideo(identity, peer, 'me', id);
    const randomKey = () => randomBytes(KEY_BYTES);
    const crypto = createMediaV2SenderControl({ randomKey, authenticated, native: runtime.keys });
    const manifest: MediaV2OpenManifest = {
      v: 2,
      id,
      sender: identity.publicKey,
      recipient: peer,
      kind: 'video',
      checkpoint,
      ...plan,
    };
    const { handle, box } = await videoBeginnings.run('', async () => {
      await producer.begin?.(signal);
      return crypto.begin(manifest, signal);
    });
    begun.push(() => crypto.release(handle, false));

    // The record first: without it the message could never be sent again.
    begun.push(() => removeMediaV2Resume(chat, id));
    const { replaces } = request;
    const record = { v: 1, time, manifest, attachment, options, box } as const;
    if (replaces === undefined) await saveMediaV2Resume(chat, record);
    else {
      const old = await loadMediaV2Resume(chat, replaces);
      await saveMediaV2Resume(chat, { ...record, replaces, ...(old && { restarts: restartsOf(old) }) });
      // From here on the film belongs to the new message, and the old one may go without it.
      begun.push(() => markStreamedVideo(identity, peer, 'me', replaces));
      await unmarkStreamedVideo(identity, peer, 'me', replaces);
    }
    const message: ChatMessage = {
      id,
      from: 'me',
      text: attachmentLabel(attachment),
      attachment,
      mediaV2: { v: 2, state: 'open', sourceBytes, reservedBytes, maxSegments, durationMs, segmentDurationMs },
      time,
      status: 'pending',
      ...options,
    };
    await chat.serial(() => {
      check();
      return appendOutgoing(chat, withAudience(message, audience));
    });
    return { ...video, plan, producer, crypto, transport, signal };
  } catch (error) {
    for (const undo of begun.reverse()) {
      try {
        await undo();
      } catch {}
    }
    throw error;
  }
}

type OpenedSource = { producer: NativeProducer; plan: MediaV2Plan; caption: string | undefined };

async function openSource(
  runtime: MediaV2Runtime,
  { source, hd = false, caption, signal }: StreamingVideoRequest & { readonly signal: AbortSignal },
  transferId: string,
  begun: (() => unknown)[],
): Promise<OpenedSource> {
  if (isMediaV2Producer(source)) {
    // Whoever opened it may have the only copy of the video: it goes on another time.
    begun.push(() => source.pause?.(transferId));
    return { producer: source, plan: parseMediaV2Plan(await source.inspect(signal)), caption };
  }
  if (source.kind !== 'video' || source.roundVideo) {
    throw new Error('Потоковая отправка предназначена для обычного видео.');
  }
  const producer = await runtime.preparePicked({ file: source, hd, transferId, signal });
  begun.push(() => producer.abort?.() ?? producer.cancel?.(transferId));
  const plan = parseMediaV2Plan(await producer.inspect(signal));
  if (plan.sourceBytes !== source.size) throw new Error('Исходное видео изменилось во время подготовки.');
  return { producer, plan, caption: caption ?? source.caption };
}
