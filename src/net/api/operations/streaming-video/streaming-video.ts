import { isExactRecord, isIdentifier, isIntegerWithin } from '@/basics/record-checks';
import { isSoundBox, type SealedBox } from '@/core/crypto/sealed-packets';
import {
  MEDIA_V2_MAX_SEGMENTS,
  MEDIA_V2_SOURCE_MAX_BYTES,
  MEDIA_V2_STORED_MAX_BYTES,
} from '@/model/messages/streaming-video-card';
import type { TransferOptions } from '../../client/request';
import { MediaV2UpdateRequiredError, ServerRequestError } from '../../client/request-errors';
import type { ServerClient } from '../../client/server-client';
import {
  MEDIA_V2_PROTOCOL,
  MEDIA_V2_STATUS_WITH_SIZES,
  type MediaV2ProtocolReply,
  type MediaV2Segment,
  type MediaV2StartReply,
  type MediaV2StatusReply,
  type MediaV2UploadReply,
  parseMediaV2CancelResponse,
  parseMediaV2OkResponse,
  parseMediaV2Protocol,
  parseMediaV2ReadyResponse,
  parseMediaV2StartResponse,
  parseMediaV2Status,
  parseMediaV2UploadResponse,
} from '../../frames/media-v2-records';
import { areSegmentIndexes, encodeMediaV2Segments } from '../../frames/segment-batch';
import { mediaV2AudienceOperations, scopeEpoch } from './media-v2-audience';

/** The room that a video takes at most: it is still being encoded when it starts. */
export type MediaV2Reservation = { sourceBytes: number; reservedBytes: number; maxSegments: number };
/** What it became. */
export type MediaV2Totals = { actualBytes: number; actualSegments: number };

export type MediaV2StatusOptions = {
  /** Lists only the segments above this one. */
  after?: number;
  signal?: AbortSignal | undefined;
  /** Also how large each listed segment is. */
  withSizes?: boolean;
};

const LONGEST_HEADER = 80_000;
const INVALID_TRANSFER = 'Неверная передача видео.';

/**
 * Videos of ordinary personal chats that travel while they are being encoded. Whoever sends one needs a client with the
 * `pairScope` of its contact.
 */
export const streamingVideoOperations = {
  ...mediaV2AudienceOperations,

  /** Tells the server that this device takes streamed video: once for the client's life, unless a signal is given. */
  mediaV2Protocol(this: ServerClient, signal?: AbortSignal): Promise<MediaV2ProtocolReply> {
    const register = async () =>
      parseMediaV2Protocol(await this.request('/api/media-v2/protocol', { protocol: MEDIA_V2_PROTOCOL }, { signal }));
    if (signal) return register();
    if (this.mediaV2Registration !== undefined) return this.mediaV2Registration;
    const registration = register().catch(error => {
      if (this.mediaV2Registration === registration) this.mediaV2Registration = undefined;
      throw error;
    });
    this.mediaV2Registration = registration;
    return registration;
  },

  /** `box` is the sealed header, which the recipient gets at once. */
  async startMediaV2(
    this: ServerClient,
    recipient: string,
    id: string,
    reservation: MediaV2Reservation,
    box: SealedBox,
    signal?: AbortSignal,
  ): Promise<MediaV2StartReply> {
    const body = startBody(recipient, id, reservation, box, 'Неверные параметры потоковой передачи видео.');
    try {
      return parseMediaV2StartResponse(await this.request('/api/media-v2/start', body, { signal }));
    } catch (error) {
      if (error instanceof ServerRequestError && error.status === 426) throw new MediaV2UpdateRequiredError();
      throw error;
    }
  },

  /** Finds out how far an upload came that was interrupted. It publishes nothing. */
  async recoverMediaV2(
    this: ServerClient,
    recipient: string,
    id: string,
    reservation: MediaV2Reservation,
    box: SealedBox,
    signal?: AbortSignal,
  ): Promise<MediaV2StartReply> {
    const body = startBody(recipient, id, reservation, box, 'Неверные параметры восстановления потокового видео.');
    return parseMediaV2StartResponse(await this.request('/api/media-v2/recover', body, { signal }));
  },

  /** All segments are there. `box` is the sealed final header. */
  async finalizeMediaV2(
    this: ServerClient,
    peer: string,
    id: string,
    { actualBytes, actualSegments }: MediaV2Totals,
    box: SealedBox,
    signal?: AbortSignal,
  ): Promise<{ ok: true; ready: true }> {
    if (
      !isTransfer(peer, id) ||
      !isIntegerWithin(actualBytes, 1, MEDIA_V2_STORED_MAX_BYTES) ||
      !isIntegerWithin(actualSegments, 1, MEDIA_V2_MAX_SEGMENTS)
    ) {
      throw new Error('Неверные итоги потоковой передачи видео.');
    }
    const sealed = checkedMediaV2Box(box);
    this.rememberMediaV2Upload(id, peer, scopeEpoch(this, peer));
    const body = { protocol: MEDIA_V2_PROTOCOL, id, actualBytes, actualSegments, ...sealed };
    return parseMediaV2ReadyResponse(await this.request('/api/media-v2/finalize', body, { signal }));
  },

  async cancelMediaV2(
    this: ServerClient,
    peer: string,
    id: string,
    signal?: AbortSignal,
  ): Promise<{ ok: true; cancelled: true }> {
    if (!isTransfer(peer, id)) throw new Error(INVALID_TRANSFER);
    this.rememberMediaV2Upload(id, peer, scopeEpoch(this, peer));
    const body = { protocol: MEDIA_V2_PROTOCOL, id };
    return parseMediaV2CancelResponse(await this.request('/api/media-v2/cancel', body, { signal }));
  },

  /** The recipient knows of the video and needs no more wakes for it. */
  async acknowledgeMediaV2Header(
    this: ServerClient,
    sender: string,
    id: string,
    signal?: AbortSignal,
  ): Promise<{ ok: true }> {
    if (!isTransfer(sender, id)) throw new Error(INVALID_TRANSFER);
    const body = { protocol: MEDIA_V2_PROTOCOL, sender, id };
    return parseMediaV2OkResponse(await this.request('/api/media-v2/header-ack', body, { signal }));
  },

  /** Which segments there are. */
  async mediaV2Status(
    this: ServerClient,
    sender: string,
    id: string,
    { after = -1, signal, withSizes = false }: MediaV2StatusOptions = {},
  ): Promise<MediaV2StatusReply> {
    if (!isTransfer(sender, id) || !isIntegerWithin(after, -1, MEDIA_V2_MAX_SEGMENTS)) {
      throw new Error(INVALID_TRANSFER);
    }
    const query = new URLSearchParams({ sender, id, ...(after !== -1 && { after: String(after) }) });
    const accept = withSizes ? MEDIA_V2_STATUS_WITH_SIZES : undefined;
    return parseMediaV2Status(await this.request(`/api/media-v2/status?${query}`, undefined, { signal, accept }));
  },

  async putMediaV2Segments(
    this: ServerClient,
    peer: string,
    id: string,
    segments: readonly MediaV2Segment[],
    { signal, trace }: TransferOptions = {},
  ): Promise<MediaV2UploadReply> {
    if (!isTransfer(peer, id)) throw new Error('Неверный адрес потоковой передачи видео.');
    const audience = this.rememberMediaV2Upload(id, peer, scopeEpoch(this, peer));
    const batch = encodeMediaV2Segments(id, segments);
    this.mediaV2BinaryContext.set(batch, audience);
    const reply = await this.request('/api/media-v2/segments', batch, { signal, uploadTrace: trace });
    return parseMediaV2UploadResponse(reply);
  },

  /** Up to eight segments, in the order asked for. */
  async mediaV2Segments(
    this: ServerClient,
    sender: string,
    id: string,
    indexes: readonly number[],
    signal?: AbortSignal,
  ): Promise<MediaV2Segment[]> {
    if (!isTransfer(sender, id) || !areSegmentIndexes(indexes)) throw new Error('Неверные фрагменты видео.');
    const query = new URLSearchParams({ sender, id, segments: indexes.join() });
    return (await this.request(`/api/media-v2/segments?${query}`, undefined, { signal })) as MediaV2Segment[];
  },
};

/** Whether these can be a contact and a transfer. */
export function isTransfer(peer: unknown, id: unknown): boolean {
  return isIdentifier(peer, 64) && isIdentifier(id, 32);
}

function startBody(
  recipient: string,
  id: string,
  { sourceBytes, reservedBytes, maxSegments }: MediaV2Reservation,
  box: SealedBox,
  failure: string,
): object {
  if (
    !isTransfer(recipient, id) ||
    !isIntegerWithin(sourceBytes, 1, MEDIA_V2_SOURCE_MAX_BYTES) ||
    !isIntegerWithin(reservedBytes, 1, MEDIA_V2_STORED_MAX_BYTES) ||
    !isIntegerWithin(maxSegments, 1, MEDIA_V2_MAX_SEGMENTS)
  ) {
    throw new Error(failure);
  }
  return {
    protocol: MEDIA_V2_PROTOCOL,
    recipient,
    id,
    sourceBytes,
    reservedBytes,
    maxSegments,
    mediaKind: 'video',
    ...checkedMediaV2Box(box),
  };
}

export function checkedMediaV2Box(box: unknown): SealedBox {
  if (!isExactRecord(box, ['nonce', 'ciphertext']) || !isSoundBox(box, LONGEST_HEADER)) {
    throw new Error('Неверные защищённые данные видео.');
  }
  return { nonce: box.nonce, ciphertext: box.ciphertext };
}
