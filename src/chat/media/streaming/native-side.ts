import type { MediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import type { HeldBatch } from '@/native/streaming-video';
import type {
  MediaV2DownloadRead,
  MediaV2OpaqueRead,
  MediaV2OpaqueUpload,
} from '@/net/api/operations/streaming-video/native-media-exchange';
import type {
  MediaV2FinalManifest,
  MediaV2OpenManifest,
  MediaV2Plan,
  MediaV2ProducedSegment,
  MediaV2ProductionResult,
  MediaV2ReceivedSegment,
} from './records';

// What the transfer of a streamed video leans on: the device's own side of it, which keeps all content.

/** Sealed segments that the device holds after a read. */
export type MediaV2WireBatch = HeldBatch;

/** Encodes one video. It yields each segment as soon as it is ready, and returns what the whole became. */
export type MediaV2Producer = {
  inspect(signal: AbortSignal): Promise<MediaV2Plan>;
  produce(options: {
    transferId: string;
    cryptoHandle: string;
    signal: AbortSignal;
  }): AsyncIterator<MediaV2ProducedSegment, MediaV2ProductionResult>;
  /** Stops, and keeps what a later attempt needs. */
  pause?(transferId: string): Promise<void>;
  /** Stops for good. */
  cancel?(transferId: string): Promise<void>;
  /** The video is sent. */
  release?(transferId: string): Promise<void>;
};

/** Content keys. A handle stands for the key of one transfer; `keep` says whether the transfer goes on later. */
export type MediaV2Keys = {
  installSenderKey(options: { transferId: string; contentKey: Uint8Array; signal: AbortSignal }): Promise<string>;
  reopenSenderKey?(options: { transferId: string; signal: AbortSignal }): Promise<string>;
  installReceiverKey(options: {
    transferId: string;
    contentKey: Uint8Array;
    manifest: MediaV2OpenManifest;
    signal: AbortSignal;
  }): Promise<string>;
  release(handle: string, keep: boolean): Promise<void>;
};

/** `localUri` is the finished file. */
export type MediaV2ReceiverResult = { localUri: string; actualBytes: number; digest: string };

/** Opens and stores what arrives. */
export type MediaV2Receiver = {
  /** It stores only segments that continue what the server has without a gap. */
  readonly contiguousOnly?: boolean;
  /** It can make a new playable copy each time the video has grown. */
  readonly refreshPlayable?: boolean;
  snapshot?(handle: string, signal: AbortSignal): Promise<MediaV2ReceivedSegment[]>;
  accept(
    handle: string,
    batch: MediaV2WireBatch,
    indices: readonly number[],
    signal: AbortSignal,
  ): Promise<MediaV2ReceivedSegment[]>;
  playable(handle: string, contiguousSegments: number, signal: AbortSignal): Promise<string | undefined>;
  finalize(handle: string, manifest: MediaV2FinalManifest, signal: AbortSignal): Promise<MediaV2ReceiverResult>;
};

type Timed = { readonly timing?: MediaTransferTrace | undefined };

/** Moves sealed segments. An exchange says where it goes, and with which headers. */
export type MediaV2Wire = {
  /** The server's reply, unread. */
  upload(request: MediaV2OpaqueUpload & Timed): Promise<unknown>;
  read(request: MediaV2OpaqueRead): Promise<MediaV2WireBatch>;
  download?(request: MediaV2DownloadRead): AsyncIterable<MediaV2WireBatch>;
  discardBatch?(ref: string): Promise<void>;
  readonly parallelOpenReads?: boolean;
  readonly finalReadConcurrency?: number;
};
