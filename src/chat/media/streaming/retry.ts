import { isAbortError, throwIfAborted } from '@/basics/abort';
import { isOutage } from '@/basics/outage';
import { pause } from '@/basics/pause';
import { isRecord } from '@/basics/record-checks';
import type { MediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import { statusOf } from '@/net/api/client/request-errors';
import { parseMediaV2ReadyResponse } from '@/net/api/frames/media-v2-records';
import { TRANSFER_CANCELLED } from './failures';
import { MEDIA_V2_START_MAX_ATTEMPTS, MEDIA_V2_UPLOAD_MAX_ATTEMPTS, MEDIA_V2_UPLOAD_RETRY_DELAYS_MS } from './limits';

/** After the server asked for calm, or when nobody knows what became of an upload. */
const BACK_OFF_DELAYS_MS = [1000, 3000, 8000, 20_000, 35_000, 40_000];

const PASSING_STATUS = [408, 429, 502, 503, 504];

/** What the native uploader says of its failures. */
const UPLOAD_TOKEN =
  /(?:^|\s)RIVU_APP_MEDIA_V2_UPLOAD_V1:(timeout|network|cancelled|local|response|http-[45]\d\d)(?!\S)/;
/** The same of the module that other apps share videos through: the whole message. */
const SHARE_LIMITED = 'RIVU_SHARE_UPLOAD_V1:http-429';
const SHARE_UNCERTAIN = /^RIVU_SHARE_(?:UPLOAD_V1|REQUEST_V1:(?:secure-)?media-v2):(?:network|timeout)$/;

export async function retryMediaV2Start<Result>(
  operation: () => Promise<Result>,
  signal: AbortSignal,
  beforeRetry?: () => Promise<void>,
): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    throwIfAborted(signal, TRANSFER_CANCELLED);
    try {
      return await operation();
    } catch (error) {
      const status = statusOf(error);
      const isPassing = status === undefined || PASSING_STATUS.includes(status);
      if (signal.aborted || isAbortError(error) || !isPassing || attempt === MEDIA_V2_START_MAX_ATTEMPTS) throw error;
    }
    await pause(MEDIA_V2_UPLOAD_RETRY_DELAYS_MS[attempt - 1]!, signal, TRANSFER_CANCELLED);
    await beforeRetry?.();
  }
}

/** Tells the server that a video is whole, until it confirms that. */
export async function retryMediaV2Finalize(operation: () => Promise<unknown>, signal: AbortSignal): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    throwIfAborted(signal, TRANSFER_CANCELLED);
    try {
      parseMediaV2ReadyResponse(await operation());
      return;
    } catch (error) {
      if (attempt === MEDIA_V2_UPLOAD_MAX_ATTEMPTS) throw error;
    }
    await pause(MEDIA_V2_UPLOAD_RETRY_DELAYS_MS[attempt - 1]!, signal, TRANSFER_CANCELLED);
  }
}

/** Two lists of waits, each with a position of its own: a quick one, and one that leaves time for the network to come back. */
export async function retryMediaV2Upload<Result>(
  operation: () => Promise<Result>,
  signal: AbortSignal,
  trace?: MediaTransferTrace,
): Promise<Result> {
  const quick = [...MEDIA_V2_UPLOAD_RETRY_DELAYS_MS];
  const backOff = [...BACK_OFF_DELAYS_MS];
  for (;;) {
    throwIfAborted(signal, TRANSFER_CANCELLED);
    let wait: number | undefined;
    try {
      return await operation();
    } catch (error) {
      if (!signal.aborted && !isHopeless(error))
        wait = (isLimited(error) || isUncertain(error) ? backOff : quick).shift();
      if (wait === undefined) throw error;
    }
    const end = trace?.span('upload-retry-wait');
    await pause(wait, signal, TRANSFER_CANCELLED).finally(() => end?.());
  }
}

/** The server may have what was sent, or not. */
export function isUncertain(error: unknown): boolean {
  const reason = reasonOf(error);
  if (reason) return reason === 'timeout' || reason === 'network';
  return error instanceof TypeError || SHARE_UNCERTAIN.test(messageOf(error));
}

/** Whether another attempt, later, may succeed: the server couldn't be reached, or has no time. */
export function isPassing(error: unknown): boolean {
  return isOutage(error) || isUncertain(error) || isLimited(error) || /^http-5/.test(reasonOf(error) ?? '');
}

function isHopeless(error: unknown): boolean {
  const reason = reasonOf(error) ?? '';
  const isRefused = reason.startsWith('http-4') && reason !== 'http-408' && reason !== 'http-429';
  return isAbortError(error) || isRefused || ['cancelled', 'local', 'response'].includes(reason);
}

function isLimited(error: unknown): boolean {
  return statusOf(error) === 429 || reasonOf(error) === 'http-429' || messageOf(error) === SHARE_LIMITED;
}

const reasonOf = (error: unknown) => UPLOAD_TOKEN.exec(messageOf(error))?.[1];

function messageOf(error: unknown): string {
  return isRecord(error) && typeof error.message === 'string' ? error.message : '';
}
