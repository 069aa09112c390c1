/*
 * Runs a cancellable speed measurement and holds what a screen shows of it. The controller in
 * `running` is both the lock that allows one check at a time and the mark of which check may still
 * write to the state. `start` sets it, `stop` clears it, and whatever a check wants to show is
 * compared against it first.
 */
import { useEffect, useRef, useState } from 'react';
import { accessClient, loadAccess } from '@/net/api/access/access-client';
import type { ConnectionSpeed, SpeedPhase } from '@/net/api/operations/speed-measurement';

type Check = {
  /** What is being measured now. */
  readonly phase?: SpeedPhase;
  readonly speed?: ConnectionSpeed;
  readonly hasFailed?: boolean;
};

/** Measures how fast the way to the server is, one check at a time. */
export function useSpeedTest() {
  const [check, setCheck] = useState<Check>({});
  const running = useRef<AbortController | undefined>(undefined);

  const stop = () => {
    const stopped = running.current;
    // Forgotten first: then nothing of it is shown any more.
    running.current = undefined;
    stopped?.abort();
    // Drops the phase alone, so a stop after a finished check leaves its speed or failure in
    // place.
    setCheck(({ phase, ...last }) => last);
  };
  useEffect(() => () => running.current?.abort(), []);

  const start = async () => {
    // The ref changes at once, unlike state, so two presses before the next render still start one
    // check.
    if (running.current) return;
    const controller = new AbortController();
    const { signal } = controller;
    running.current = controller;
    const show = (next: Check) => {
      if (running.current === controller) setCheck(next);
    };
    show({ phase: 'upload' });
    try {
      show({ speed: await measure(signal, phase => show({ phase })) });
    } catch {
      show({ hasFailed: true });
    }
    // After a stop and a new start the ref holds the newer controller, which must not be cleared
    // from here.
    if (running.current === controller) running.current = undefined;
  };
  return { ...check, start, stop };
}

/**
 * Catches nothing: missing access, a failed connection and an abort all reach `start`, which shows
 * a failure only for the current check. Once a client exists it is closed either way.
 */
async function measure(signal: AbortSignal, progress: (phase: SpeedPhase) => void): Promise<ConnectionSpeed> {
  const access = await loadAccess();
  if (!access) throw new Error('No server yet.');
  const client = await accessClient(access.url, 'vps-relay');
  try {
    return await client.connectionSpeed(signal, progress);
  } finally {
    client.close();
  }
}
