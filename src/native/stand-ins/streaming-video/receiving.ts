import { files } from '@/platform/files';
import type { StreamingVideoModule } from '../../streaming-video';
import { discardBatch } from './held-batches';
import { cancelRequest, closeDownload, downloadActivity, nextBatch, openDownload, readBatch } from './network';
import { acceptSegments, finishReceiving, installReceiver, receivedSegments } from './receivers';
import { finishedCopy } from './segment-store';

/** What all devices do alike with the videos that they get. `tidyUp` comes before anything of an earlier run is opened. */
export const receivingOperations = (tidyUp: () => Promise<void>) =>
  ({
    async mediaV2InstallReceiverKey(transferId, keyHex, openManifest) {
      await tidyUp();
      return installReceiver(transferId, keyHex, openManifest);
    },
    mediaV2ReceiverSnapshot: async handle => receivedSegments(handle),
    mediaV2AcceptReceiver: (handle, batch, indices) => acceptSegments(handle, batch.ref, indices),
    mediaV2FinalizeReceiver: finishReceiving,
    async mediaV2Resource(transferId, direction, digest, bytes) {
      const uri = finishedCopy(direction, transferId, digest);
      const size = (await files.info(uri))?.size;
      if (size !== bytes) throw new Error('There is no finished copy of this video');
      return { uri, bytes };
    },
    mediaV2TidyUp: tidyUp,

    mediaV2ReadBatch: (requestId, origin, path, headers, transferId, indices) =>
      readBatch(requestId, origin + path, headers, transferId, indices),
    mediaV2DiscardReadBatch: async ref => discardBatch(ref),
    mediaV2OpenDownload: (requestId, origin, path, headers, transferId, _from, end) =>
      openDownload(requestId, origin + path, headers, transferId, end),
    mediaV2NextDownload: nextBatch,
    mediaV2CloseDownload: async requestId => closeDownload(requestId),
    mediaV2CancelNetwork: async requestId => cancelRequest(requestId),
    mediaV2DownloadActivitySupported: () => true,
    addListener: (_event, listener) => ({ remove: downloadActivity.add(listener) }),
  }) satisfies Partial<StreamingVideoModule>;
