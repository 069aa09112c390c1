import type { SealedBox } from '@/core/crypto/sealed-packets';
import type { MediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import type { MediaV2SenderControl } from './content-key';
import type { MediaV2Producer } from './native-side';
import type { MediaV2Checkpoint, MediaV2FinalManifest, MediaV2OpenManifest, MediaV2ProductionResult } from './records';
import type { MediaV2SenderTransport } from './transport';

/** Fails when the chat, its connection or its binding is no longer the one that a transfer began with. */
export type AssertCheckpoint = (checkpoint: MediaV2Checkpoint) => void | Promise<void>;

export type MediaV2SendOptions = {
  readonly sender: string;
  readonly recipient: string;
  readonly id: string;
  readonly checkpoint: MediaV2Checkpoint;
  readonly producer: MediaV2Producer;
  readonly crypto: MediaV2SenderControl;
  readonly transport: MediaV2SenderTransport;
  readonly signal: AbortSignal;
  readonly assertCurrent: AssertCheckpoint;
  /** The same for the end of a cancelled transfer. */
  readonly assertCancelCurrent?: AssertCheckpoint | undefined;
  /** Uploads become smaller on a slow connection. */
  readonly adaptiveUploadBatches: boolean;
  readonly timing?: MediaTransferTrace | undefined;
  /** Comes before anything reaches the server. */
  onOpen?(opened: { manifest: MediaV2OpenManifest; box: SealedBox }): void | Promise<void>;
  /** The server has taken the start. */
  onPublished?(): void | Promise<void>;
  /** Comes before the server hears that the video is whole. */
  onFinalPrepared?(final: { manifest: MediaV2FinalManifest; box: SealedBox }): void | Promise<void>;
  onFinalized?(manifest: MediaV2FinalManifest): void | Promise<void>;
  onTerminalCancelIntent?(): void | Promise<void>;
  onTerminalCancelled?(): void | Promise<void>;
  onProgress?(progress: MediaV2SendProgress): unknown;
};

/** `remoteFinal`: the server has had the whole video since an earlier attempt. */
export type MediaV2SendResult =
  | { delivered: true }
  | { delivered: false; remoteFinal: true }
  | ({ delivered: false } & MediaV2ProductionResult);

/** Bytes are those of the clear segments. */
export type MediaV2SendProgress = {
  phase: 'starting' | 'producing' | 'uploading' | 'finalizing' | 'ready';
  producedSegments: number;
  uploadedSegments: number;
  producedBytes: number;
  uploadedBytes: number;
};
