import { useEffect, useRef, useState } from 'react';
import { sharedTime } from '@/basics/shared-time';
import { GeolocationError, requestCurrentPosition } from '@/chat/location/geolocation';
import type { GeoPoint } from '@/model/messages/live-location';
import { useNotice } from '@/ui/kit/hooks/use-task';

/** Nobody is sent where the user was longer ago. */
const OLDEST_MS = 30_000;

/** Where the user is: found when a sheet opens, and again when they ask for it. */
export function useOwnPosition() {
  const [point, setPoint] = useState<GeoPoint>();
  const [isLocating, setLocating] = useState(true);
  const [isRefused, setRefused] = useState(false);
  const [notice, say] = useNotice();
  const [attempt, setAttempt] = useState(0);
  const open = useRef<AbortSignal>(undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt finds the place again
  useEffect(() => {
    const request = new AbortController();
    const { signal } = request;
    open.current = signal;
    const settle = (end: () => void) => {
      if (signal.aborted) return;
      setLocating(false);
      end();
    };
    setLocating(true);
    setRefused(false);
    say('');
    requestCurrentPosition({ signal }).then(
      found => settle(() => setPoint(found)),
      (failure: Error) =>
        settle(() => {
          setRefused(!(failure instanceof GeolocationError));
          say(failure.message);
        }),
    );
    return () => request.abort();
  }, [attempt, say]);

  return {
    point,
    isLocating,
    /** Only the device's settings help. */
    isRefused,
    notice,
    say,
    locate: () => setAttempt(attempt + 1),
    /** Where the user is now; nothing once the sheet has closed. */
    async fresh(): Promise<GeoPoint | undefined> {
      const signal = open.current;
      const now = point && sharedTime() - point.updatedAt <= OLDEST_MS ? point : await requestCurrentPosition();
      if (signal?.aborted) return undefined;
      setPoint(now);
      return now;
    },
  };
}
