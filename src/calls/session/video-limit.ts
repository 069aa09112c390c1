import type { MediaSender } from '@/platform/peer-connection';
import type { VideoBudgetTarget } from '../quality/video-budget';
import { limitSender } from './sender-limits';

/**
 * Holds the picture of a sender to what is wanted, or at least to its bitrate. Fails when the device refuses that, too.
 * `isCurrent`: whether that picture is still sent.
 */
export async function limitVideo(
  sender: MediaSender,
  wanted: () => VideoBudgetTarget,
  isCurrent: () => boolean,
): Promise<void> {
  try {
    const { bitrate, framerate, scale } = wanted();
    await limitSender(sender, { maxBitrate: bitrate, maxFramerate: framerate, scaleResolutionDownBy: scale });
  } catch {
    if (isCurrent()) await limitSender(sender, { maxBitrate: wanted().bitrate });
  }
}
