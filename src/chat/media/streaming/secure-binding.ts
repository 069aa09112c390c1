import type { Attachment } from '@/core/formats/attachment';
import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { sameRecord } from '@/model/messages/history-lists';
import type { MessageOptions } from '@/model/messages/message-records';
import { mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import { randomBytes } from '@/platform/random';
import { sendSecureChat } from '@/secure/protocol/chat/sending';
import { secureMessagingSession } from '@/secure/protocol/chat/session';
import type { ChatCore } from '../../personal/conversation/chat-core';
import type { MediaV2Runtime } from '../runtime/native-runtime';
import { retryMediaV2Start } from './retry';
import type { MediaV2AuthenticatedControl } from './sealed-headers';
import { secureAudience } from './secure-audience';
import { createSecureMediaV2AuthenticatedControl } from './secure-headers';
import { createSecureMediaV2Transport } from './secure-transport';
import type { MediaV2Transport } from './transport';

/** A video of a secure chat, as its message shows it. */
export type SecureVideo = {
  readonly id: string;
  readonly time: number;
  /** Those for whom it is. */
  readonly checkpoint: SecureCheckpoint;
  readonly attachment: Attachment;
  readonly options: MessageOptions;
  /** For a video of the peer: the own device that its message came to. */
  readonly receiverDevice?: string;
};

export type SecureVideoBinding = {
  readonly transport: MediaV2Transport;
  readonly authenticated: MediaV2AuthenticatedControl;
  /** Fails once the chat has other members than the video is for. */
  assertCurrent(signal: AbortSignal): Promise<void>;
};

/** They tell nobody anything: a video for members who have changed can still be taken back. */
const ALWAYS_ALLOWED = /\/(?:recover|cancel)$/;

/**
 * Ties a video to the members of a secure chat: after a change nothing of it leaves, and nothing that came is used. What it
 * gives asks the relay, and so is never awaited where a message of the relay is being taken in.
 */
export function mediaV2SecureBinding(
  chat: ChatCore,
  { secureWire }: MediaV2Runtime,
  { id, time, checkpoint, attachment, options, receiverDevice }: SecureVideo,
): SecureVideoBinding {
  const { identity, peer, mode, secureTarget } = chat;
  const owner = identity.publicKey;
  if (!chat.server) throw new Error('Сервер защищённого видео недоступен.');
  const device = receiverDevice ?? checkpoint.device;
  const { assertOpen, assertCurrent } = secureAudience(chat, checkpoint, device);
  const client = async () => (await secureMessagingSession(owner)).client;
  const { upload, read, download, discardBatch, ...pace } = secureWire;

  const transport = createSecureMediaV2Transport({
    async json(path, body, signal) {
      const check = ALWAYS_ALLOWED.test(path) ? assertOpen : assertCurrent;
      await check(signal);
      const reply = await (await client()).secureMessagingRequest(path, body, signal);
      await check(signal);
      return reply;
    },
    binary: {
      ...pace,
      async upload(path, transferId, produced, signal, timing) {
        const segments = produced.map(({ index, sealedRef, wireBytes }) => ({ index, sealedRef, wireBytes }));
        const send: typeof upload = batch => upload({ ...batch, timing });
        const check = () => assertCurrent(signal);
        const traced = { signal, trace: timing };
        return (await client()).putSecureMediaV2OpaqueSegments(path, transferId, segments, send, check, traced);
      },
      async read(path, transferId, indices, signal) {
        const check = () => assertCurrent(signal);
        const discard = async ({ ref }: { ref: string }) => discardBatch?.(ref);
        const relay = await client();
        return relay.secureMediaV2OpaqueSegments(path, transferId, indices, read, check, discard, { signal });
      },
      ...(download && {
        async *download(path, transferId, from, end, signal, onActivity) {
          const check = () => assertCurrent(signal);
          const more = { signal, ...(onActivity && { onActivity }) };
          yield* (await client()).secureMediaV2Download(path, transferId, from, end, download, check, more);
        },
      }),
      ...(discardBatch && { discardBatch }),
    },
    async publishOpen({ id: transferId, checkpoint: given, descriptor, signal }) {
      if (receiverDevice || transferId !== id || !sameRecord(given, checkpoint)) {
        throw new Error('Заголовок относится к другой защищённой передаче.');
      }
      await assertCurrent(signal);
      // The little picture of the own message stays on this device.
      const { name, bytes: reservedBytes, caption } = attachment;
      const announced = mediaV2ProvisionalAttachment({ name, reservedBytes, ...(caption && { caption }) });
      const data = { attachment: announced, ...options, secureMediaV2Open: descriptor };
      const message = { type: 'attachment', time, data };
      const send = () => sendSecureChat(owner, secureTarget, id, message, true, checkpoint);
      if (!(await retryMediaV2Start(send, signal))) {
        throw new Error('Защищённая беседа недоступна. Видео не отправлено.');
      }
      await assertCurrent(signal);
    },
    async localDevice(signal) {
      await assertCurrent(signal);
      return device;
    },
  });
  const sealing = { identity, peer, mode, time, checkpoint, random: randomBytes, assertCurrent };
  return { transport, authenticated: createSecureMediaV2AuthenticatedControl(sealing), assertCurrent };
}
