import { isIntegerWithin } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import { within } from '@/basics/within';
import { appState } from '@/platform/app-state';
import { files } from '@/platform/files';
import { classifyServerRequest, classifyServerRequestMethod, classifyServerRequestOrigin } from './request-kinds';
import {
  boundedServerRequestReport,
  isTraceEntry,
  MOST_CHUNKS,
  SERVER_REQUEST_DIAGNOSTIC_MAX_BODY,
  SERVER_REQUEST_DIAGNOSTIC_MAX_BYTES,
  SERVER_REQUEST_DIAGNOSTIC_MAX_MS,
  type ServerRequestDiagnostics,
  type ServerRequestResult,
  type ServerRequestTraceEntry,
  sanitizeServerRequestDiagnostics,
} from './request-report';

export type { ServerRequestResult } from './request-report';

/** Records how one request went. Of each step the first call counts, and nothing here ever fails towards the request. */
export type ServerRequestTrace = {
  resolved(url: string): void;
  headers(status: number): void;
  /** All bytes of the body so far. */
  progress(bytes: number): void;
  finish(result: ServerRequestResult): void;
};

export const noServerRequestTrace: ServerRequestTrace = {
  resolved() {},
  headers() {},
  progress() {},
  finish() {},
};

/** Where the log is kept. Each operation may fail. */
export type RequestLogFile = {
  /** Null when there is none. */
  size(): Promise<number | null>;
  read(): Promise<string>;
  write(text: string): Promise<void>;
  remove(): Promise<void>;
};

export type ServerRequestTraceStore = {
  beginServerRequestTrace(path: string, method: string): ServerRequestTrace;
  readServerRequestDiagnostics(): Promise<ServerRequestDiagnostics | undefined>;
  /** Requests that are under way leave no entry either. Fails only when the file can't be deleted, which is then read no more. */
  clearServerRequestDiagnostics(): Promise<void>;
  flush(): Promise<void>;
};

const MOST_PENDING = 200;
const SOON_MS = 1000;
const USUAL_MS = 60_000;

/**
 * Keeps the log. There is always some request: to spare the disk, what is new is written after a minute, or when the app leaves
 * the screen. When requests begin to fail that is written soon.
 */
export function createServerRequestTraceStore(
  file: RequestLogFile,
  clock: () => number = Date.now,
): ServerRequestTraceStore {
  let pending: ServerRequestTraceEntry[] = [];
  let isFailing = false;
  let due = Number.POSITIVE_INFINITY;
  let endWait = () => {};
  /** Counts the clears. */
  let generation = 0;
  /** What the file holds was cleared, whether or not it is gone. */
  let isCleared = false;
  const steps = createSerialQueue();

  function add(entry: ServerRequestTraceEntry): void {
    pending.push(entry);
    // Choosing what to keep takes as long as a quick request, so not after each of them.
    if (pending.length >= MOST_PENDING) pending = boundedServerRequestReport(pending)?.entries ?? [];
    const isNews = entry.result !== 'ok' && !isFailing;
    isFailing = entry.result !== 'ok';
    flushWithin(isNews ? SOON_MS : USUAL_MS);
  }

  function flushWithin(pause: number): void {
    const at = performance.now() + pause;
    if (at >= due) return;
    stopWaiting();
    due = at;
    const timer = setTimeout(() => void flush(), pause);
    const endWatch = appState.watch(() => void flush());
    endWait = () => {
      clearTimeout(timer);
      endWatch();
    };
  }

  async function stored(): Promise<ServerRequestTraceEntry[]> {
    if (isCleared || !isIntegerWithin(await file.size(), 1, SERVER_REQUEST_DIAGNOSTIC_MAX_BYTES)) return [];
    return sanitizeServerRequestDiagnostics(await file.read())?.entries ?? [];
  }

  function stopWaiting(): void {
    endWait();
    due = Number.POSITIVE_INFINITY;
  }

  function flush(): Promise<void> {
    stopWaiting();
    return steps.run('', async () => {
      if (pending.length === 0) return;
      const known = generation;
      const written = pending;
      pending = [];
      try {
        const report = boundedServerRequestReport([...(await stored()), ...written]);
        if (!report || known !== generation) return;
        await file.write(JSON.stringify(report));
        if (known === generation) isCleared = false;
      } catch {
        // They wait for the next time, unless they were cleared meanwhile.
        if (known === generation) pending = [...written, ...pending];
      }
    });
  }

  return {
    beginServerRequestTrace(path, method) {
      const started = readClock(clock);
      if (started === undefined) return noServerRequestTrace;
      const begun = generation;
      const entry: ServerRequestTraceEntry = {
        route: classifyServerRequest(path),
        method: classifyServerRequestMethod(method),
        result: 'invalid',
        elapsedMs: 0,
      };
      let isFinished = false;
      const isActive = () => !isFinished && begun === generation;
      const elapsed = () => {
        const passed = Math.round((readClock(clock) ?? started) - started);
        return within(passed, 0, SERVER_REQUEST_DIAGNOSTIC_MAX_MS);
      };
      return {
        resolved(url) {
          if (!isActive() || entry.resolvedMs !== undefined) return;
          entry.origin = classifyServerRequestOrigin(url);
          entry.resolvedMs = elapsed();
        },
        headers(status) {
          if (!isActive() || entry.responseObservedMs !== undefined) return;
          entry.responseObservedMs = elapsed();
          if (isIntegerWithin(status, 100, 599)) entry.status = status;
        },
        progress(bytes) {
          if (!isActive() || !isIntegerWithin(bytes, (entry.bytes ?? 0) + 1, SERVER_REQUEST_DIAGNOSTIC_MAX_BODY))
            return;
          entry.lastProgressMs = elapsed();
          entry.firstByteMs ??= entry.lastProgressMs;
          entry.bytes = bytes;
          entry.chunks = Math.min(MOST_CHUNKS, (entry.chunks ?? 0) + 1);
        },
        finish(result) {
          if (!isActive()) return;
          isFinished = true;
          entry.result = result;
          entry.elapsedMs = elapsed();
          // A clock that was set back meanwhile makes an entry that no report would take.
          if (isTraceEntry(entry)) add(entry);
        },
      };
    },

    async readServerRequestDiagnostics() {
      await flush();
      return steps.run('', async () => {
        const kept = await stored().catch(() => []);
        return boundedServerRequestReport([...kept, ...pending]);
      });
    },

    async clearServerRequestDiagnostics() {
      generation += 1;
      stopWaiting();
      pending = [];
      isCleared = true;
      await steps.run('', async () => {
        const known = generation;
        if ((await file.size()) !== null) await file.remove();
        if (known === generation) isCleared = false;
      });
    },

    flush,
  };
}

function readClock(clock: () => number): number | undefined {
  try {
    const now = clock();
    return Number.isFinite(now) ? now : undefined;
  } catch {
    return undefined;
  }
}

const address = `${files.cache}rivu-server-requests-v1.json`;

/** The log of this device. */
export const { beginServerRequestTrace, readServerRequestDiagnostics, clearServerRequestDiagnostics } =
  createServerRequestTraceStore({
    size: async () => (await files.info(address))?.size ?? null,
    read: () => files.readText(address),
    write: text => files.write(address, text),
    remove: () => files.remove(address),
  });
