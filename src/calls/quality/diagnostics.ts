import { isOneOf } from '@/basics/record-checks';
import type { AudioLinkSample } from './audio-statistics';
import { rounded } from './statistics';
import { sanitizeVideoLinkSample, type VideoLinkSample } from './video-statistics';

const MOST_CALLS = 16;
const MOST_EVENTS = 64;
const MOST_SAMPLES = 120;
const LONGEST = 86_400_000;
const HIGHEST_VALUE = 10_000_000;

const STATES = [
  'new',
  'connecting',
  'connected',
  'disconnected',
  'failed',
  'closed',
  'recovering',
  'ice-restored',
  'direct',
  'turn',
  'unknown',
  'video-limit-unavailable',
  'video-capture-upgrade-unavailable',
] as const;

const SAMPLED: readonly string[] = [
  'sendKbps',
  'receiveKbps',
  'outgoingFlow',
  'incomingFlow',
  'loss',
  'remoteJitterMs',
  'receiveJitterMs',
  'rttMs',
  'playoutDelayMs',
  'concealment',
] satisfies (keyof AudioLinkSample)[];

type CallRecord = {
  durationMs: number;
  readonly events: { atMs: number; state: string }[];
  readonly samples: ({ atMs: number } & AudioLinkSample)[];
  videoSamples?: (VideoLinkSample & { atMs: number })[];
};

/** Writes down how one call goes, without anything of who talks or where they are. */
export type CallDiagnostic = {
  /** A state without a meaning for others isn't kept. */
  state(name: string): void;
  sample(values: AudioLinkSample): void;
  videoSample(sample: VideoLinkSample | undefined): void;
  close(): void;
};

/** The last calls of this run of the app, the oldest first. They never leave the device by themselves. */
const calls: CallRecord[] = [];

export function beginCallDiagnostic(clock: () => number = Date.now): CallDiagnostic {
  const begun = clock();
  const call: CallRecord = { durationMs: 0, events: [], samples: [] };
  keep(calls, call, MOST_CALLS);
  let isClosed = false;
  const elapsed = () => Math.min(LONGEST, Math.max(0, clock() - begun));
  return {
    state(state) {
      if (isClosed || !isOneOf<string>(state, STATES) || call.events.at(-1)?.state === state) return;
      keep(call.events, { atMs: elapsed(), state }, MOST_EVENTS);
    },
    sample(values) {
      if (isClosed) return;
      call.durationMs = elapsed();
      keep(call.samples, { atMs: call.durationMs, ...keptOf(values) }, MOST_SAMPLES);
    },
    videoSample(sample) {
      const known = sanitizeVideoLinkSample(sample);
      if (isClosed || !known) return;
      call.durationMs = elapsed();
      call.videoSamples ??= [];
      keep(call.videoSamples, { ...known, atMs: call.durationMs }, MOST_SAMPLES);
    },
    close() {
      if (!isClosed) call.durationMs = elapsed();
      isClosed = true;
    },
  };
}

/** As JSON text, for the report that the user may hand on. */
export function exportCallDiagnostics(): string {
  return JSON.stringify({ format: 1, calls }, undefined, 2);
}

/** A call that goes on is forgotten, too. */
export function clearCallDiagnostics(): void {
  calls.length = 0;
}

function keep<Item>(list: Item[], item: Item, most: number): void {
  list.push(item);
  if (list.length > most) list.shift();
}

/** What makes no sense is undefined, and thus not exported. */
function keptOf(values: AudioLinkSample): AudioLinkSample {
  const kept = Object.entries(values).filter(([name]) => SAMPLED.includes(name));
  return Object.fromEntries(
    kept.map(([name, value]) => [name, typeof value === 'boolean' ? value : rounded(value, HIGHEST_VALUE)]),
  );
}
