import { isExactRecord, isIntegerWithin, isOneOf, isRecord } from '@/basics/record-checks';
import { readDiagnosticList } from '@/core/formats/diagnostic-list';
import {
  METHOD_CLASSES,
  type MethodClass,
  ORIGIN_CLASSES,
  type OriginClass,
  ROUTE_CLASSES,
  type RouteClass,
} from './request-kinds';

/** Characters of a report as people get it; they are all ASCII, so its bytes too. */
export const SERVER_REQUEST_DIAGNOSTIC_MAX_BYTES = 8192;
export const SERVER_REQUEST_DIAGNOSTIC_MAX_ENTRIES = 24;
export const SERVER_REQUEST_DIAGNOSTIC_MAX_FAILURES = 8;
export const SERVER_REQUEST_DIAGNOSTIC_MAX_MS = 3_600_000;
export const SERVER_REQUEST_DIAGNOSTIC_MAX_BODY = 2_147_483_648;
export const MOST_CHUNKS = 100_000;
const MOST_RESERVED_GROUP_SENDS = 2;

const RESULTS = ['ok', 'timeout', 'network', 'http', 'cancelled', 'invalid'] as const;

/** "invalid" is a reply that wasn't the expected JSON, "network" any failure without a name of its own. */
export type ServerRequestResult = (typeof RESULTS)[number];

/** How one request went. Times are milliseconds since its start. */
export type ServerRequestTraceEntry = {
  route: RouteClass;
  method: MethodClass;
  result: ServerRequestResult;
  elapsedMs: number;
  origin?: OriginClass;
  /** When the route had chosen the origin. */
  resolvedMs?: number;
  /** When the head of the reply was there. */
  responseObservedMs?: number;
  status?: number;
  firstByteMs?: number;
  lastProgressMs?: number;
  bytes?: number;
  chunks?: number;
};

/** Oldest first: numbers and fixed words only. */
export type ServerRequestDiagnostics = { v: 1; entries: ServerRequestTraceEntry[] };

const REQUIRED = ['route', 'method', 'result', 'elapsedMs'];
const OPTIONAL = [
  'origin',
  'resolvedMs',
  'responseObservedMs',
  'status',
  'firstByteMs',
  'lastProgressMs',
  'bytes',
  'chunks',
];

/** The report in a stored text. One wrong entry refuses it whole. */
export function sanitizeServerRequestDiagnostics(text: unknown): ServerRequestDiagnostics | undefined {
  const entries = readDiagnosticList(text, SERVER_REQUEST_DIAGNOSTIC_MAX_BYTES);
  if (!entries?.length || entries.length > SERVER_REQUEST_DIAGNOSTIC_MAX_ENTRIES || !entries.every(isTraceEntry)) {
    return undefined;
  }
  const report: ServerRequestDiagnostics = { v: 1, entries: entries.map(entry => ({ ...entry })) };
  return isShortEnough(report.entries) ? report : undefined;
}

/** The report that tells most of `entries`, which come oldest first: failures go before successes, new before old. */
export function boundedServerRequestReport(
  entries: readonly ServerRequestTraceEntry[],
): ServerRequestDiagnostics | undefined {
  const failures: ServerRequestTraceEntry[] = [];
  const groupSends: ServerRequestTraceEntry[] = [];
  const successes: ServerRequestTraceEntry[] = [];
  for (const entry of [...entries].reverse()) {
    if (entry.result !== 'ok') failures.push(entry);
    else if (entry.route === 'group-send' && groupSends.length < MOST_RESERVED_GROUP_SENDS) groupSends.push(entry);
    else successes.push(entry);
  }
  const kept = new Set([...failures.slice(0, SERVER_REQUEST_DIAGNOSTIC_MAX_FAILURES), ...groupSends]);
  for (const entry of successes.slice(0, SERVER_REQUEST_DIAGNOSTIC_MAX_ENTRIES - kept.size)) kept.add(entry);

  const report = entries.filter(entry => kept.has(entry));
  while (!isShortEnough(report)) {
    const ordinary = report.findIndex(({ result, route }) => result === 'ok' && route !== 'group-send');
    const success = report.findIndex(({ result }) => result === 'ok');
    report.splice(Math.max(0, ordinary >= 0 ? ordinary : success), 1);
  }
  return report.length > 0 ? sanitizeServerRequestDiagnostics(JSON.stringify({ v: 1, entries: report })) : undefined;
}

function isShortEnough(entries: readonly ServerRequestTraceEntry[]): boolean {
  return JSON.stringify({ v: 1, entries }, null, 2).length <= SERVER_REQUEST_DIAGNOSTIC_MAX_BYTES;
}

export function isTraceEntry(value: unknown): value is ServerRequestTraceEntry {
  if (!isRecord(value) || !isExactRecord(value, REQUIRED, OPTIONAL)) return false;
  const { elapsedMs, origin, status, firstByteMs, lastProgressMs, bytes, chunks } = value;
  const optional = (member: unknown, lowest: number, highest: number) =>
    member === undefined || isIntegerWithin(member, lowest, highest);
  if (
    !isOneOf(value.route, ROUTE_CLASSES) ||
    !isOneOf(value.method, METHOD_CLASSES) ||
    !isOneOf(value.result, RESULTS) ||
    !isIntegerWithin(elapsedMs, 0, SERVER_REQUEST_DIAGNOSTIC_MAX_MS) ||
    !(origin === undefined || isOneOf(origin, ORIGIN_CLASSES)) ||
    ![value.resolvedMs, value.responseObservedMs, firstByteMs, lastProgressMs].every(at =>
      optional(at, 0, elapsedMs),
    ) ||
    !optional(status, 100, 599) ||
    !optional(bytes, 0, SERVER_REQUEST_DIAGNOSTIC_MAX_BODY) ||
    !optional(chunks, 0, MOST_CHUNKS)
  ) {
    return false;
  }
  if (firstByteMs === undefined) return true;
  return (
    isIntegerWithin(bytes, 1) && isIntegerWithin(chunks, 1) && isIntegerWithin(lastProgressMs, firstByteMs as number)
  );
}
