import {
  canEncodeVideo,
  EncodedPacketSink,
  type InputVideoTrack,
  Mp4OutputFormat,
  NullTarget,
  Output,
  Quality,
  VideoSampleSink,
  VideoSampleSource,
} from 'mediabunny';
import type { Size } from '@/basics/fitted-size';

const PLACES = 4;
const PICTURES = 3;
/** Of what leads to a place, no more is decoded. */
const MOST_SECONDS = 5;
/** An encoder that is asked for so little of the wanted rate gives the least that it can. */
const ASKED = 1 / 4;

/**
 * The rate below which this device can't encode a film of that size, by a few pictures of several places; 0 where it can at any.
 * Chromium's own encoder never draws more coarsely than at quantizer 42 of 51, whatever it is asked for. One in a graphics chip does.
 */
export async function leastRate(
  track: InputVideoTrack,
  size: Size,
  { videoRate, frameRate, keySeconds }: { videoRate: number; frameRate: number; keySeconds: number },
): Promise<number> {
  const quality = new Quality({ bitrate: Math.ceil(videoRate * ASKED) });
  if (await canEncodeVideo('avc', { ...size, quality, hardwareAcceleration: 'prefer-hardware' })) return 0;
  const sizes = { key: [] as number[], delta: [] as number[] };
  const pictures = new VideoSampleSource({
    codec: 'avc',
    quality,
    transform: { ...size, fit: 'fill' },
    onEncodedPacket: ({ type, byteLength }) => void sizes[type].push(byteLength),
  });
  const output = new Output({ format: new Mp4OutputFormat(), target: new NullTarget() });
  output.addVideoTrack(pictures, { frameRate });
  await output.start();

  const [start, end] = [await track.getFirstTimestamp(), await track.computeDuration()];
  const [packets, samples] = [new EncodedPacketSink(track), new VideoSampleSink(track)];
  let count = 0;
  for (let place = 0; place < PLACES; place++) {
    const middle = start + ((end - start) * (place + 0.5)) / PLACES;
    const key = await packets.getKeyPacket(middle);
    // Not right at the key picture: many films have one wherever most begins to move, as each time that a text is scrolled.
    const first = Math.min(middle, (key?.timestamp ?? start) + MOST_SECONDS);
    const times = Array.from({ length: PICTURES }, (_, index) => first + index / frameRate);
    for await (const picture of samples.samplesAtTimestamps(times)) {
      picture?.setTimestamp(count / frameRate);
      if (picture) await pictures.add(picture, { keyFrame: count % PICTURES === 0 });
      picture?.close();
      count++;
    }
  }
  await output.finalize();
  const keys = 1 / keySeconds;
  return 8 * (keys * mean(sizes.key) + (frameRate - keys) * mean(sizes.delta));
}

const mean = (sizes: readonly number[]) => sizes.reduce((sum, bytes) => sum + bytes, 0) / Math.max(1, sizes.length);
