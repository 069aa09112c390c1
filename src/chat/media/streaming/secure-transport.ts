/*
 * Carries out the steps of a video transfer in a secure chat through the functions that the chat
 * hands in. Each request is first bound to its checkpoint, which gives the address: room, sending
 * device and id for the sender, and the own device as well for a receiver. The sender starts or
 * recovers, uploads and finalizes; the receiver reads status and segments, then acknowledges.
 * Replies to JSON requests pass through parsers before they are used. Nothing is remembered
 * between calls, so every request must bring its own checkpoint.
 */
import { throwIfAborted } from '@/basics/abort';
import { areDistinct, isIdentifier, isIntegerWithin } from '@/basics/record-checks';
import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import type { MediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import { MEDIA_V2_MAX_SEGMENTS } from '@/model/messages/streaming-video-card';
import {
  MEDIA_V2_BATCH_MAX_SEGMENTS,
  parseMediaV2CancelResponse,
  parseMediaV2ReadyResponse,
  parseMediaV2UploadResponse,
} from '@/net/api/frames/media-v2-records';
import type { MediaV2WireBatch } from './native-side';
import { type MediaV2ProducedSegment, parseMediaV2ConversationCheckpoint } from './records';
import { retryMediaV2Start } from './retry';
import { createSecureMediaV2OpenDescriptor, type SecureMediaV2OpenDescriptor } from './secure-descriptor';
import { parseSecureMediaV2Ack, parseSecureMediaV2Start, parseSecureMediaV2Status } from './secure-replies';
import type { MediaV2Request, MediaV2StartRequest, MediaV2Transport } from './transport';

/** What the chat hands in. Each of these fails once the chat has other members than the transfer is for. */
export type SecureMediaV2TransportConfig = {
  /** Without a body it reads. */
  json(path: string, body: object | undefined, signal: AbortSignal): Promise<unknown>;
  readonly binary: {
    upload(
      path: string,
      id: string,
      segments: readonly MediaV2ProducedSegment[],
      signal: AbortSignal,
      timing: MediaTransferTrace | undefined,
    ): Promise<unknown>;
    read(path: string, id: string, indices: readonly number[], signal: AbortSignal): Promise<MediaV2WireBatch>;
    /**
     * Optional, like `discardBatch`: the receiver offers a method for either one only if it is
     * given here.
     */
    download?(
      path: string,
      id: string,
      from: number,
      end: number,
      signal: AbortSignal,
      onActivity: (() => void) | undefined,
    ): AsyncIterable<MediaV2WireBatch>;
    discardBatch?(ref: string): Promise<void>;
    readonly parallelOpenReads?: boolean;
    readonly finalReadConcurrency?: number;
  };
  /** Tells the members of the video, in a message of the chat. */
  publishOpen(
    video: Pick<MediaV2Request, 'sender' | 'recipient' | 'id' | 'signal'> & {
      readonly checkpoint: SecureCheckpoint;
      readonly descriptor: SecureMediaV2OpenDescriptor;
    },
  ): Promise<void>;
  /** This device in secure chats. */
  localDevice(signal: AbortSignal): Promise<string | undefined>;
};

/**
 * The last part of a path has a meaning beyond the server: `mediaV2SecureBinding` lets paths
 * ending in `/recover` and `/cancel` through without comparing members. Renaming these steps would
 * change which check they get.
 */
const FOLDER = '/api/secure-messaging/v3/media-v2/';
const CANCELLED = 'Отправка отменена.';

/** The server as a transfer in a secure chat uses it: rooms and devices take the place of accounts. */
export function createSecureMediaV2Transport(config: SecureMediaV2TransportConfig): MediaV2Transport {
  const { json, binary, publishOpen, localDevice } = config;
  const { download, discardBatch, parallelOpenReads = false, finalReadConcurrency } = binary;

  /** Those for whom the video is, and how the server names it to its sender. */
  function bind({ checkpoint: given, id, signal }: Pick<MediaV2Request, 'checkpoint' | 'id' | 'signal'>) {
    throwIfAborted(signal, CANCELLED);
    const { protocol, ...checkpoint } = parseMediaV2ConversationCheckpoint(given);
    // Tested before the cast below, which takes the remaining members for a secure checkpoint.
    if (protocol !== 'secure-v3') throw new Error('SECURE_MEDIA_V2_REQUIRES_MLS');
    if (!isIdentifier(id, 32)) throw new Error('Неверная передача защищённого видео.');
    const audience = checkpoint as SecureCheckpoint;
    return { checkpoint: audience, address: { room: audience.room, device: audience.device, id } };
  }

  /** The same to a receiver, who names their own device, too. */
  async function bindReceiver(request: Pick<MediaV2Request, 'checkpoint' | 'id' | 'signal'>) {
    // Bound first, so a cancelled or malformed request fails before the device is asked for.
    const { checkpoint } = bind(request);
    const device = await localDevice(request.signal);
    throwIfAborted(request.signal, CANCELLED);
    if (!isIdentifier(device, 32)) throw new Error('Подтвердите устройство защищённой переписки.');
    // The names shift here: the checkpoint's device becomes `sender`, and `device` is the
    // receiver's own. For a video sent from device b to device c, the address says `device` c and
    // `sender` b.
    const { room, device: sender } = checkpoint;
    return { checkpoint, address: { room, device, sender, id: request.id } };
  }

  // Shared by start and recover, which differ in the path and in what follows. It tells the server
  // the sizes and checks that the reply is about the same transfer.
  async function probe(step: 'start' | 'recover', request: MediaV2StartRequest) {
    const { sender, recipient, id, signal, sourceBytes, reservedBytes, maxSegments } = request;
    throwIfAborted(signal, CANCELLED);
    // The two accounts are checked but not sent in this request, which names the room and device
    // instead. `start` passes them on to `publishOpen`.
    const isSound = isIdentifier(sender, 64) && isIdentifier(recipient, 64) && sender !== recipient;
    if (!isSound || !isIdentifier(id, 32)) throw new Error('Неверный адрес защищённого видео.');
    const { checkpoint, address } = bind(request);
    const { epoch, policyDigest } = checkpoint;
    const size = { sourceBytes, reservedBytes, maxSegments };
    const body = { protocol: 2, ...address, epoch, policyDigest, ...size, mediaKind: 'video' };
    // The body is built once, outside the retried function, so each attempt repeats the same id
    // and sizes.
    const reply = await retryMediaV2Start(() => json(FOLDER + step, body, signal), signal);
    throwIfAborted(signal, CANCELLED);
    const start = parseSecureMediaV2Start(reply, checkpoint);
    // A delivered reply has no status, so there are no sizes to compare.
    if (start.delivered) return { checkpoint, reply: start };
    const { status, uploaded } = start;
    // The server must repeat the sizes that were asked for. The parser held the indexes below the
    // general maximum; here they must also fit this transfer: with `maxSegments` 10, the highest
    // is 9.
    const isSame =
      status.sourceBytes === sourceBytes &&
      status.reservedBytes === reservedBytes &&
      status.maxSegments === maxSegments &&
      uploaded.every(index => index < maxSegments);
    if (!isSame) throw new Error('Сервер вернул параметры другого защищённого видео.');
    const { state, segmentBatch } = status;
    return { checkpoint, reply: { delivered: false, protocol: 2, state, segmentBatch, uploaded } as const };
  }

  return {
    sender: {
      /** Tells the members each time: they know a repeated message. */
      async start(request) {
        const { checkpoint, reply } = await probe('start', request);
        // A video that was already delivered is not announced again.
        if (reply.delivered) return reply;
        const { sender, recipient, id, box, signal } = request;
        // The sealed open header travels in this announcement alone; the start request does not
        // carry it.
        const descriptor = createSecureMediaV2OpenDescriptor(checkpoint, id, box);
        // Comes after the server has accepted the transfer, so members are not told of one that it
        // refused. If telling them fails, `start` fails too, and calling it again repeats both
        // steps.
        await publishOpen({ sender, recipient, id, checkpoint, descriptor, signal });
        throwIfAborted(signal, CANCELLED);
        return reply;
      },
      // Asks for the state without telling the members anything.
      recover: async request => (await probe('recover', request)).reply,
      async upload(request) {
        const { address } = bind(request);
        const { id, segments, signal, timing } = request;
        if (segments.length === 0) throw new Error('Нет сегментов защищённого видео.');
        // The address goes into the query, as the call itself carries just the id and the
        // segments.
        const reply = await binary.upload(pathOf('segments', address), id, segments, signal, timing);
        return parseMediaV2UploadResponse(reply);
      },
      async finalize(request) {
        const { checkpoint, address } = bind(request);
        const { epoch, policyDigest } = checkpoint;
        const { actualBytes, actualSegments, box, signal } = request;
        // Unlike the open header, the final one goes through the server, with its nonce and
        // ciphertext laid flat among the totals.
        const { nonce, ciphertext } = box;
        const totals = { actualBytes, actualSegments, nonce, ciphertext };
        const body = { protocol: 2, ...address, epoch, policyDigest, ...totals };
        return parseMediaV2ReadyResponse(await json(`${FOLDER}finalize`, body, signal));
      },
      async cancel(request) {
        const { address } = bind(request);
        // Sends neither epoch nor policy digest: room, device and id are enough to name the
        // transfer.
        const reply = await json(`${FOLDER}cancel`, { protocol: 2, ...address }, request.signal);
        return parseMediaV2CancelResponse(reply);
      },
    },

    receiver: {
      ...(download && {
        // As a generator it does nothing until it is iterated, so binding errors appear at the
        // first step and not at the call. `from` is put into the path as well, while `end` is
        // passed on to the binary side alone.
        async *download(request) {
          const { address } = await bindReceiver(request);
          const { id, from, end, signal, onActivity } = request;
          yield* download(pathOf('download', { ...address, from }), id, from, end, signal, onActivity);
        },
      }),
      ...(discardBatch && {
        discardBatch,
        parallelOpenReads,
        ...(finalReadConcurrency !== undefined && { finalReadConcurrency }),
      }),

      /** The header came in a message of the chat: the server knows nothing of it. */
      async acknowledgeHeader(request) {
        // Bound all the same, so that a cancelled request or a missing device still fails.
        await bindReceiver(request);
        return { ok: true };
      },
      async status(request) {
        const { checkpoint, address } = await bindReceiver(request);
        const path = pathOf('status', { ...address, after: request.after });
        // With the checkpoint given, a status for other members throws.
        const reply = parseSecureMediaV2Status(await json(path, undefined, request.signal), checkpoint);
        // The audience was just compared, so it is dropped to leave the plain status that this
        // transport returns.
        const { room: _, senderDevice: __, epoch: ___, policyDigest: ____, ...status } = reply;
        return status;
      },
      async read(request) {
        const { address } = await bindReceiver(request);
        const { id, indices, signal } = request;
        // Between one segment and a full batch, none twice; their order is free.
        const isSound =
          isIntegerWithin(indices.length, 1, MEDIA_V2_BATCH_MAX_SEGMENTS) &&
          areDistinct(indices) &&
          indices.every(index => isIntegerWithin(index, 0, MEDIA_V2_MAX_SEGMENTS - 1));
        if (!isSound) throw new Error('Неверные сегменты защищённого видео.');
        // The indexes become one parameter: [3, 5] is joined to "3,5", and its comma is escaped in
        // the query as %2C.
        return binary.read(pathOf('segments', { ...address, segments: indices.join() }), id, indices, signal);
      },
      async acknowledge(request) {
        const { address } = await bindReceiver(request);
        // The counts are checked and then dropped: a reply of 1 device out of 2 is a success for
        // this receiver too.
        parseSecureMediaV2Ack(await json(`${FOLDER}ack`, { protocol: 2, ...address }, request.signal));
        return { ok: true };
      },
    },
  };
}

function pathOf(name: string, query: { readonly [member: string]: string | number }): string {
  // Numbers become text, and `URLSearchParams` escapes the values. An address with `from` 4 ends
  // in `&from=4`.
  return `${FOLDER}${name}?${new URLSearchParams(Object.entries(query).map(([key, value]) => [key, String(value)]))}`;
}
