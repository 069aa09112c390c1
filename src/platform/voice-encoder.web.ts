import { fetched } from '@/basics/outage';
import { VOICE_FORMAT } from './voice-format';

/** Makes MPEG-4 sound of whatever the browser has recorded. Loaded before anybody speaks: later there may be no network. */
export async function loadVoiceEncoder(): Promise<(recording: Blob) => Promise<Uint8Array>> {
  const tools = await fetched(import('@/native/stand-ins/video-tools.web'));
  const { AudioBufferSource, BufferTarget, Mp4OutputFormat, Output, Quality } = tools;
  if (!(await tools.canEncodeAudio('aac'))) tools.registerAacEncoder();
  return async recording => {
    const { channels, bitsPerSecond, samplesPerSecond } = VOICE_FORMAT;
    const context = new OfflineAudioContext(channels, 1, samplesPerSecond);
    const sound = await context.decodeAudioData(await recording.arrayBuffer());
    const source = new AudioBufferSource({
      codec: 'aac',
      quality: new Quality({ bitrate: bitsPerSecond }),
      transform: { numberOfChannels: channels },
    });
    const target = new BufferTarget();
    const output = new Output({ format: new Mp4OutputFormat(), target });
    output.addAudioTrack(source);
    await output.start();
    await source.add(sound);
    await output.finalize();
    return new Uint8Array(target.buffer!);
  };
}
