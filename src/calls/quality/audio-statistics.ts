import type { UnknownRecord } from '@/basics/record-checks';
import { growth, measured, mediaKind } from './statistics';

/** How the two voices of a call are doing; what isn't known is missing. */
export type AudioLinkSample = {
  sendKbps?: number | undefined;
  receiveKbps?: number | undefined;
  /** Whether anything was sent, or came, since the last reading. */
  outgoingFlow?: boolean | undefined;
  incomingFlow?: boolean | undefined;
  /** The share of own packets that never arrived. */
  loss?: number | undefined;
  remoteJitterMs?: number | undefined;
  receiveJitterMs?: number | undefined;
  rttMs?: number | undefined;
  /** How long a sound waits here before it is heard. */
  playoutDelayMs?: number | undefined;
  /** The share of what was heard that had to be made up. */
  concealment?: number | undefined;
};

const COUNTERS = [
  'timestamp',
  'bytesSent',
  'bytesReceived',
  'packetsReceived',
  'packetsLost',
  'totalSamplesReceived',
  'concealedSamples',
  'jitterBufferDelay',
  'jitterBufferEmittedCount',
] as const;
type Counters = { readonly [counter in (typeof COUNTERS)[number]]?: number | undefined };

const describe: { readonly [type: string]: (entry: UnknownRecord, grown: Counters) => AudioLinkSample } = {
  'outbound-rtp': (_entry, { timestamp, bytesSent }) => ({
    sendKbps: rate(bytesSent, timestamp),
    outgoingFlow: flow(bytesSent, timestamp),
  }),
  'inbound-rtp': (entry, grown) => ({
    receiveJitterMs: milliseconds(entry.jitter),
    receiveKbps: rate(grown.bytesReceived, grown.timestamp),
    incomingFlow: flow(grown.bytesReceived, grown.timestamp),
    concealment: share(grown.concealedSamples, grown.totalSamplesReceived),
    playoutDelayMs: milliseconds(ratio(grown.jitterBufferDelay, grown.jitterBufferEmittedCount)),
  }),
  'remote-inbound-rtp': (entry, { packetsLost, packetsReceived }) => ({
    loss: packetsReceived === undefined ? undefined : share(packetsLost, packetsReceived + (packetsLost ?? 0)),
    remoteJitterMs: milliseconds(entry.jitter),
    rttMs: milliseconds(entry.roundTripTime),
  }),
};

/** Turns the readings of a call into samples of its voices. */
export class AudioLinkStats {
  private streams: ReadonlyMap<string, Counters> = new Map();

  read(entries: readonly UnknownRecord[]): AudioLinkSample {
    const streams = new Map<string, Counters>();
    const sample: AudioLinkSample = {};
    for (const entry of entries) {
      const read = describe[String(entry.type)];
      if (!read || mediaKind(entry) !== 'audio') continue;
      const key = `${entry.type}:${entry.id}`;
      const before = this.streams.get(key);
      const counters = pick(counter => measured(entry[counter]));
      streams.set(key, counters);
      const known = read(
        entry,
        pick(counter => growth(counters[counter], before?.[counter])),
      );
      for (const [member, value] of Object.entries(known)) {
        if (value !== undefined) Object.assign(sample, { [member]: value });
      }
    }
    this.streams = streams;
    return sample;
  }
}

function pick(read: (counter: (typeof COUNTERS)[number]) => number | undefined): Counters {
  return Object.fromEntries(COUNTERS.map(counter => [counter, read(counter)]));
}

function ratio(part: number | undefined, whole: number | undefined): number | undefined {
  return part === undefined || !whole ? undefined : part / whole;
}

function share(part: number | undefined, whole: number | undefined): number | undefined {
  const value = ratio(part, whole);
  return value === undefined ? undefined : Math.min(1, value);
}

/** Bytes in milliseconds as kbit/s. */
function rate(bytes: number | undefined, time: number | undefined): number | undefined {
  const value = ratio(bytes, time);
  return value === undefined ? undefined : value * 8;
}

function flow(bytes: number | undefined, time: number | undefined): boolean | undefined {
  return time && bytes !== undefined ? bytes > 0 : undefined;
}

function milliseconds(seconds: unknown): number | undefined {
  const value = measured(seconds);
  return value === undefined ? undefined : value * 1000;
}
