import { useEffect, useRef, useState } from 'react';
import type { View } from 'react-native';
import { keyboard } from '@/platform/keyboard';
import { placeOf } from '@/platform/view-place';
import { watchWindowSize } from '@/platform/window-size';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

/** Keeps the lower controls of a full page above the on-screen keyboard: they rise by `inset`. */
export function useStoryKeyboard(enabled: boolean) {
  const ref = useRef<View>(null);
  const [top, setTop] = useState(keyboard.top);
  const [inset, setInset] = useState(0);
  const measure = useSteadyHandler(() => {
    if (!enabled || top === null) return setInset(0);
    if (ref.current) void placeOf(ref.current).then(({ y, height }) => setInset(Math.max(0, y + height - top)));
  });
  useEffect(() => keyboard.watch(setTop), []);
  useEffect(() => watchWindowSize(measure), [measure]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them moves the controls
  useEffect(measure, [measure, enabled, top]);
  return {
    /** Both for the page. */
    ref,
    onLayout: measure,
    inset,
    visible: enabled && top !== null,
    /** To be called when a field among the controls gets the focus. */
    reveal: measure,
  };
}
