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
import { soundOf } from '../film-sound';
import { leastRate } from './least-rate';
import { CLEAR_SEGMENT_MAX_BYTES, MAX_SEGMENTS, SOURCE_MAX_BYTES, VIDEO_MAX_BYTES } from './limits';
import { createPicturePace, SPARE_SECONDS } from './picture-pace';
import { createSegmentCutter } from './segment-cutter';
import { SOURCE_GONE } from './source-folder';

const FRAME_RATE = 24;
const SEGMENT_MS = 2000;
/** A film that is encoded within seconds is also to be seen within them: more key frames cost it little. */
const SHORT_FILM_MS = 40_000;
const SHORT_SEGMENT_MS = 1000;
/** A fragment begins with a key frame: asked for the full length, it would miss one that comes a moment early. */
const EARLY_SECONDS = 0.1;
const LOWEST_VIDEO_RATE = 64_000;
/** What an MP4 takes besides its pictures and sound. */
const FORMAT_RATE = 6000;
/** No encoder keeps to its rate exactly. */
const EXACTNESS = 0.98;
/** The first pictures of a film with a very low rate take more than that: so much stays free at the least. */
const SPARE_BYTES = 4_194_304;
/** A film may take so many times the wanted rate before its pictures are made smaller. */
const MOST_TIMES = 2;
/** What a few pictures tell of a film may be so far from the truth. Where the room is capped, nothing makes up for that. */
const ROUGHLY = 1.2;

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
  // A file that went or changed never comes back: asked for again, it would hold up the sending for ever.
  const source = new UrlSource(url, { getRetryDelay: () => null });
  const input = new Input({ source, formats: ALL_FORMATS });
  try {
    const { plan, videoRate, bytesPerSecond } = await planVideo(input, await sizeOf(url), options);
    if (!(await canEncodeAudio('aac'))) registerAacEncoder();
    let take: Parameters<VideoEncoder['run']>[0];
    const cutter = createSegmentCutter(segment => take(segment));
    const segmentSeconds = plan.segmentDurationMs / 1000;
    const pace = createPicturePace(plan.reservedBytes, plan.durationMs / 1000, bytesPerSecond);
    const write = (bytes: Uint8Array) => {
      pace.take(bytes.length);
      return cutter.write(bytes);
    };
    const conversion = await Conversion.init({
      input,
      output: new Output({
        format: new Mp4OutputFormat({
          fastStart: 'fragmented',
          minimumFragmentDuration: segmentSeconds - EARLY_SECONDS,
        }),
        target: new AppendOnlyStreamTarget(new WritableStream({ write, close: cutter.end })),
      }),
      tracks: 'primary',
      // A phone writes into a video where it was taken: that is nobody else's business.
      tags: {},
      showWarnings: false,
      video: {
        codec: 'avc',
        width: plan.width,
        height: plan.height,
        fit: 'fill',
        frameRate: FRAME_RATE,
        keyFrameInterval: segmentSeconds,
        quality: new Quality({ bitrate: videoRate }),
        allowTransformationMetadata: false,
        process: picture => (pace.isNext(picture.timestamp) ? picture : null),
        forceTranscode: true,
      },
      ...soundOf({ numberOfChannels: 2, sampleRate: 48_000, quality: new Quality({ bitrate: options.audioBitrate }) }),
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
    // What else stops it are the decoder's own words, about a damaged file.
    const isForPeople = error instanceof Error && [TOO_LARGE, SOURCE_GONE].includes(error.message);
    throw isForPeople ? error : new Error(UNSUPPORTED, { cause: error });
  }
}

/** The size of what an address of this page stands for, without reading or copying it. */
async function sizeOf(url: string): Promise<number> {
  const response = await fetch(url).catch(cause => Promise.reject(new Error(SOURCE_GONE, { cause })));
  await response.body?.cancel();
  return Number(response.headers.get('Content-Length'));
}

async function planVideo(
  input: Input,
  sourceBytes: number,
  options: ProducerOptions,
): Promise<{ plan: StreamedVideoPlan; videoRate: number; bytesPerSecond: number }> {
  if (!(sourceBytes <= SOURCE_MAX_BYTES)) throw new Error(TOO_LARGE);
  const track = (await input.canRead()) ? await input.getPrimaryVideoTrack() : null;
  if (!track) throw new Error(UNSUPPORTED);
  // The head of a film that was recorded in a browser knows of its first moment alone.
  const durationMs = Math.max(1, Math.round((await input.computeDuration()) * 1000));

  const seconds = durationMs / 1000;
  const otherRate = options.audioBitrate + FORMAT_RATE;
  const room = Math.floor((VIDEO_MAX_BYTES * 8 * EXACTNESS) / (seconds + SPARE_SECONDS)) - otherRate;
  // To encode H.264 again at more than its own rate makes it larger, not better.
  const ownRate = (await track.getCodec()) === 'avc' ? Math.ceil((sourceBytes * 8) / seconds) : room;
  const videoRate = Math.min(options.videoBitrate, room, Math.max(ownRate, LOWEST_VIDEO_RATE));
  if (videoRate < LOWEST_VIDEO_RATE) throw new Error(TOO_LARGE);

  const shown = { width: await track.getDisplayWidth(), height: await track.getDisplayHeight() };
  const size = fittedSize(shown, options.maxEdge, { shortEdge: options.maxShortEdge, step: 2 });
  const segmentDurationMs = durationMs < SHORT_FILM_MS ? SHORT_SEGMENT_MS : SEGMENT_MS;
  const keySeconds = segmentDurationMs / 1000;
  const least = await leastRate(track, size, { videoRate, frameRate: FRAME_RATE, keySeconds });
  const wanted = MOST_TIMES * options.videoBitrate;
  const most = Math.min(room, wanted);
  const fitting = Math.min(room / ROUGHLY, wanted);
  // Half as many points take more than half the bytes.
  const edge = Math.max(size.width, size.height) * Math.min(1, (fitting / least) ** 0.6);

  const bytesPerSecond = (Math.min(most, Math.max(videoRate, least)) + otherRate) / 8;
  const spareBytes = Math.max(SPARE_BYTES, SPARE_SECONDS * bytesPerSecond);
  const reservedBytes = Math.min(VIDEO_MAX_BYTES, Math.ceil(seconds * bytesPerSecond * 1.25 + spareBytes));
  const plan: StreamedVideoPlan = {
    sourceBytes,
    reservedBytes,
    // Besides the head and the fragments: the table at the end, a last sound, and the cuts through large fragments.
    maxSegments: Math.min(
      MAX_SEGMENTS,
      3 + Math.ceil(durationMs / segmentDurationMs) + Math.ceil(reservedBytes / CLEAR_SEGMENT_MAX_BYTES),
    ),
    name: options.name,
    mime: 'video/mp4',
    durationMs,
    ...fittedSize(size, edge, { step: 2 }),
    profile: options.profile,
    videoCodec: 'avc1',
    audioCodec: 'mp4a',
    frameRate: FRAME_RATE,
    segmentDurationMs,
  };
  return { plan, videoRate, bytesPerSecond };
}
