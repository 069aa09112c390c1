import type { PreparationModule } from '../media-module';
import { FAILED } from './preparations';
import { inspectVideo } from './video-facts';

type VideoOperations = Omit<PreparationModule, 'prepareImageWithLimit' | 'cancel' | 'setRecordingScreenAwake'>;

/** A phone encodes videos in its native module only. Callers take the missing operations for an older build. */
export const videoStandIn: VideoOperations = {
  inspectVideo: source => inspectVideo(source),
  inspectVideoWithLimit: inspectVideo,
  inspectChatVideo: inspectVideo,
  async prepareVideo() {
    throw new Error(FAILED);
  },
};
