import { hex } from '@/core/crypto/codecs';
import { streamingVideoModule, type VideoCopy } from '@/native/streaming-video';
import type { MediaV2Keys, MediaV2Receiver, MediaV2Wire } from '../streaming/native-side';
import { downloadBatches, readBatch, uploadBatch } from './native-network';
import { offered, required, throwIfCancelled, whileWanted } from './native-operations';
import { type NativeProducer, wrapProducer } from './native-producer';
import { createNativePickedVideo, type PickedVideo } from './picked-video';

export type VideoDirection = 'send' | 'receive';

/** What a chat does with the device's streamed video. There is one for the life of the app. */
export type MediaV2Runtime = {
  /** False on a device that only receives such videos, and sends its own as files. */
  readonly canSend: boolean;
  /** A sender may adapt the size of its uploads to the connection. */
  readonly adaptiveUploadBatches: boolean;
  /** Videos that wait for their sender are looked after at a quick pace. */
  readonly fastReceiveReconcile: boolean;
  readonly keys: Required<MediaV2Keys>;
  readonly receiver: MediaV2Receiver;
  readonly pairWire: MediaV2Wire;
  readonly secureWire: MediaV2Wire;
  /** Opens a picked video for the transfer of that id. `hd` is the best quality that there is. */
  preparePicked(options: {
    file: PickedVideo;
    hd: boolean;
    transferId: string;
    signal: AbortSignal;
  }): Promise<NativeProducer>;
  /** Finds a video again that an earlier run of the app didn't finish. "restart": only as a new one, from its start. */
  resumeOutgoing(options: {
    transferId: string;
    signal: AbortSignal;
  }): Promise<{ mode: 'resume' | 'restart'; producer: NativeProducer }>;
  /** The finished copy of a video. */
  resource(options: {
    transferId: string;
    direction: VideoDirection;
    digest: string;
    bytes: number;
    signal: AbortSignal;
  }): Promise<VideoCopy>;
  /** All that is left of a video whose message was deleted goes, finished or not. */
  removeTransfer(transferId: string, direction: VideoDirection): Promise<void>;
  /** Where a video can be played that still arrives. Kept in memory only. */
  rememberPlayable(transferId: string, uri: string): void;
  playableResource(transferId: string): { uri: string } | undefined;
  forgetPlayable(transferId: string): void;
};

let runtime: MediaV2Runtime | undefined;

/** Nothing on a device that can't stream video: older builds of the phone's module know nothing of it. */
export function mediaV2Runtime(): MediaV2Runtime | undefined {
  if (!streamingVideoModule().mediaV2InstallReceiverKey) return undefined;
  runtime ??= createRuntime();
  return runtime;
}

const BAD_KEY = 'Неверный ключ потокового видео.';

const keys: Required<MediaV2Keys> = {
  async installSenderKey({ transferId, contentKey, signal }) {
    const keyHex = keyText(contentKey);
    return whileWanted(signal, () => required('mediaV2InstallSenderKey')(transferId, keyHex));
  },
  async reopenSenderKey({ transferId, signal }) {
    const missing = 'Обновите Rivu: возобновление потокового видео недоступно.';
    return whileWanted(signal, () => required('mediaV2ReopenSenderKey', missing)(transferId));
  },
  async installReceiverKey({ transferId, contentKey, manifest, signal }) {
    const keyHex = keyText(contentKey);
    throwIfCancelled(signal);
    const handle = await required('mediaV2InstallReceiverKey')(transferId, keyHex, manifest);
    if (signal.aborted) await keys.release(handle, true).catch(() => {});
    throwIfCancelled(signal);
    return handle;
  },
  release: async (handle, keep) => required('mediaV2Release')(handle, keep),
};

function keyText(key: Uint8Array): string {
  if (!(key instanceof Uint8Array) || key.length !== 32) throw new Error(BAD_KEY);
  return hex(key);
}

function createRuntime(): MediaV2Runtime {
  const playable = new Map<string, string>();
  const wire: MediaV2Wire = {
    upload: uploadBatch,
    read: readBatch,
    ...(canDownload() && { download: downloadBatches }),
    ...(offered('mediaV2DiscardReadBatch') && {
      discardBatch: async (ref: string) => required('mediaV2DiscardReadBatch')(ref),
    }),
  };
  return {
    canSend: offered('mediaV2CreateProducer') !== undefined,
    adaptiveUploadBatches: true,
    fastReceiveReconcile: false,
    keys,
    receiver: {
      contiguousOnly: true,
      ...(offered('mediaV2ReceiverSnapshot') && {
        snapshot: (handle: string, signal: AbortSignal) =>
          whileWanted(signal, () => required('mediaV2ReceiverSnapshot')(handle)),
      }),
      async accept(handle, batch, indices, signal) {
        const accepted = await whileWanted(signal, () => required('mediaV2AcceptReceiver')(handle, batch, indices));
        if (!Array.isArray(accepted)) throw new Error('Нативный модуль не подтвердил сегменты.');
        return accepted;
      },
      playable: async (handle, contiguousSegments, signal) =>
        (await whileWanted(signal, () => required('mediaV2PlayableReceiver')(handle, contiguousSegments))) ?? undefined,
      finalize: (handle, manifest, signal) =>
        whileWanted(signal, () => required('mediaV2FinalizeReceiver')(handle, manifest)),
    },
    pairWire: wire,
    secureWire: { ...wire, parallelOpenReads: true, finalReadConcurrency: 3 },
    preparePicked: async ({ file, hd, transferId, signal }) =>
      wrapProducer(await createNativePickedVideo(file, hd, signal), transferId),
    async resumeOutgoing({ transferId, signal }) {
      const missing = 'Обновите Rivu: нативная очередь этой отправки недоступна.';
      const record = await whileWanted(signal, () => required('mediaV2ResumeProducer', missing)(transferId));
      const mode = record?.mode === 'restart' ? 'restart' : 'resume';
      return { mode, producer: wrapProducer(record, mode === 'resume' ? transferId : undefined) };
    },
    resource: ({ transferId, direction, digest, bytes, signal }) =>
      whileWanted(signal, () =>
        required('mediaV2Resource', 'Локальная копия видео недоступна.')(transferId, direction, digest, bytes),
      ),
    removeTransfer: async (...transfer) => offered('mediaV2RemoveTransfer')?.(...transfer),
    rememberPlayable: (transferId, uri) => void playable.set(transferId, uri),
    playableResource(transferId) {
      const uri = playable.get(transferId);
      return uri === undefined ? undefined : { uri };
    },
    forgetPlayable: transferId => void playable.delete(transferId),
  };
}

/** Without news of what arrives, nobody could tell a slow download from one that has stopped. */
function canDownload(): boolean {
  const operations = ['mediaV2OpenDownload', 'mediaV2NextDownload', 'mediaV2CloseDownload', 'addListener'] as const;
  return operations.every(name => offered(name)) && offered('mediaV2DownloadActivitySupported')?.() === true;
}
