import { useEffect, useRef, useState } from 'react';
import { sharedTime } from '@/basics/shared-time';
import type { ServerClient } from '@/net/api/client/server-client';
import { useHub } from '@/screens/shell/messenger-context';

const LONGEST_WAIT_MS = 60_000;

/**
 * What the server offers of a map's maker, until that expires. Nothing while it isn't wanted, and after a failure, which
 * the second value tells: then the app's own map is enough. `ask` stays the same function.
 */
export function useMapOffer<Offer extends { v: 1; expiresAt?: number }>(
  ask: (server: ServerClient, signal: AbortSignal) => Promise<Offer | null>,
  isWanted: boolean,
): [offer: Offer | undefined, fail: () => void] {
  const server = useHub(hub => hub?.api);
  const [offer, setOffer] = useState<Offer>();
  const request = useRef<AbortController>(undefined);
  useEffect(() => {
    if (!server || !isWanted) return;
    const own = new AbortController();
    request.current = own;
    const { signal } = own;
    let timer: ReturnType<typeof setTimeout>;
    const take = (found: Offer | null) => {
      if (signal.aborted || !found) return;
      const left = (found.expiresAt ?? Number.POSITIVE_INFINITY) - sharedTime();
      if (left <= 0) return setOffer(undefined);
      setOffer(found);
      // A device that sleeps stops its timers.
      if (found.expiresAt) timer = setTimeout(take, Math.min(left, LONGEST_WAIT_MS), found);
    };
    ask(server, signal).then(take, () => {});
    return () => {
      own.abort();
      clearTimeout(timer);
      setOffer(undefined);
    };
  }, [server, ask, isWanted]);
  // For good: the same offer doesn't come back with the next look at its time.
  const fail = () => {
    request.current?.abort();
    setOffer(undefined);
  };
  return [offer, fail];
}
