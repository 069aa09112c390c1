import { registerAacEncoder } from '@mediabunny/aac-encoder';
import {
  ALL_FORMATS,
  AppendOnlyStreamTarget,
  Conversion,
  canEncodeAudio,
  Input,
  type InputVideoTrack,
  Mp4OutputFormat,
  NullTarget,
  Output,
  Quality,
  UrlSource,
  VideoSampleSink,
  VideoSampleSource,
} from 'mediabunny';
import { fittedSize } from '@/basics/fitted-size';
import type { ProducerOptions, StreamedVideoPlan } from '../../streaming-video';
import { soundOf } from '../film-sound';
import { CLEAR_SEGMENT_MAX_BYTES, MAX_SEGMENTS, SOURCE_MAX_BYTES, VIDEO_MAX_BYTES } from './limits';
import { createSegmentCutter } from './segment-cutter';
import { createSoftener } from './softener';
import { SOURCE_GONE } from './source-folder';

const FRAME_RATE = 24;
const SEGMENT_MS = 2000;
/** A film that is encoded within seconds is also to be seen within them: more key frames cost it little. */
const SHORT_FILM_MS = 40_000;
const SHORT_SEGMENT_MS = 1000;
/** A fragment begins with a key frame: asked for the full length, it would miss one that comes a moment early. */
const EARLY_SECONDS = 0.1;
const LOWEST_VIDEO_RATE = 64_000;
/** Until a noisy picture is softened, it takes more than its share: at least so much, and as much as in its source. */
const SPARE_BYTES = 4_194_304;
/** A fragment is seen to be noisy once it is whole, and by then the encoder has begun with the next. */
const SOFTENED_AFTER_MS = 1500;
/** So many fragments of the room stay in hand: near its end a film can't make up for a large one. */
const IN_HAND = 2;
/** A source of so many times our rate may hold noise that no encoder gets down to it. */
const SUSPICIOUS = 8;
const REHEARSAL_SECONDS = 0.5;
/** Of a single picture less than so many times its share says nothing: the first fragment will tell, and there is room. */
const NOISY = 4;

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
    const { plan, track, videoRate } = await planVideo(input, await sizeOf(url), options);
    if (!(await canEncodeAudio('aac'))) registerAacEncoder();
    let take: Parameters<VideoEncoder['run']>[0];
    const cutter = createSegmentCutter(segment => take(segment));
    const segmentSeconds = plan.segmentDurationMs / 1000;
    const fragmentBytes = ((videoRate + options.audioBitrate) / 8) * segmentSeconds;
    const softener = createSoftener(plan.width, plan.height);
    let room = plan.reservedBytes;
    let fragmentsLeft = Math.ceil(plan.durationMs / plan.segmentDurationMs);
    if (plan.sourceBytes * 8000 > SUSPICIOUS * videoRate * plan.durationMs) {
      const times = await rehearse(track, plan, videoRate);
      if (times > NOISY) softener.watch(times);
    }
    const conversion = await Conversion.init({
      input,
      output: new Output({
        format: new Mp4OutputFormat({
          fastStart: 'fragmented',
          minimumFragmentDuration: segmentSeconds - EARLY_SECONDS,
          onMdat({ length }) {
            room -= length;
            fragmentsLeft = Math.max(0, fragmentsLeft - 1);
            softener.watch(length / fragmentBytes, (room / fragmentBytes - IN_HAND) / fragmentsLeft);
          },
        }),
        target: new AppendOnlyStreamTarget(new WritableStream({ write: cutter.write, close: cutter.end })),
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
        process: softener.soften,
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
): Promise<{ plan: StreamedVideoPlan; track: InputVideoTrack; videoRate: number }> {
  if (!(sourceBytes <= SOURCE_MAX_BYTES)) throw new Error(TOO_LARGE);
  const track = (await input.canRead()) ? await input.getPrimaryVideoTrack() : null;
  if (!track) throw new Error(UNSUPPORTED);
  // The head of a film that was recorded in a browser knows of its first moment alone.
  const durationMs = Math.max(1, Math.round((await input.computeDuration()) * 1000));

  const room = Math.floor((VIDEO_MAX_BYTES * 0.94 * 8000) / durationMs) - options.audioBitrate;
  // To encode H.264 again at more than its own rate makes it larger, not better.
  const ownRate = (await track.getCodec()) === 'avc' ? Math.ceil((sourceBytes * 8000) / durationMs) : room;
  const videoRate = Math.min(options.videoBitrate, room, Math.max(ownRate, LOWEST_VIDEO_RATE));
  if (videoRate < LOWEST_VIDEO_RATE) throw new Error(TOO_LARGE);

  const expectedBytes = ((videoRate + options.audioBitrate) * durationMs) / 8000;
  const segmentDurationMs = durationMs < SHORT_FILM_MS ? SHORT_SEGMENT_MS : SEGMENT_MS;
  const noisyRate = Math.min((sourceBytes * 8000) / durationMs, SUSPICIOUS * videoRate);
  const spareBytes = Math.max(SPARE_BYTES, (noisyRate * (segmentDurationMs + SOFTENED_AFTER_MS)) / 8000);
  const reservedBytes = Math.min(VIDEO_MAX_BYTES, Math.ceil(expectedBytes * 1.25 + spareBytes));
  const shown = { width: await track.getDisplayWidth(), height: await track.getDisplayHeight() };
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
    ...fittedSize(shown, options.maxEdge, { shortEdge: options.maxShortEdge, step: 2 }),
    profile: options.profile,
    videoCodec: 'avc1',
    audioCodec: 'mp4a',
    frameRate: FRAME_RATE,
    segmentDurationMs,
  };
  return { plan, track, videoRate };
}

/**
 * How many times its share the last of the first pictures takes: by then the encoder has done all it can. The first whole
 * fragment would tell as well, but a very noisy one alone is larger than a short video may be.
 */
async function rehearse(track: InputVideoTrack, { width, height }: StreamedVideoPlan, videoRate: number) {
  let bytes = 0;
  const pictures = new VideoSampleSource({
    codec: 'avc',
    quality: new Quality({ bitrate: videoRate }),
    transform: { width, height, fit: 'fill', frameRate: FRAME_RATE },
    onEncodedPacket: ({ byteLength }) => {
      bytes = byteLength;
    },
  });
  const output = new Output({ format: new Mp4OutputFormat(), target: new NullTarget() });
  output.addVideoTrack(pictures);
  await output.start();
  const start = await track.getFirstTimestamp();
  for await (const picture of new VideoSampleSink(track).samples(start, start + REHEARSAL_SECONDS)) {
    await pictures.add(picture);
    picture.close();
  }
  await output.finalize();
  return (bytes * 8 * FRAME_RATE) / videoRate;
}
