import { readEngineStatus } from './active-rule';
import { endChatLeases, leaseChats } from './chat-lease';
import { endpointKey, latestEndpoint } from './endpoint-registry';
import { endSession, secureMessagingSession } from './session';
import { replayStaged } from './staged-replay';

type Run = { isAskedAgain: boolean; readonly done: Promise<void> };

const runs = new Map<string, Run>();

/**
 * Exchanges with the relay what waits there and here. Whoever asks during a pass gets one more behind it, which all of them
 * share. Without a secure chat there is nothing to exchange.
 */
export function synchronizeSecureChats(owner: string): Promise<void> {
  const running = runs.get(owner);
  if (running) {
    running.isAskedAgain = true;
    return running.done;
  }
  const run: Run = { isAskedAgain: false, done: Promise.resolve().then(() => repeat(owner, run)) };
  runs.set(owner, run);
  return run.done;
}

async function repeat(owner: string, run: Run): Promise<void> {
  try {
    do {
      run.isAskedAgain = false;
      await exchange(owner);
    } while (run.isAskedAgain);
  } finally {
    if (runs.get(owner) === run) runs.delete(owner);
  }
}

async function exchange(owner: string): Promise<void> {
  const status = await readEngineStatus(owner);
  if (!status?.ready || status.legacyBlocked || status.fences.length === 0) return;
  const lease = leaseChats(owner);
  const { coordinator } = await lease.wait(secureMessagingSession(owner));
  for (const { room, contextKey } of status.fences) {
    const endpoint = latestEndpoint(endpointKey(owner, contextKey));
    if (endpoint) await lease.wait(replayStaged(owner, room, endpoint));
  }
  await lease.wait(coordinator.synchronize());
}

/** Ends what the profile's secure chats hold open. What still runs for them fails at its next step. */
export function closeSecureChats(owner: string): void {
  endChatLeases(owner);
  endSession(owner);
  runs.delete(owner);
}
