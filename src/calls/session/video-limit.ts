import type { MediaSender, SenderEncoding } from '@/platform/peer-connection';
import type { VideoBudgetTarget } from '../quality/video-budget';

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
    await limit(sender, { maxBitrate: bitrate, maxFramerate: framerate, scaleResolutionDownBy: scale });
  } catch {
    if (isCurrent()) await limit(sender, { maxBitrate: wanted().bitrate });
  }
}

async function limit(sender: MediaSender, limits: SenderEncoding): Promise<void> {
  if (holds(sender, limits)) return;
  const parameters = JSON.parse(JSON.stringify(sender.getParameters())) as ReturnType<MediaSender['getParameters']>;
  for (const encoding of parameters.encodings) Object.assign(encoding, limits);
  await sender.setParameters(parameters);
  if (!holds(sender, limits)) throw new Error('The sender has kept other limits.');
}

function holds(sender: MediaSender, limits: SenderEncoding): boolean {
  const { encodings } = sender.getParameters();
  const names = Object.keys(limits) as (keyof SenderEncoding)[];
  return encodings.length > 0 && encodings.every(encoding => names.every(name => encoding[name] === limits[name]));
}
