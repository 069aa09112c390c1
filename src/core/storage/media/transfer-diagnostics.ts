import { isExactRecord, isIntegerWithin, isOneOf, isRecord } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import { within } from '@/basics/within';
import { ORDINARY_VIDEO_MAX_BYTES } from '@/core/formats/attachment-limits';
import { readDiagnosticList } from '@/core/formats/diagnostic-list';
import { files } from '@/platform/files';
import { sanitizeVideoPreparationFacts, type VideoPreparationFacts } from './video-preparation-facts';

/** Characters of a stored list. They are all ASCII, so its bytes too. */
export const MEDIA_TRANSFER_DIAGNOSTIC_MAX_BYTES = 8192;
export const MEDIA_TRANSFER_DIAGNOSTIC_MAX_ENTRIES = 12;
const MEDIA_TRANSFER_DIAGNOSTIC_FILE = `${files.cache}rivu-media-transfer-v1.json`;

const HOUR = 3_600_000;
const MOST_CALLS = 10_000;

const DIRECTIONS = ['prepare', 'save', 'send', 'receive'] as const;
const RESULTS = ['ok', 'error', 'cancelled', 'waiting'] as const;
const PHASES = [
  'prepare',
  'read',
  'digest',
  'cache',
  'local-open',
  'local-seal',
  'wire-seal',
  'wire-open',
  'network',
  'upload-dispatch',
  'upload-http',
  'upload-native',
  'upload-resolve',
  'upload-checkpoint',
  'upload-encode',
  'upload-body',
  'upload-headers',
  'upload-response',
  'upload-commit',
  'upload-batch',
  'upload-recover',
  'upload-retry-wait',
  'download-dispatch',
  'download-stream',
  'download-switch-slow',
  'download-switch-stall',
  'download-headers',
  'download-body',
  'download-read',
  'download-write',
  'download-stage',
  'receive-resume',
  'receive-history',
  'receive-cleanup',
  'receive-ack',
  'first-fragment-wait',
  'first-status-empty',
  'first-status-gap',
  'publish',
  'authenticate',
  'auth-local',
  'auth-remote',
  'auth-access',
  'finalize',
] as const;

export type TransferDirection = (typeof DIRECTIONS)[number];
export type TransferResult = (typeof RESULTS)[number];
export type TransferPhase = (typeof PHASES)[number];
/** How often a phase ran, how long in all, and its longest run. */
export type PhaseTiming = { calls: number; elapsedMs: number; maxMs: number };

export type TransferEntry = {
  direction: TransferDirection;
  result: TransferResult;
  elapsedMs: number;
  phases: Partial<Record<TransferPhase, PhaseTiming>>;
  bytes?: number;
  video?: VideoPreparationFacts;
};

/** The last finished transfers, the oldest first: numbers and fixed words only. */
export type MediaTransferDiagnostic = { v: 1; entries: TransferEntry[] };

/** Times one transfer. Nothing here ever fails towards the transfer. */
export type MediaTransferTrace = {
  sample(phase: TransferPhase, milliseconds: number): void;
  /** How a chat video was prepared. */
  video(facts: unknown): void;
  /** Starts a phase; the function that it gives back ends it. */
  span(phase: TransferPhase): () => void;
  finish(result: TransferResult, bytes?: number): void;
};

export type MediaTransferTiming = {
  begin(direction: TransferDirection, bytes?: number): MediaTransferTrace;
  /** The list as JSON text, or nothing when no transfer has finished. */
  snapshot(): string | undefined;
  /** Empties the list. Transfers that are under way leave no entry either. */
  clear(): void;
};

const nothing = () => {};
const DISABLED: MediaTransferTrace = { sample: nothing, video: nothing, span: () => nothing, finish: nothing };

/** `clock` gives milliseconds. `persist` gets the list as JSON text after each transfer. */
export function createMediaTransferTiming(
  enabled: boolean,
  clock: () => number,
  persist: (list: string) => unknown,
): MediaTransferTiming {
  let entries: TransferEntry[] = [];
  let generation = 0;
  const elapsedSince = (start: number) => {
    const elapsed = Math.round(clock() - start);
    return Number.isFinite(elapsed) ? within(elapsed, 0, HOUR) : 0;
  };

  const begin = (direction: TransferDirection, expectedBytes?: number): MediaTransferTrace => {
    if (!enabled || !DIRECTIONS.includes(direction)) return DISABLED;
    const begun = { at: clock(), generation };
    const phases: TransferEntry['phases'] = {};
    let facts: VideoPreparationFacts | undefined;
    let isFinished = false;

    const sample = (phase: TransferPhase, milliseconds: number) => {
      if (isFinished || !PHASES.includes(phase) || !isIntegerWithin(milliseconds, 0, HOUR)) return;
      const { calls, elapsedMs, maxMs } = phases[phase] ?? { calls: 0, elapsedMs: 0, maxMs: 0 };
      if (calls >= MOST_CALLS) return;
      phases[phase] = {
        calls: calls + 1,
        elapsedMs: Math.min(HOUR, elapsedMs + milliseconds),
        maxMs: Math.max(maxMs, milliseconds),
      };
    };
    return {
      sample,
      video(value) {
        if (!isFinished && direction === 'prepare') facts = sanitizeVideoPreparationFacts(value) ?? facts;
      },
      span(phase) {
        const start = clock();
        let hasEnded = false;
        return () => {
          if (!hasEnded) sample(phase, elapsedSince(start));
          hasEnded = true;
        };
      },
      finish(result, finalBytes) {
        if (isFinished) return;
        isFinished = true;
        if (generation !== begun.generation || !RESULTS.includes(result)) return;
        const entry: TransferEntry = { direction, result, elapsedMs: elapsedSince(begun.at), phases };
        const bytes = finalBytes ?? expectedBytes;
        if (isIntegerWithin(bytes, 0, ORDINARY_VIDEO_MAX_BYTES)) entry.bytes = bytes;
        if (facts) entry.video = facts;
        entries = withinBounds([...entries, entry]);
        try {
          persist(textOf(entries));
        } catch {
          // The transfer is done, whether its times are stored or not.
        }
      },
    };
  };
  return {
    begin,
    snapshot: () => (entries.length > 0 ? textOf(entries) : undefined),
    clear() {
      entries = [];
      generation++;
    },
  };
}

function textOf(entries: TransferEntry[]): string {
  return JSON.stringify({ v: 1, entries } satisfies MediaTransferDiagnostic);
}

/** Drops the oldest entries until the list is short enough to be stored. */
function withinBounds(entries: TransferEntry[]): TransferEntry[] {
  let kept = entries.slice(-MEDIA_TRANSFER_DIAGNOSTIC_MAX_ENTRIES);
  while (kept.length > 0 && textOf(kept).length > MEDIA_TRANSFER_DIAGNOSTIC_MAX_BYTES) kept = kept.slice(1);
  return kept;
}

const timing = createMediaTransferTiming(true, Date.now, list =>
  appendMediaTransferDiagnostic(list, MEDIA_TRANSFER_DIAGNOSTIC_FILE),
);

export const beginMediaTransferTrace = timing.begin;
export const mediaTransferSnapshot = timing.snapshot;
export const clearMediaTransferTrace = timing.clear;

const appends = createSerialQueue();

/** Adds the last entry of `list` to the stored ones and gives it back, also when the file can't be written. */
export async function appendMediaTransferDiagnostic(list: string, file: string): Promise<TransferEntry | undefined> {
  const entry = sanitizeMediaTransferDiagnostics(list)?.entries.at(-1);
  if (!entry) return undefined;
  await appends.run(file, async () => {
    const stored = await readStoredMediaTransferDiagnostic(file);
    try {
      await files.write(file, textOf(withinBounds([...(stored?.entries ?? []), entry])));
    } catch {
      // A full disk: the list in memory still has the entry.
    }
  });
  return entry;
}

/** What is stored, or else what this run of the app has in memory. */
export async function readMediaTransferDiagnostics(): Promise<MediaTransferDiagnostic | undefined> {
  const stored = await readStoredMediaTransferDiagnostic(MEDIA_TRANSFER_DIAGNOSTIC_FILE);
  return stored ?? sanitizeMediaTransferDiagnostics(mediaTransferSnapshot());
}

/** Fails when the file can't be deleted. */
export async function clearMediaTransferDiagnostics(): Promise<void> {
  clearMediaTransferTrace();
  // An entry that is being added would bring the others back.
  await appends.run(MEDIA_TRANSFER_DIAGNOSTIC_FILE, () => files.remove(MEDIA_TRANSFER_DIAGNOSTIC_FILE));
}

/** Nothing when the file is missing or breaks any rule. */
export async function readStoredMediaTransferDiagnostic(file: string): Promise<MediaTransferDiagnostic | undefined> {
  try {
    const info = await files.info(file);
    if (!isIntegerWithin(info?.size, 1, MEDIA_TRANSFER_DIAGNOSTIC_MAX_BYTES)) return undefined;
    return sanitizeMediaTransferDiagnostics(await files.readText(file));
  } catch {
    return undefined;
  }
}

/** A fresh copy of the list, or nothing: one broken rule refuses the whole text. */
export function sanitizeMediaTransferDiagnostics(text: unknown): MediaTransferDiagnostic | undefined {
  const list = readDiagnosticList(text, MEDIA_TRANSFER_DIAGNOSTIC_MAX_BYTES);
  const entries = list?.map(parseEntry).filter(entry => entry !== undefined);
  if (!list || !entries?.length || entries.length < list.length) return undefined;
  return entries.length <= MEDIA_TRANSFER_DIAGNOSTIC_MAX_ENTRIES ? { v: 1, entries } : undefined;
}

function parseEntry(value: unknown): TransferEntry | undefined {
  if (
    !isExactRecord(value, ['direction', 'result', 'elapsedMs', 'phases'], ['bytes', 'video']) ||
    !isOneOf(value.direction, DIRECTIONS) ||
    !isOneOf(value.result, RESULTS) ||
    !isIntegerWithin(value.elapsedMs, 0, HOUR) ||
    !isRecord(value.phases) ||
    !Object.entries(value.phases).every(([phase, timing]) => isOneOf(phase, PHASES) && isPhaseTiming(timing))
  ) {
    return undefined;
  }
  const { direction, result, elapsedMs } = value;
  const entry: TransferEntry = { direction, result, elapsedMs, phases: { ...value.phases } };
  if (value.bytes !== undefined) {
    if (!isIntegerWithin(value.bytes, 0, ORDINARY_VIDEO_MAX_BYTES)) return undefined;
    entry.bytes = value.bytes;
  }
  if (value.video !== undefined) {
    entry.video = direction === 'prepare' ? sanitizeVideoPreparationFacts(value.video) : undefined;
    if (!entry.video) return undefined;
  }
  return entry;
}

function isPhaseTiming(value: unknown): value is PhaseTiming {
  return (
    isExactRecord(value, ['calls', 'elapsedMs', 'maxMs']) &&
    isIntegerWithin(value.calls, 1, MOST_CALLS) &&
    isIntegerWithin(value.elapsedMs, 0, HOUR) &&
    isIntegerWithin(value.maxMs, 0, value.elapsedMs)
  );
}
