import { isIdentifier } from '@/basics/record-checks';
import { files } from '@/platform/files';
import type { StreamingVideoModule } from '../streaming-video';
import { dropAbandonedReceptions } from './streaming-video/abandoned-receptions';
import { forgetReceived } from './streaming-video/receivers';
import { receivingOperations } from './streaming-video/receiving';
import { finishedFolder } from './streaming-video/segment-store';
import { releaseKey } from './streaming-video/transfer-keys';

let tidying: Promise<void> | undefined;

function tidyUp(): Promise<void> {
  tidying ??= dropAbandonedReceptions(Date.now()).catch(() => {});
  return tidying;
}

/** A phone encodes video in its native module only. What others send it receives here. */
export const streamingVideoStandIn: Partial<StreamingVideoModule> = {
  ...receivingOperations(tidyUp),
  // Its player can't follow a file that grows.
  mediaV2PlayableReceiver: async () => null,
  async mediaV2Release(handle, keep) {
    const released = releaseKey(handle);
    if (released && !keep) await forgetReceived(released.transferId);
  },
  async mediaV2RemoveTransfer(transferId, direction) {
    if (!isIdentifier(transferId, 32)) throw new Error('Invalid video transfer');
    await tidyUp();
    if (direction === 'receive') await forgetReceived(transferId);
    await files.remove(finishedFolder(direction, transferId));
  },
};
