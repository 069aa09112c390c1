import { type DependencyList, useCallback, useEffect, useState } from 'react';
import { failureText } from '@/core/i18n/failure-text';
import { appState } from '@/platform/app-state';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

type Reading<Value> = { data?: Value; error: string; busy: boolean };

/**
 * Reads from the server once for each change of what it depends on, and every `period` milliseconds where one is given,
 * always only while the app is in front.
 */
export function useAdminRead<Value>(
  load: () => Promise<Value>,
  dependencies: DependencyList,
  period = 0,
): Reading<Value> & { refresh: () => void } {
  const [reading, setReading] = useState<Reading<Value>>({ error: '', busy: false });
  const [round, setRound] = useState(0);
  const latest = useSteadyHandler(load);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the caller says on what the value depends
  useEffect(() => {
    let isCurrent = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const update = (changes: Partial<Reading<Value>>) => {
      if (isCurrent) setReading(last => ({ ...last, ...changes }));
    };
    const read = async () => {
      if (appState.current !== 'active') {
        timer = setTimeout(read, Math.max(period, 1000));
        return;
      }
      update({ busy: true });
      try {
        update({ data: await latest(), error: '', busy: false });
      } catch (failure) {
        update({ error: failureText(failure), busy: false });
      }
      if (isCurrent && period > 0) timer = setTimeout(read, period);
    };
    setReading(({ error }) => ({ error, busy: false }));
    void read();
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [...dependencies, round, period, latest]);

  return { ...reading, refresh: useCallback(() => setRound(last => last + 1), []) };
}
