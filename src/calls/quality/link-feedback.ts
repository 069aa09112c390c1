import type { UnknownRecord } from '@/basics/record-checks';
import type { LinkSample } from './link-sample';
import { isEntryId, measured, mediaKind } from './statistics';

export type LinkReading = {
  readonly link: LinkSample;
  /** The link holds new measurements. */
  readonly fresh: boolean;
  /** The voice takes another way than at the last reading. */
  readonly reset: boolean;
};

const MOST_KEYS = 8;
const NOTHING: LinkReading = { link: {}, fresh: false, reset: false };

type Counted = {
  readonly highs: Map<string, number>;
  /** Whether any of the counters was ever there. */
  isDeclared: boolean;
  authority?: string | undefined;
};

/**
 * Tells new measurements from old ones that are reported again, by counters that only grow. With `authorities` the first
 * of them that a device has decides alone.
 */
class Freshness {
  private readonly known = new Map<string, Counted>();

  constructor(
    private readonly counters: readonly string[],
    private readonly authorities: readonly string[] = [],
  ) {}

  advance(key: string, entry: UnknownRecord): { isFresh: boolean; isDeclared: boolean } {
    const counted = this.take(key);
    const isFirst = counted.highs.size === 0;
    const authority = this.authorities.find(name => name === counted.authority || entry[name] !== undefined);
    counted.authority = authority;
    const grown = new Set<string>();
    let hasGoneBack = false;
    for (const counter of this.counters) {
      if (entry[counter] !== undefined) counted.isDeclared = true;
      const value = measured(entry[counter]);
      if (value === undefined) continue;
      const high = counted.highs.get(counter);
      if (isFirst || value > (high ?? -1)) grown.add(counter);
      if (high !== undefined && value < high) hasGoneBack = true;
      counted.highs.set(counter, Math.max(value, high ?? 0));
    }
    const isNews = authority === undefined ? grown.size > 0 : grown.has(authority);
    return { isFresh: isNews && !hasGoneBack, isDeclared: counted.isDeclared };
  }

  /** The keys that were used last are kept. */
  private take(key: string): Counted {
    const counted = this.known.get(key) ?? { highs: new Map(), isDeclared: false };
    this.known.delete(key);
    this.known.set(key, counted);
    if (this.known.size > MOST_KEYS) this.known.delete(this.known.keys().next().value!);
    return counted;
  }
}

/** Reads from the statistics of a call how the own voice gets through. */
export class LinkFeedback {
  private stream = '';
  private path = '';
  private readonly reports = new Freshness(
    ['timestamp', 'reportsReceived', 'roundTripTimeMeasurements', 'packetsReceived'],
    ['reportsReceived', 'roundTripTimeMeasurements'],
  );
  private readonly pairs = new Freshness([
    'timestamp',
    'bytesSent',
    'bytesReceived',
    'responsesReceived',
    'totalRoundTripTime',
  ]);

  read(entries: readonly UnknownRecord[]): LinkReading {
    const voice = entries.find(
      entry =>
        entry.type === 'outbound-rtp' && mediaKind(entry) === 'audio' && entry.active !== false && isEntryId(entry.id),
    );
    if (!voice) return NOTHING;
    const link: LinkSample = {};
    const report = reportOf(voice, entries);
    const stream = `${voice.id} ${report?.id}`;
    let reset = stream !== this.stream;
    this.stream = stream;
    const isReportFresh = report !== undefined && this.reports.advance(stream, report).isFresh;
    if (isReportFresh) {
      link.loss = measured(report.fractionLost, 1);
      link.jitter = measured(report.jitter);
    }

    const [transport, pair] = pathOf(voice, entries);
    let isPairFresh = false;
    if (pair) {
      const path = `${transport!.id} ${pair.id}`;
      reset ||= path !== this.path;
      this.path = path;
      const { isFresh, isDeclared } = this.pairs.advance(path, pair);
      isPairFresh = isFresh || (!isDeclared && isReportFresh);
    }
    if (isPairFresh) {
      link.rtt = measured(pair!.currentRoundTripTime);
      link.capacity = measured(pair!.availableOutgoingBitrate);
    }
    if (isReportFresh) link.rtt ??= measured(report.roundTripTime);
    return { link, fresh: isReportFresh || isPairFresh, reset };
  }
}

/** What the contact has reported of the voice. */
function reportOf(voice: UnknownRecord, entries: readonly UnknownRecord[]): UnknownRecord | undefined {
  const reports = entries.filter(
    entry => entry.type === 'remote-inbound-rtp' && isEntryId(entry.id) && (mediaKind(entry) ?? 'audio') === 'audio',
  );
  return reports.find(({ id }) => id === voice.remoteId) ?? reports.find(({ localId }) => localId === voice.id);
}

/** The transport that the voice uses, and the pair of addresses that it has chosen. */
function pathOf(voice: UnknownRecord, entries: readonly UnknownRecord[]): [UnknownRecord?, UnknownRecord?] {
  const transports = entries.filter(
    ({ type, id, selectedCandidatePairId }) =>
      type === 'transport' && isEntryId(id) && isEntryId(selectedCandidatePairId),
  );
  const { transportId } = voice;
  const only = transportId === undefined && transports.length === 1 ? transports[0] : undefined;
  const transport = only ?? transports.find(({ id }) => id === transportId);
  const pair = entries.find(({ type, id }) => type === 'candidate-pair' && id === transport?.selectedCandidatePairId);
  return [transport, pair];
}
