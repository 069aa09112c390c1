import { useEffect, useState } from 'react';

/** Counts the whole seconds until another letter may be asked for; 0 when it may. `wait` starts it anew. */
export function useResendCountdown(): [secondsLeft: number, wait: (seconds: number) => void] {
  const [deadline, setDeadline] = useState(0);
  const [now, setNow] = useState(0);
  useEffect(() => {
    if (!deadline) return;
    const timer = setInterval(() => {
      const now = Date.now();
      setNow(now);
      if (now >= deadline) setDeadline(0);
    }, 1000);
    return () => clearInterval(timer);
  }, [deadline]);
  const wait = (seconds: number) => {
    const now = Date.now();
    setNow(now);
    setDeadline(now + seconds * 1000);
  };
  return [Math.max(0, Math.ceil((deadline - now) / 1000)), wait];
}
