import type { SealedBox } from '@/core/crypto/sealed-packets';
import type { MediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import type { MediaV2ReceiverEngine } from './content-key';
import type { MediaV2ReceiverResult } from './native-side';
import type { MediaV2Checkpoint, MediaV2FinalManifest, MediaV2OpenManifest } from './records';
import type { AssertCheckpoint } from './send-options';
import type { MediaV2ReceiverTransport } from './transport';

export type MediaV2ReceiveOptions = {
  readonly sender: string;
  readonly recipient: string;
  readonly id: string;
  /** The sealed open header, as it came. */
  readonly box: SealedBox;
  readonly checkpoint: MediaV2Checkpoint;
  readonly engine: MediaV2ReceiverEngine;
  readonly transport: MediaV2ReceiverTransport;
  readonly signal: AbortSignal;
  readonly assertCurrent: AssertCheckpoint;
  /** For the whole of it: 6 hours when it is missing. */
  readonly timeoutMs?: number | undefined;
  /** The first wait between two looks at the server. */
  readonly pollMs?: number | undefined;
  /** How long a video that is still being sent may bring nothing new. */
  readonly openIdleMs?: number | undefined;
  /** The same until its first byte has come. */
  readonly firstDataIdleMs?: number | undefined;
  readonly timing?: MediaTransferTrace | undefined;
  onOpen?(manifest: MediaV2OpenManifest): void | Promise<void>;
  onProgress?(progress: MediaV2ReceiveProgress): unknown;
  /** The beginning of the video can be played from this address. */
  onPlayable?(uri: string): unknown;
};

/** `acknowledge` tells the server that the video is stored. Later calls share the success of an earlier one. */
export type MediaV2ReceiveResult = MediaV2ReceiverResult & {
  manifest: MediaV2FinalManifest;
  acknowledge(signal?: AbortSignal): Promise<void>;
};

export type MediaV2ReceiveProgress = {
  phase: 'awaiting' | 'receiving' | 'playable' | 'verifying' | 'ready';
  receivedSegments: number;
  /** How many there are from the first one on without a gap. */
  contiguousSegments: number;
  receivedBytes: number;
  /** What the server has of the video. */
  wireBytes: number;
  actualSegments?: number;
  actualBytes?: number;
};
