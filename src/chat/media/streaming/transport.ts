import type { SealedBox } from '@/core/crypto/sealed-packets';
import type { MediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import type { MediaV2Reservation, MediaV2Totals } from '@/net/api/operations/streaming-video/streaming-video';
import type { MediaV2WireBatch } from './native-side';
import type { MediaV2Checkpoint, MediaV2ProducedSegment } from './records';

/** Names one transfer between two accounts, and what it is bound to. */
export type MediaV2Request = {
  readonly sender: string;
  readonly recipient: string;
  readonly id: string;
  readonly checkpoint: MediaV2Checkpoint;
  readonly signal: AbortSignal;
};

/** `box` is the sealed open header. */
export type MediaV2StartRequest = MediaV2Request & MediaV2Reservation & { readonly box: SealedBox };

export type MediaV2UploadRequest = MediaV2Request & {
  readonly segments: readonly MediaV2ProducedSegment[];
  readonly timing?: MediaTransferTrace | undefined;
};

/** `box` is the sealed final header. */
export type MediaV2FinalizeRequest = MediaV2Request & MediaV2Totals & { readonly box: SealedBox };

export type MediaV2ReadRequest = MediaV2Request & {
  readonly indices: readonly number[];
  readonly timing?: MediaTransferTrace | undefined;
};

export type MediaV2DownloadRequest = MediaV2Request & {
  readonly from: number;
  /** The first index after the last one. */
  readonly end: number;
  /** Told whenever bytes arrive. */
  readonly onActivity?: (() => void) | undefined;
};

/** The sender's half of the server. Its replies are the server's: whoever asked reads them. */
export type MediaV2SenderTransport = {
  /** Opens the transfer, or finds the one that is there, and lets the recipient know of it. */
  start(request: MediaV2StartRequest): Promise<unknown>;
  /** Which segments the server has. It publishes nothing. */
  recover?(request: MediaV2StartRequest): Promise<unknown>;
  upload(request: MediaV2UploadRequest): Promise<unknown>;
  finalize(request: MediaV2FinalizeRequest): Promise<unknown>;
  cancel(request: MediaV2Request): Promise<unknown>;
};

export type MediaV2ReceiverTransport = {
  acknowledgeHeader(request: MediaV2Request): Promise<unknown>;
  /** `after` is the last index that is known already, or -1. */
  status(request: MediaV2Request & { readonly after: number }): Promise<unknown>;
  read(request: MediaV2ReadRequest): Promise<MediaV2WireBatch>;
  /** All segments of a finished video, in one stream. */
  download?(request: MediaV2DownloadRequest): AsyncIterable<MediaV2WireBatch>;
  /** Where it is missing, nothing is read ahead: nobody could free what isn't needed any more. */
  discardBatch?(ref: string): Promise<void>;
  readonly parallelOpenReads?: boolean;
  readonly finalReadConcurrency?: number;
  /** The video is stored: the server can forget it. */
  acknowledge(request: MediaV2Request): Promise<unknown>;
};

export type MediaV2Transport = { readonly sender: MediaV2SenderTransport; readonly receiver: MediaV2ReceiverTransport };
