import { useEffect, useState } from 'react';
import { timePassed } from '@/basics/time-passed';

/** Counts the whole seconds until another letter may be asked for; 0 when it may. `wait` starts it anew. */
export function useResendCountdown(): [secondsLeft: number, wait: (seconds: number) => void] {
  const [pause, setPause] = useState({ from: 0, seconds: 0 });
  const [now, setNow] = useState(0);
  const secondsLeft = Math.max(0, Math.ceil(pause.seconds - timePassed(pause.from, now) / 1000));
  const isWaiting = secondsLeft > 0;
  useEffect(() => {
    if (!isWaiting) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isWaiting]);
  const wait = (seconds: number) => {
    const now = Date.now();
    setNow(now);
    setPause({ from: now, seconds });
  };
  return [secondsLeft, wait];
}
