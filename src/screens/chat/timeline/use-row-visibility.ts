import { type RefObject, useEffect, useLayoutEffect, useState } from 'react';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { createRowVisibility, type Measurable, type RowVisibility, type VisibilityCandidate } from './row-visibility';

type RowVisibilityProps = {
  /** False while anything covers the chat. */
  isEnabled: boolean;
  viewport: RefObject<Measurable | null>;
  onVisible: (rows: readonly VisibilityCandidate[]) => void;
  /** How much of each end the bars cover. */
  top: number;
  bottom: number;
};

/** The rows that the user of this chat really sees. Another chat needs another React key. */
export function useRowVisibility({ isEnabled, viewport, onVisible, top, bottom }: RowVisibilityProps): RowVisibility {
  const tell = useSteadyHandler(onVisible);
  const allowed = useSteadyHandler(() => isEnabled);
  const [rows] = useState(() => createRowVisibility({ viewport: () => viewport.current, allowed, onVisible: tell }));
  useEffect(() => {
    rows.activate();
    return rows.dispose;
  }, [rows]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another height of a bar covers other rows
  useLayoutEffect(() => {
    if (isEnabled) rows.refresh();
    else rows.reset();
  }, [rows, isEnabled, top, bottom]);
  return rows;
}
