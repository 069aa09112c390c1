import { abortError, followSignals } from '@/basics/abort';
import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { supportsFilePartBinary } from '@/core/formats/file-part-batch';
import type { AssertCurrent } from '@/core/storage/media/attachment-receive';
import { retryPause } from '@/net/api/client/media-slots';
import type { StepAside } from '../../../media/transfer/transfer-slots';

/** What the server has of a file. */
export type FileStatus = {
  /** The sender has uploaded all of it. */
  readonly ready: boolean;
  /** Its parts can be read before. */
  readonly isProgressive: boolean;
  readonly uploaded: ReadonlySet<unknown>;
  /** Two parts can be read in one request. */
  readonly takesBatches: boolean;
};

/** Reads a file that its sender is still uploading. All of it fails when nothing comes any more. */
export type ProgressiveRead = {
  readonly signal: AbortSignal;
  /** Waits until some of the parts are there, and names those. */
  available(parts: readonly number[], assertCurrent: AssertCurrent): Promise<readonly number[]>;
  /** Learns anew what is there, a moment later. */
  refresh(): Promise<void>;
  /** Waits until the upload is complete. */
  committed(assertCurrent: AssertCurrent): Promise<void>;
};

const FIRST_POLL_MS = 500;
const LONGEST_POLL_MS = 2000;
/** A sender who has gone, or sends as slowly as that, lets their other files have a turn. */
const LONGEST_WAIT_MS = 30_000;
const LONGEST_READ_MS = 300_000;

export function parseFileStatus(reply: unknown, parts: number): FileStatus {
  if (!isRecord(reply) || typeof reply.ready !== 'boolean') throw wrongReply();
  const { ready, progressiveParts, uploaded, filePartReadBatch } = reply;
  const isProgressive = progressiveParts === 1;
  const list = !ready && isProgressive ? uploaded : [];
  if (!Array.isArray(list) || !list.every(part => isIntegerWithin(part, 0, parts - 1))) throw wrongReply();
  return { ready, isProgressive, uploaded: new Set(list), takesBatches: supportsFilePartBinary(filePartReadBatch) };
}

/** Whether a read ended because its sender had stopped uploading. */
export function isStalled(error: unknown): boolean {
  return error instanceof Error && error.name === 'TimeoutError';
}

/** Hands `reader` the file whose upload stood at `initial`. `ask` gets the status anew, without a place among the transfers. */
export async function withProgressiveFileRead<Result>(
  signal: AbortSignal,
  initial: FileStatus,
  ask: (signal: AbortSignal) => Promise<FileStatus>,
  stepAside: StepAside,
  reader: (read: ProgressiveRead) => Promise<Result>,
): Promise<Result> {
  const { controller, close } = followSignals(signal);
  let status = initial;
  let pause = FIRST_POLL_MS;
  let waited = 0;
  let polling: Promise<void> | undefined;
  const begun = performance.now();

  const poll = async () => {
    if (waited >= LONGEST_WAIT_MS || performance.now() - begun >= LONGEST_READ_MS) throw stalled();
    await retryPause(pause, controller.signal);
    const next = await ask(controller.signal);
    const hasNews = next.ready || next.uploaded.size > status.uploaded.size;
    waited = hasNews ? 0 : waited + pause;
    pause = hasNews ? FIRST_POLL_MS : Math.min(LONGEST_POLL_MS, 2 * pause);
    status = next;
  };
  /** One for all parts that wait. */
  const refresh = () => {
    polling ??= stepAside(poll).finally(() => {
      polling = undefined;
    });
    return polling;
  };

  try {
    return await reader({
      signal: controller.signal,
      refresh,
      async available(parts, assertCurrent) {
        for (;;) {
          const there = status.ready ? parts : parts.filter(part => status.uploaded.has(part));
          if (there.length > 0) return there;
          await refresh();
          await assertCurrent();
        }
      },
      async committed(assertCurrent) {
        while (!status.ready) {
          await refresh();
          await assertCurrent();
        }
      },
    });
  } finally {
    controller.abort();
    close();
  }
}

function stalled(): Error {
  const error = abortError('Время ожидания загрузки истекло.');
  error.name = 'TimeoutError';
  return error;
}
