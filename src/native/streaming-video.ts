import type { UnknownRecord } from '@/basics/record-checks';
import { findNativeModule } from './find-module';
import { streamingVideoStandIn } from './stand-ins/streaming-video';

/** What is known of a video before it is encoded. `reservedBytes` and `maxSegments` are the most that it will take. */
export type StreamedVideoPlan = {
  sourceBytes: number;
  reservedBytes: number;
  maxSegments: number;
  name: string;
  mime: 'video/mp4';
  durationMs: number;
  width: number;
  height: number;
  profile: VideoProfile;
  videoCodec: 'avc1';
  audioCodec: 'mp4a';
  frameRate: 24;
  segmentDurationMs: number;
};

export type VideoProfile = '480p' | '720p' | '1080p';

export type ProducerOptions = {
  name: string;
  profile: VideoProfile;
  /** Pixels of the longer and of the shorter side. */
  maxEdge: number;
  maxShortEdge: number;
  /** Bits a second. */
  videoBitrate: number;
  audioBitrate: number;
};

/** `mode` stands only in the answer to a resumption. "restart": the video can only be produced again, as a new one. */
export type ProducerRecord = StreamedVideoPlan & { producerRef: string; mode?: 'resume' | 'restart' };

type SegmentFacts = {
  index: number;
  /** "init" for index 0, "media" for all others. */
  kind: 'init' | 'media';
  clearBytes: number;
  wireBytes: number;
  clearDigest: string;
};

export type ProducedSegment = SegmentFacts & { sealedRef: string };
export type ReceivedSegment = SegmentFacts & { localRef: string };

/** Size, segments and SHA-256 of the whole video: its clear segments, one after the other. */
export type ProductionResult = { actualBytes: number; actualSegments: number; digest: string };

export type ProducerStep = ({ done: false } & ProducedSegment) | { done: true; value: ProductionResult };

/** Sealed segments that the module holds after a read, until they are accepted or discarded. */
export type HeldBatch = {
  indices: number[];
  wireBytes: number;
  ref: string;
  downloadTiming?: { headersMs: number; bodyMs: number; stageMs: number; readMs?: number; writeMs?: number };
};

export type VideoCopy = { uri: string; bytes: number };

type Headers = Readonly<Record<string, string>>;

/**
 * Video that is sent while it is still being encoded, and played while it still arrives. A key handle stands for the
 * content key of one transfer; `keep` says whether the transfer will go on later. A request id names one network
 * operation, for its cancellation and its events.
 */
export type StreamingVideoModule = {
  mediaV2CreateProducer(source: string, options: ProducerOptions): Promise<ProducerRecord>;
  /** Comes right before the key of the video's transfer: so the video is found again if the page goes before the start. */
  mediaV2Begin(producerRef: string): Promise<void>;
  mediaV2AbortSource(producerRef: string): Promise<void>;
  /** Begins with the first segment again, also after a failed transfer. The segments stay the same. */
  mediaV2StartProducer(producerRef: string, transferId: string, keyHandle: string): Promise<void>;
  /** Fails with the code "ERR_RIVU_MEDIA_V2_TERMINAL_PRODUCER" when there will never be another segment. */
  mediaV2NextProducer(producerRef: string): Promise<ProducerStep>;
  mediaV2AcknowledgeProducer(producerRef: string, index: number, sealedRef: string): Promise<void>;
  mediaV2Pause(producerRef: string): Promise<void>;
  mediaV2CancelProducer(producerRef: string): Promise<void>;
  mediaV2ReleaseProducer(producerRef: string): Promise<void>;
  mediaV2ResumeProducer(transferId: string): Promise<ProducerRecord>;

  /**
   * For a video that goes as a file, without a transfer: its clear fragments in order, each as soon as it is encoded, and an
   * empty one after the last. The first is asked for right after `mediaV2Begin`.
   */
  groupVideoFragment(producerRef: string, index: number): Promise<Uint8Array>;
  groupVideoResult(producerRef: string): Promise<ProductionResult>;

  mediaV2InstallSenderKey(transferId: string, keyHex: string): Promise<string>;
  mediaV2ReopenSenderKey(transferId: string): Promise<string>;
  mediaV2InstallReceiverKey(transferId: string, keyHex: string, openManifest: UnknownRecord): Promise<string>;
  mediaV2Release(keyHandle: string, keep: boolean): Promise<void>;

  mediaV2ReceiverSnapshot(keyHandle: string): Promise<ReceivedSegment[]>;
  mediaV2AcceptReceiver(
    keyHandle: string,
    batch: { readonly ref: string },
    indices: readonly number[],
  ): Promise<ReceivedSegment[]>;
  /** The address of a video that grows while more segments arrive, for `openVideo`. */
  mediaV2PlayableReceiver(keyHandle: string, contiguousSegments: number): Promise<string | null>;
  mediaV2FinalizeReceiver(
    keyHandle: string,
    finalManifest: ProductionResult,
  ): Promise<{ localUri: string; actualBytes: number; digest: string }>;
  /** The finished copy of a video that was sent or received. Fails when there is none of that digest and size. */
  mediaV2Resource(transferId: string, direction: 'send' | 'receive', digest: string, bytes: number): Promise<VideoCopy>;
  /**
   * For a message that was deleted: all that is left of its video goes, finished or not. Nothing else ever deletes a
   * finished copy.
   */
  mediaV2RemoveTransfer(transferId: string, direction: 'send' | 'receive'): Promise<void>;
  /** For the start of the app: deletes what an earlier run has left of videos that nobody can go on with. */
  mediaV2TidyUp?(): Promise<void>;

  /** Answers the server's reply as text. Fails with "RIVU_APP_MEDIA_V2_UPLOAD_V1:" and the reason. */
  mediaV2UploadBatch(
    requestId: string,
    origin: string,
    path: string,
    headers: Headers,
    transferId: string,
    segments: readonly { index: number; sealedRef: string; wireBytes: number }[],
  ): Promise<string>;
  mediaV2ReadBatch(
    requestId: string,
    origin: string,
    path: string,
    headers: Headers,
    transferId: string,
    indices: readonly number[],
  ): Promise<HeldBatch>;
  mediaV2DiscardReadBatch(batchRef: string): Promise<void>;
  mediaV2OpenDownload(
    requestId: string,
    origin: string,
    path: string,
    headers: Headers,
    transferId: string,
    from: number,
    end: number,
  ): Promise<void>;
  mediaV2NextDownload(requestId: string): Promise<HeldBatch | null>;
  mediaV2CloseDownload(requestId: string): Promise<void>;
  mediaV2CancelNetwork(requestId: string): Promise<void>;
  mediaV2DownloadActivitySupported(): boolean;
  addListener(event: 'onMediaV2DownloadActivity', listener: (event: { requestId: string }) => void): { remove(): void };
};

/** A phone without the module has only what receives videos, and sends its own as files. */
export function streamingVideoModule(): Partial<StreamingVideoModule> {
  return findNativeModule<StreamingVideoModule>('ZidaZiver') ?? streamingVideoStandIn;
}
