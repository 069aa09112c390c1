/*
 * Turns unchecked replies of the server into the records that the overview and the journal draw.
 * Lists, counts and texts are read leniently: what is missing becomes an empty list, null, zero or
 * an empty string. Times are strict, and one bad time rejects the whole reply, since entries are
 * dated and charts are laid out by them.
 */
import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { fieldReaders } from '@/net/api/records/field-readers';

/**
 * The type is derived from this list, and the parser looks categories up in it.
 */
const TRAFFIC = ['audio', 'video', 'text'] as const;
export type TrafficKind = (typeof TRAFFIC)[number];

/** How busy the server's machine is. Null is what it can't tell. */
export type AdminHostSample = {
  /**
   * In milliseconds, like every time here.
   */
  time: number;
  cpuPercent: number | null;
  memoryPercent: number | null;
  diskPercent: number | null;
  /** Bytes a second that came, and that went. */
  rxRate: number | null;
  txRate: number | null;
};

export type AdminAuditEntry = { id: string; time: number; action: string; actor: string; target: string };

export type AdminOverview = {
  serverTime: number;
  /** Measured last. */
  host?: AdminHostSample;
  /**
   * For the charts. Each has a time, even where the host's values are all null.
   */
  samples: AdminHostSample[];
  accounts: number;
  /**
   * Bytes, summed for each kind.
   */
  traffic: Record<TrafficKind, number>;
  /** Bytes a second over the last minute. */
  rates: Record<TrafficKind, number>;
  audit: AdminAuditEntry[];
};

export type AdminJournalItem = {
  id: string;
  time: number;
  event: string;
  actor: string;
  subject: string;
  expires: number;
};
/**
 * `hasMore` says that the server holds entries beyond these.
 */
export type AdminJournalPage = { items: AdminJournalItem[]; hasMore: boolean };

const { record } = fieldReaders(wrongReply);

/**
 * The host is left out altogether when the reply has none, so that readers can tell "not measured"
 * from "measured, but unknown".
 */
export function parseOverview(value: unknown): AdminOverview {
  const { serverTime, current, samples, userCount, users, traffic, rates, audit } = record(value);
  const { host } = record(current ?? {});
  const bytes = { audio: 0, video: 0, text: 0 };
  // Entries of one kind add up: audio of 100 and of 50 gives 150. Unknown categories are skipped,
  // and a count that isn't a number adds 0.
  for (const { category, bytes: count } of listOf(traffic)) {
    const kind = TRAFFIC.find(kind => kind === category);
    if (kind) bytes[kind] += numberOf(count) ?? 0;
  }
  const rate = (kind: TrafficKind) => numberOf(record(rates ?? {})[kind]) ?? 0;
  return {
    serverTime: timeOf(serverTime),
    ...(isRecord(host) && { host: sampleOf(host, timeOf(host.time)) }),
    samples: listOf(samples).map(({ time, host }) => sampleOf(record(host ?? {}), timeOf(time))),
    accounts: numberOf(userCount) ?? listOf(users).length,
    traffic: bytes,
    rates: { audio: rate('audio'), video: rate('video'), text: rate('text') },
    audit: listOf(audit).map(({ id, time, action, actor, target }) => ({
      id: textOf(id),
      time: timeOf(time),
      action: textOf(action),
      actor: textOf(actor),
      target: textOf(target),
    })),
  };
}

/**
 * The references to actor and subject get shorter names here. Only a null cursor means that
 * nothing follows.
 */
export function parseJournal(value: unknown): AdminJournalPage {
  const { items, nextCursor } = record(value);
  return {
    items: listOf(items).map(({ id, time, event, actorRef, subjectRef, expires }) => ({
      id: textOf(id),
      time: timeOf(time),
      event: textOf(event),
      actor: textOf(actorRef),
      subject: textOf(subjectRef),
      expires: timeOf(expires),
    })),
    hasMore: nextCursor !== null,
  };
}

/**
 * The time is handed in, because a sample of the list carries it beside the host, and the current
 * host within itself.
 */
function sampleOf(host: UnknownRecord, time: number): AdminHostSample {
  return {
    time,
    cpuPercent: numberOf(host.cpuPercent),
    memoryPercent: numberOf(host.memoryPercent),
    diskPercent: numberOf(host.diskPercent),
    rxRate: numberOf(host.rxRate),
    txRate: numberOf(host.txRate),
  };
}

/**
 * Entries that aren't records are dropped, and the others stay in order.
 */
const listOf = (value: unknown): UnknownRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);
/**
 * Nothing is converted: the string '12' gives null, as do NaN and Infinity, while 0 stays 0.
 */
const numberOf = (value: unknown): number | null => (Number.isFinite(value) ? (value as number) : null);
const textOf = (value: unknown): string => (value === undefined || value === null ? '' : String(value));

/**
 * The one reader of a field here that throws instead of falling back.
 */
function timeOf(value: unknown): number {
  const time = numberOf(value);
  if (time === null) throw wrongReply();
  return time;
}
