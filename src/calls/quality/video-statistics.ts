/*
 * Turns the readings of a connection into one sample of the picture sent and the picture received.
 * Each reading is compared with the streams kept from the one before, so rates need two readings
 * by the same `VideoLinkStats`, in order of time. Of several streams in one direction only the
 * best is told, and each value passes a check that drops what makes no sense.
 */
import { isOneOf, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { growth, isEntryId, measured, mediaKind, rounded } from './statistics';

const CODECS = ['video/VP8', 'video/VP9', 'video/H264', 'video/H265', 'video/AV1'] as const;
const LIMITATIONS = ['none', 'cpu', 'bandwidth', 'other'] as const;
type Codec = (typeof CODECS)[number];

/** How the two pictures of a call are doing; what isn't known is missing. */
export type VideoLinkSample = {
  sendCodec?: Codec;
  receiveCodec?: Codec;
  sendWidth?: number;
  sendHeight?: number;
  receiveWidth?: number;
  receiveHeight?: number;
  sendFps?: number;
  receiveFps?: number;
  sendKbps?: number;
  receiveKbps?: number;
  encodeMsPerFrame?: number;
  decodeMsPerFrame?: number;
  /** Why the own picture isn't better. */
  qualityLimitationReason?: (typeof LIMITATIONS)[number];
  powerEfficientEncoder?: boolean;
};

/**
 * Ignores case and returns the spelling of the list: "video/vp8" becomes "video/VP8". An unlisted
 * type, such as that of repair data, gives nothing.
 */
const codec = (value: unknown) => CODECS.find(known => known.toLowerCase() === String(value).toLowerCase());
/**
 * Whole numbers from 1 to 16_384. A side of zero counts as not known.
 */
const pixels = (value: unknown) => (Number.isInteger(value) && value !== 0 ? measured(value, 16_384) : undefined);
const upTo = (highest: number) => (value: unknown) => rounded(value, highest);

/**
 * The type demands a check for every member of the sample, so a new member doesn't compile without
 * one. The order here is the order of the result.
 */
const MEMBERS: { readonly [member in keyof VideoLinkSample]-?: (value: unknown) => VideoLinkSample[member] } = {
  sendCodec: codec,
  receiveCodec: codec,
  sendWidth: pixels,
  sendHeight: pixels,
  receiveWidth: pixels,
  receiveHeight: pixels,
  sendFps: upTo(240),
  receiveFps: upTo(240),
  sendKbps: upTo(1_000_000),
  receiveKbps: upTo(1_000_000),
  encodeMsPerFrame: upTo(60_000),
  decodeMsPerFrame: upTo(60_000),
  qualityLimitationReason: value => (isOneOf(value, LIMITATIONS) ? value : undefined),
  powerEfficientEncoder: value => (typeof value === 'boolean' ? value : undefined),
};

/** What of `value` makes sense, in a fixed order; nothing when that is nothing. */
export function sanitizeVideoLinkSample(value: unknown): VideoLinkSample | undefined {
  if (!isRecord(value)) return undefined;
  // Goes through the known members and not through `value`, so foreign keys fall away. Only
  // `undefined` is filtered out; zero and `false` stay.
  const members = Object.entries(MEMBERS)
    .map(([member, read]) => [member, read(value[member])])
    .filter(([, read]) => read !== undefined);
  return members.length > 0 ? Object.fromEntries(members) : undefined;
}

/** What a reading keeps of a stream for the next one. */
type Stream = {
  readonly codecId: unknown;
  readonly timestamp: number | undefined;
  readonly bytes: number | undefined;
  readonly frames: number | undefined;
  readonly seconds: number | undefined;
  /** The latest time that any reading had. */
  readonly latest: number;
};

type Found = { readonly sample: VideoLinkSample; readonly isMeasured: boolean; readonly score: number };

const SENT = 'outbound-rtp';
const RECEIVED = 'inbound-rtp';

/** Turns the readings of a call into samples of its pictures. */
export class VideoLinkStats {
  /**
   * Replaced as a whole by each reading, so a stream that was absent once starts without a past.
   */
  private streams: ReadonlyMap<string, Stream> = new Map();

  read(entries: readonly UnknownRecord[]): VideoLinkSample | undefined {
    const codecs = new Map(entries.filter(({ type }) => type === 'codec').map(({ id, mimeType }) => [id, mimeType]));
    const streams = new Map<string, Stream>();
    const best: { [type: string]: Found } = {};
    for (const entry of entries) {
      const { type, id, codecId } = entry;
      if ((type !== SENT && type !== RECEIVED) || mediaKind(entry) !== 'video') continue;
      // A device that doesn't fill in `active` still has its stream counted.
      if (entry.active === false || !isEntryId(id)) continue;
      // Stays undefined where the codec has no entry; the stream is then kept and merely lacks the
      // name.
      const mimeType = codecs.get(codecId);
      // Repair data travels as a stream of its own.
      if (mimeType !== undefined && !codec(mimeType)) continue;

      const key = `${type}:${id}`;
      const before = this.streams.get(key);
      const stream = streamOf(entry, before);
      streams.set(key, stream);
      // Nothing new since the last reading. The stream was stored above nevertheless, or the next
      // reading would have nothing to compare with.
      if (before && before.timestamp === stream.timestamp && before.codecId === codecId) continue;
      const found = describe(entry, mimeType, stream, before);
      if (found && isBetter(found, best[type])) best[type] = found;
    }
    this.streams = streams;
    const [sent, received] = [best[SENT], best[RECEIVED]];
    return sent || received ? { ...sent?.sample, ...received?.sample } : undefined;
  }
}

/**
 * `latest` never falls: after times of 1000 and 500 it is still 1000. -1 lies below any measured
 * time, so a first timestamp of 0 counts as newer.
 */
function streamOf(entry: UnknownRecord, before: Stream | undefined): Stream {
  const isSent = entry.type === SENT;
  const timestamp = measured(entry.timestamp);
  return {
    codecId: entry.codecId,
    timestamp,
    bytes: measured(isSent ? entry.bytesSent : entry.bytesReceived),
    frames: measured(isSent ? entry.framesEncoded : entry.framesDecoded),
    seconds: measured(isSent ? entry.totalEncodeTime : entry.totalDecodeTime),
    latest: Math.max(before?.latest ?? -1, timestamp ?? -1),
  };
}

function describe(
  entry: UnknownRecord,
  mimeType: unknown,
  stream: Stream,
  before: Stream | undefined,
): Found | undefined {
  const { timestamp, bytes, frames, seconds, latest } = stream;
  // Another codec counts from its own beginning.
  const earlier = before?.codecId === stream.codecId ? before : undefined;
  // In milliseconds. An interval of zero becomes undefined, too, so nothing below divides by it,
  // and all that is derived from growth is then missing.
  const interval = growth(timestamp, earlier?.timestamp) || undefined;
  const since = (now: number | undefined, then: number | undefined) => interval && growth(now, then);
  // For a received picture these are the decoded frames.
  const sentFrames = since(frames, earlier?.frames);
  const work = since(seconds, earlier?.seconds);
  const bits = since(bytes, earlier?.bytes);
  // Bits per millisecond are kbit/s: 125_000 bytes in 1000 ms give 1000.
  const kbps = interval && bits !== undefined ? (bits * 8) / interval : undefined;
  // The device's own figure goes first; otherwise 48 frames in 2000 ms give 24.
  const fps =
    measured(entry.framesPerSecond) ??
    (interval && sentFrames !== undefined ? (sentFrames * 1000) / interval : undefined);
  // 0.3 seconds of work on 30 frames are 10 ms each. With no new frames there is nothing to divide
  // by.
  const msPerFrame = sentFrames && work !== undefined ? (work * 1000) / sentFrames : undefined;
  const { frameWidth, frameHeight } = entry;
  const sample = sanitizeVideoLinkSample(
    entry.type === SENT
      ? {
          sendCodec: mimeType,
          sendWidth: frameWidth,
          sendHeight: frameHeight,
          sendFps: fps,
          sendKbps: kbps,
          encodeMsPerFrame: msPerFrame,
          qualityLimitationReason: latest > (before?.latest ?? -1) ? entry.qualityLimitationReason : undefined,
          powerEfficientEncoder: entry.powerEfficientEncoder,
        }
      : {
          receiveCodec: mimeType,
          receiveWidth: frameWidth,
          receiveHeight: frameHeight,
          receiveFps: fps,
          receiveKbps: kbps,
          decodeMsPerFrame: msPerFrame,
        },
  );
  // Without a rate the score falls back to a running total, which can't be compared with kbit/s;
  // `isMeasured` keeps the two apart.
  return sample && { sample, isMeasured: kbps !== undefined, score: kbps ?? bytes ?? frames ?? 0 };
}

/**
 * A stream with a rate beats one without, however large the other's total. Among equals in that
 * the higher score wins, and a tie keeps the earlier one.
 */
function isBetter(found: Found, other: Found | undefined): boolean {
  if (!other || found.isMeasured !== other.isMeasured) return !other || found.isMeasured;
  return found.score > other.score;
}
