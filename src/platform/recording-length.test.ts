import {
  ALL_FORMATS,
  BufferSource,
  BufferTarget,
  EncodedAudioPacketSource,
  EncodedPacket,
  Input,
  Mp4OutputFormat,
  Output,
} from 'mediabunny';
import { expect, test } from 'vitest';
import { noteLength } from './recording-length';

/** Two seconds of sound. */
async function recordingOf(fastStart: 'fragmented' | false): Promise<Uint8Array> {
  const target = new BufferTarget();
  const output = new Output({ format: new Mp4OutputFormat({ fastStart }), target });
  const sound = new EncodedAudioPacketSource('aac');
  output.addAudioTrack(sound);
  await output.start();
  const decoderConfig = {
    codec: 'mp4a.40.2',
    numberOfChannels: 1,
    sampleRate: 48_000,
    description: new Uint8Array([0x11, 0x88]),
  };
  for (const second of [0, 1])
    await sound.add(new EncodedPacket(new Uint8Array(9), 'key', second, 1), { decoderConfig });
  await output.finalize();
  return new Uint8Array(target.buffer!);
}

test.each([
  ['fragmented', null, 2.1],
  [false, 2, 2],
] as const)(
  'what was recorded bit by bit learns how long it is, and nothing else does (%s)',
  async (kind, ...lengths) => {
    const recording = await recordingOf(kind);
    const told = () =>
      new Input({ source: new BufferSource(recording), formats: ALL_FORMATS }).getDurationFromMetadata();
    const before = await told();
    noteLength(recording, 2.1);
    expect([before, await told()]).toEqual(lengths);
  },
);
