import type { Conversion, ConversionVideoOptions } from 'mediabunny';
import { fittedSize } from '@/basics/fitted-size';
import { fetched } from '@/basics/outage';
import { neededContent } from '@/platform/file-content';
import { files } from '@/platform/files';
import type { NativeVideoFacts, PreparationModule, VideoLimits } from '../media-module';
import { soundOf } from './film-sound';
import { FAILED, runPreparation, sizeOf } from './preparations';
import { inspectVideo } from './video-facts';

type VideoOperations = Omit<PreparationModule, 'prepareImageWithLimit' | 'cancel' | 'setRecordingScreenAwake'>;
type Plan = VideoLimits & { frameRate?: number; duration?: number; round?: boolean };

/** Cameras stop a little late: so much more than the limit is cut off, not refused. In seconds. */
const SPARE = 0.25;
const MOST_FRAMES = 30;
const ORDINARY_BYTES = 20_971_520;

export const videoStandIn: VideoOperations = {
  inspectVideo: source => inspectVideo(source),
  inspectVideoWithLimit: inspectVideo,
  inspectChatVideo: inspectVideo,
  prepareChatVideo: encode,
  prepareVideo: (key, source, edge, shortEdge, bitrate, audioBitrate, duration, round) =>
    encode(key, source, {
      edge,
      shortEdge,
      bitrate,
      audioBitrate,
      duration,
      round,
      inputMaxBytes: ORDINARY_BYTES,
      outputMaxBytes: ORDINARY_BYTES,
    }),
  prepareVideoWithLimit: encode,
};

const tooLarge = (limit: number) =>
  new Error(
    limit <= ORDINARY_BYTES
      ? 'Максимальный размер одного файла — 20 МБ.'
      : 'Максимальный размер одного видео — 100 МБ.',
  );

function encode(key: string, source: string, plan: Plan): Promise<string> {
  return runPreparation(key, '.mp4', async (target, signal) => {
    if ((await sizeOf(source)) > plan.inputMaxBytes) throw tooLarge(plan.inputMaxBytes);
    const facts = await inspectVideo(source);
    if (plan.duration && facts.duration > plan.duration + SPARE) {
      throw new Error('Видео превышает допустимую длительность.');
    }
    const content = await neededContent(source);
    let video = await convert(content, facts, plan, signal);
    if (video.byteLength > plan.outputMaxBytes) {
      // The encoder took more than it was given: once more, with as much less.
      const bitrate = Math.floor(plan.bitrate * 0.95 * (plan.outputMaxBytes / video.byteLength));
      video = await convert(content, facts, { ...plan, bitrate }, signal);
    }
    if (video.byteLength > plan.outputMaxBytes) throw tooLarge(plan.outputMaxBytes);
    await files.write(target, new Uint8Array(video));
    return target;
  });
}

async function convert(source: Blob, facts: NativeVideoFacts, plan: Plan, signal: AbortSignal): Promise<ArrayBuffer> {
  const tools = await fetched(import('./video-tools.web'));
  const { ALL_FORMATS, BlobSource, BufferTarget, Conversion, Input, Mp4OutputFormat, Output, Quality } = tools;
  if (facts.hasAudio && !(await tools.canEncodeAudio('aac'))) tools.registerAacEncoder();
  const target = new BufferTarget();
  const input = new Input({ formats: ALL_FORMATS, source: new BlobSource(source) });
  let conversion: Conversion | undefined;
  const stop = () => void conversion?.cancel();
  try {
    conversion = await Conversion.init({
      input,
      output: new Output({ format: new Mp4OutputFormat(), target }),
      tracks: 'primary',
      trim: plan.duration && facts.duration > plan.duration ? { end: plan.duration } : undefined,
      // Phones write there where the video was taken.
      tags: {},
      video: {
        ...frame(facts, plan),
        codec: 'avc',
        quality: new Quality({ bitrate: plan.bitrate }),
        keyFrameInterval: 2,
        forceTranscode: true,
        allowTransformationMetadata: false,
      },
      ...soundOf({ quality: new Quality({ bitrate: plan.audioBitrate }), numberOfChannels: 2 }),
    });
    // A video that lost its picture or its sound is no success.
    if (!conversion.isValid || conversion.discardedTracks.length) throw new Error(FAILED);
    signal.addEventListener('abort', stop);
    if (signal.aborted) stop();
    await conversion.execute();
    return target.buffer!;
  } finally {
    signal.removeEventListener('abort', stop);
    input.dispose();
  }
}

function frame({ width, height, frameRate = MOST_FRAMES }: NativeVideoFacts, plan: Plan): ConversionVideoOptions {
  const most = plan.frameRate ?? MOST_FRAMES;
  const rate = frameRate > most ? { frameRate: most } : {};
  const limits = { shortEdge: plan.shortEdge, step: 2 };
  if (!plan.round) return { ...fittedSize({ width, height }, plan.edge, limits), fit: 'fill', ...rate };
  const side = Math.min(width, height);
  const [left, top] = [Math.floor((width - side) / 2), Math.floor((height - side) / 2)];
  const crop = { left, top, width: side, height: side };
  return { ...fittedSize(crop, plan.edge, limits), fit: 'fill', crop, ...rate };
}
