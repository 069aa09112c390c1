import type { Input, InputAudioTrack, InputVideoTrack } from 'mediabunny';
import { fetched } from '@/basics/outage';
import { files } from '@/platform/files';
import type { NativeVideoFacts } from '../media-module';
import { sizeOf } from './preparations';

const UNREADABLE = 'Не удалось открыть видео истории. Выберите другой файл.';
/** Baseline, Main or High of at most level 4.1: what every phone plays. */
const PLAIN_H264 = /^avc1\.(42|4d|64)[0-9a-f]{2}(0a|0b|0c|0d|14|15|16|1e|1f|20|28|29)$/i;

/** Reads only the parts of the file that tell about it. */
export async function inspectVideo(source: string, mostBytes = 2 ** 31): Promise<NativeVideoFacts> {
  const size = await sizeOf(source);
  if (size > mostBytes) throw new Error(UNREADABLE);
  const { ALL_FORMATS, CustomSource, Input } = await fetched(import('./video-tools'));
  const input = new Input({
    formats: ALL_FORMATS,
    source: new CustomSource({
      getSize: () => size,
      read: (start, end) => files.read(source, start, end - start),
      prefetchProfile: 'fileSystem',
    }),
  });
  try {
    return await factsOf(input);
  } catch {
    throw new Error(UNREADABLE);
  } finally {
    input.dispose();
  }
}

async function factsOf(input: Input): Promise<NativeVideoFacts> {
  const video = await input.getPrimaryVideoTrack();
  if (!video) throw new Error(UNREADABLE);
  const audio = await input.getPrimaryAudioTrack();
  const [pictures, sound] = [await video.computePacketStats(), await audio?.computePacketStats()];
  return {
    duration: await input.computeDuration(),
    width: await video.getDisplayWidth(),
    height: await video.getDisplayHeight(),
    hasAudio: audio !== null,
    compatibleMp4: (await input.getMimeType()).startsWith('video/mp4') && (await areCompatible(video, audio)),
    frameRate: known(pictures.averagePacketRate),
    videoBitsPerSecond: known(pictures.averageBitrate),
    audioBitsPerSecond: known(sound?.averageBitrate),
  };
}

async function areCompatible(video: InputVideoTrack, audio: InputAudioTrack | null): Promise<boolean> {
  if (!PLAIN_H264.test((await video.getCodecParameterString()) ?? '')) return false;
  return !audio || (await audio.getCodecParameterString()) === 'mp4a.40.2';
}

const known = (value: number | undefined) => (value && Number.isFinite(value) ? value : undefined);
