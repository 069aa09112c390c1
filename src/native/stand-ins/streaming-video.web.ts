import { hexToBytes } from '@noble/ciphers/utils.js';
import { isIdentifier } from '@/basics/record-checks';
import { holdFile } from '@/platform/file-content';
import { files } from '@/platform/files';
import type { StreamingVideoModule } from '../streaming-video';
import { dropAbandonedVideos } from './streaming-video/abandoned';
import { canPlayLive, liveAddress } from './streaming-video/live-playback';
import { uploadBatch } from './streaming-video/network';
import {
  beginProducer,
  dropProducer,
  expectTransfer,
  fragmentOf,
  openProducer,
  producerOf,
  removeSent,
  resumeProducer,
  startProducer,
} from './streaming-video/producers';
import { forgetReceived } from './streaming-video/receivers';
import { receivingOperations } from './streaming-video/receiving';
import { finishedFolder } from './streaming-video/segment-store';
import { sealSegment } from './streaming-video/segment-thread';
import { forgetSenderKey, holdSenderKey, keyOf, releaseKey, reopenSenderKey } from './streaming-video/transfer-keys';

const sealedRefOf = (producerRef: string) => (index: number) => `${producerRef}/${index}`;

let tidying: Promise<void> | undefined;

/** Comes before anything of an earlier run is opened. */
function tidyUp(): Promise<void> {
  tidying ??= dropAbandonedVideos().catch(() => {});
  return tidying;
}

export const streamingVideoStandIn: StreamingVideoModule = {
  ...receivingOperations(tidyUp),

  async mediaV2CreateProducer(source, options) {
    await tidyUp();
    const { url, release } = await files.open(source);
    // It is encoded for long after its message was stored, and whoever had it deletes it then.
    const letGo = holdFile(source);
    const close = () => {
      letGo();
      release();
    };
    return openProducer({ url, release: close }, options);
  },
  mediaV2Begin: async ref => beginProducer(ref),
  mediaV2AbortSource: ref => dropProducer(ref, false),
  mediaV2StartProducer: startProducer,
  mediaV2NextProducer: async ref => producerOf(ref).next(sealedRefOf(ref)),
  // Nothing to free: what is sealed for an upload isn't kept, and the clear segments make up the sender's own copy.
  mediaV2AcknowledgeProducer: async () => {},
  mediaV2Pause: async ref => producerOf(ref).pause(),
  mediaV2CancelProducer: ref => dropProducer(ref, false),
  mediaV2ReleaseProducer: ref => dropProducer(ref, true),
  async mediaV2ResumeProducer(transferId) {
    await tidyUp();
    return resumeProducer(transferId);
  },

  groupVideoFragment: fragmentOf,
  groupVideoResult: async ref => producerOf(ref).result(),

  async mediaV2InstallSenderKey(transferId, keyHex) {
    await expectTransfer(transferId);
    return holdSenderKey(transferId, keyHex);
  },
  async mediaV2ReopenSenderKey(transferId) {
    await tidyUp();
    return reopenSenderKey(transferId);
  },
  async mediaV2Release(handle, keep) {
    const released = releaseKey(handle);
    if (!released || keep) return;
    await (released.side === 'sender' ? forgetSenderKey : forgetReceived)(released.transferId);
  },

  mediaV2PlayableReceiver: async (handle, contiguous) =>
    contiguous < 2 || !canPlayLive ? null : liveAddress(keyOf(handle).transferId),
  async mediaV2RemoveTransfer(transferId, direction) {
    if (!isIdentifier(transferId, 32)) throw new Error('Invalid video transfer');
    await tidyUp();
    await (direction === 'send' ? removeSent : forgetReceived)(transferId);
    await files.remove(finishedFolder(direction, transferId));
  },

  mediaV2UploadBatch: (requestId, origin, path, headers, transferId, segments) =>
    uploadBatch(requestId, origin + path, headers, transferId, () =>
      Promise.all(
        segments.map(async ({ index, sealedRef }) => {
          const { key, clear, digest } = await producerOf(sealedRef.split('/')[0]!).segment(index);
          return sealSegment(key, index, clear, hexToBytes(digest));
        }),
      ),
    ),
};
