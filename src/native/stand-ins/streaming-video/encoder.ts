import { registerAacEncoder } from '@mediabunny/aac-encoder';
import {
  ALL_FORMATS,
  AppendOnlyStreamTarget,
  Conversion,
  canEncodeAudio,
  Input,
  Mp4OutputFormat,
  Output,
  Quality,
  UrlSource,
} from 'mediabunny';
import { fittedSize } from '@/basics/fitted-size';
import type { ProducerOptions, StreamedVideoPlan } from '../../streaming-video';
import { CLEAR_SEGMENT_MAX_BYTES, MAX_SEGMENTS, SOURCE_MAX_BYTES, VIDEO_MAX_BYTES } from './limits';
import { createSegmentCutter } from './segment-cutter';
import { createSoftener } from './softener';

const FRAME_RATE = 24;
const SEGMENT_SECONDS = 2;
/** A fragment begins with a key frame: asked for the full length, it would miss one that comes a moment early. */
const SHORTEST_FRAGMENT_SECONDS = 1.9;
const LOWEST_VIDEO_RATE = 64_000;
/** Until a noisy picture is softened, it takes more than its share. */
const SPARE_BYTES = 4_194_304;

const UNSUPPORTED = 'Сжатие этого файла недоступно в данном браузере. Файл не отправлен.';
const TOO_LARGE = 'Файл превышает ограничения сжатия. Файл не отправлен.';

export type VideoEncoder = {
  plan: StreamedVideoPlan;
  /** Goes on until the end, or until `pause`. Resolves with whether it came to the end. */
  run(take: (segment: Uint8Array<ArrayBuffer>) => Promise<void>): Promise<boolean>;
  pause(): void;
};

/** Gets everything ready to encode what stands at an address of this page, or fails with a text for the user. */
export async function openEncoder(url: string, options: ProducerOptions): Promise<VideoEncoder> {
  const input = new Input({ source: new UrlSource(url), formats: ALL_FORMATS });
  try {
    const { plan, videoRate } = await planVideo(input, await sizeOf(url), options);
    if (!(await canEncodeAudio('aac'))) registerAacEncoder();
    let take: Parameters<VideoEncoder['run']>[0];
    const cutter = createSegmentCutter(segment => take(segment));
    const fragmentBytes = ((videoRate + options.audioBitrate) / 8) * SEGMENT_SECONDS;
    const softener = createSoftener(plan.width, plan.height, fragmentBytes);
    const conversion = await Conversion.init({
      input,
      output: new Output({
        format: new Mp4OutputFormat({
          fastStart: 'fragmented',
          minimumFragmentDuration: SHORTEST_FRAGMENT_SECONDS,
          onMdat: ({ length }) => softener.watch(length),
        }),
        target: new AppendOnlyStreamTarget(new WritableStream({ write: cutter.write, close: cutter.end })),
      }),
      tracks: 'primary',
      copy: false,
      // A phone writes into a video where it was taken: that is nobody else's business.
      tags: {},
      showWarnings: false,
      video: {
        codec: 'avc',
        width: plan.width,
        height: plan.height,
        fit: 'fill',
        frameRate: FRAME_RATE,
        keyFrameInterval: SEGMENT_SECONDS,
        quality: new Quality({ bitrate: videoRate }),
        allowTransformationMetadata: false,
        process: softener.soften,
      },
      audio: {
        codec: 'aac',
        numberOfChannels: 2,
        sampleRate: 48_000,
        quality: new Quality({ bitrate: options.audioBitrate }),
      },
    });
    // Without its sound a video would arrive silent, and nobody would have said so.
    if (!conversion.isValid || conversion.discardedTracks.some(({ track }) => track.type !== 'subtitle')) {
      throw new Error(UNSUPPORTED);
    }
    let pausing = new AbortController();
    return {
      plan,
      async run(next) {
        take = next;
        pausing = new AbortController();
        await conversion.execute({ pauseSignal: pausing.signal });
        return conversion.state === 'done';
      },
      pause: () => pausing.abort(),
    };
  } catch (error) {
    input.dispose();
    throw error;
  }
}

/** The size of what an address of this page stands for, without reading or copying it. */
async function sizeOf(url: string): Promise<number> {
  const response = await fetch(url, { headers: { Range: 'bytes=0-0' } });
  await response.body?.cancel();
  return Number(/\/(\d+)$/.exec(response.headers.get('Content-Range') ?? '')?.[1]);
}

async function planVideo(
  input: Input,
  sourceBytes: number,
  options: ProducerOptions,
): Promise<{ plan: StreamedVideoPlan; videoRate: number }> {
  if (!(sourceBytes <= SOURCE_MAX_BYTES)) throw new Error(TOO_LARGE);
  const track = (await input.canRead()) ? await input.getPrimaryVideoTrack() : null;
  if (!track) throw new Error(UNSUPPORTED);
  const seconds = (await input.getDurationFromMetadata()) || (await input.computeDuration());
  const durationMs = Math.max(1, Math.round(seconds * 1000));

  const room = Math.floor((VIDEO_MAX_BYTES * 0.94 * 8000) / durationMs) - options.audioBitrate;
  // To encode H.264 again at more than its own rate makes it larger, not better.
  const ownRate = (await track.getCodec()) === 'avc' ? Math.ceil((sourceBytes * 8000) / durationMs) : room;
  const videoRate = Math.min(options.videoBitrate, room, Math.max(ownRate, LOWEST_VIDEO_RATE));
  if (videoRate < LOWEST_VIDEO_RATE) throw new Error(TOO_LARGE);

  const expectedBytes = ((videoRate + options.audioBitrate) * durationMs) / 8000;
  const reservedBytes = Math.min(VIDEO_MAX_BYTES, Math.ceil(expectedBytes * 1.25) + SPARE_BYTES);
  const shown = { width: await track.getDisplayWidth(), height: await track.getDisplayHeight() };
  const plan: StreamedVideoPlan = {
    sourceBytes,
    reservedBytes,
    // Besides the head and the fragments: the table at the end, a last sound, and the cuts through large fragments.
    maxSegments: Math.min(
      MAX_SEGMENTS,
      3 + Math.ceil(durationMs / 1000 / SEGMENT_SECONDS) + Math.ceil(reservedBytes / CLEAR_SEGMENT_MAX_BYTES),
    ),
    name: options.name,
    mime: 'video/mp4',
    durationMs,
    ...fittedSize(shown, options.maxEdge, { shortEdge: options.maxShortEdge, step: 2 }),
    profile: options.profile,
    videoCodec: 'avc1',
    audioCodec: 'mp4a',
    frameRate: FRAME_RATE,
    segmentDurationMs: SEGMENT_SECONDS * 1000,
  };
  return { plan, videoRate };
}
