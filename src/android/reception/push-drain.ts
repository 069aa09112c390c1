import { createSerialQueue } from '@/basics/serial-queue';
import { androidRuntime } from '@/native/android-runtime';
import { nativeReceptionTrace } from '@/net/events/reception-trace';
import type { PushKind } from './push-wake';
import { nativeSignalReceptionAllowed, type ReceptionScope, receptionWork } from './reception-work';

export const LONGEST_CALL_MS = 35_000;
const LONGEST_TRANSPORT_MS = 8000;
const LONGEST_REST_MS = 30_000;

/** What is received for one push. Nothing runs past `end`. */
type Drain = { kind: PushKind | undefined; end: number; isCurrent: (() => boolean) | undefined };

// A wake's time runs on while it waits for the one before it.
const transports = createSerialQueue();

const stillCurrent = ({ isCurrent }: Drain) => isCurrent?.() !== false;

function traceCall({ kind }: Drain, step: 'retry' | 'deadline' | 'failed' | 'drained'): void {
  if (kind === 'call') nativeReceptionTrace(`push-call-${step}`);
}

/**
 * Receives what a push has announced: first the connection and the inboxes, then what must be signalled and stored. How
 * it went stands in the phone's diagnostics only.
 */
export async function freshPushDrain(
  expiresAt: number,
  kind: PushKind | undefined,
  callDeadline = Date.now() + LONGEST_CALL_MS,
  isCurrent?: () => boolean,
): Promise<void> {
  const end = kind === 'call' ? Math.min(expiresAt, callDeadline) : expiresAt;
  const drain: Drain = { kind, end, isCurrent };
  const isConnected = await transports.run('push', () => connect(drain));
  if (!isConnected || !stillCurrent(drain)) return;
  const remaining = end - Date.now();
  if (remaining <= 0) return traceCall(drain, 'deadline');
  const scope =
    kind === 'call'
      ? receptionWork.runPhasesScope(['notification'], remaining)
      : receptionWork.runPhasesScope(
          ['notification', 'message', 'message-notification'],
          Math.min(LONGEST_REST_MS, remaining),
        );
  const { status, retry } = await scope.done;
  if (!stillCurrent(drain)) return;
  if (status === 'timeout' || Date.now() >= end) traceCall(drain, 'deadline');
  else traceCall(drain, status === 'cancelled' || retry ? 'failed' : 'drained');
}

/** Whether the inboxes are up to date. A call is worth several attempts. */
async function connect(drain: Drain): Promise<boolean> {
  for (let attempt = 0; ; attempt++) {
    if (drain.end <= Date.now()) {
      traceCall(drain, 'deadline');
      return false;
    }
    if (!stillCurrent(drain)) return false;
    const { status, retry } = await runTransport(drain);
    if (status !== 'completed') {
      traceCall(drain, status === 'timeout' ? 'deadline' : 'failed');
      return false;
    }
    if (drain.kind !== 'call') return true;
    if (!stillCurrent(drain)) return false;
    if (Date.now() >= drain.end) {
      traceCall(drain, 'deadline');
      return false;
    }
    if (!retry) return true;
    if (!(await mayTryAgain())) return false;
    const delay = Math.min(2000, 500 * 2 ** Math.min(attempt, 2), drain.end - Date.now());
    if (delay <= 0) return false;
    traceCall(drain, 'retry');
    await new Promise(resolve => setTimeout(resolve, delay));
    if (!(await mayTryAgain())) return false;
  }
}

async function runTransport(drain: Drain): Promise<Awaited<ReceptionScope['done']>> {
  const { kind, end, isCurrent } = drain;
  const now = Date.now();
  if (kind === 'call') {
    const context = { kind, deadline: end, ...(isCurrent && { isCurrent }) };
    return receptionWork.runPhasesScope(['transport'], end - now, context).done;
  }
  if (kind !== 'message' || !isCurrent) return receptionWork.runPhasesScope(['transport']).done;
  const limit = Math.min(LONGEST_TRANSPORT_MS, end - now);
  let isOpen = true;
  const context = { kind, deadline: now + limit, isCurrent: () => isOpen && stillCurrent(drain) };
  const result = await receptionWork.runPhasesScope(['transport'], limit, context).done;
  isOpen = false;
  return result;
}

async function mayTryAgain(): Promise<boolean> {
  if (!(await nativeSignalReceptionAllowed())) return false;
  return (await androidRuntime().pushWakeAllowed?.()) !== false;
}
