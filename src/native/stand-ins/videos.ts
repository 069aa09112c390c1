import type { PreparationModule } from '../media-module';
import { FAILED } from './preparations';
import { inspectVideo } from './video-facts';

type VideoOperations = Omit<PreparationModule, 'prepareImageWithLimit' | 'cancel' | 'setRecordingScreenAwake'>;

const refuse = () => Promise.reject(new Error(FAILED));

/** A phone encodes videos in its native module only. */
export const videoStandIn: VideoOperations = {
  inspectVideo: source => inspectVideo(source),
  inspectVideoWithLimit: inspectVideo,
  inspectChatVideo: inspectVideo,
  prepareChatVideo: refuse,
  prepareVideo: refuse,
  prepareVideoWithLimit: refuse,
};
