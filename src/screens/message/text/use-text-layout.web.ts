import { type RefObject, useLayoutEffect, useRef } from 'react';
import { sharedStyle } from '@/ui/theme/shared-style';
import { useTimeSize } from './time-size';
import type { MeasuredText, TextMeasuring } from './use-text-layout';

/**
 * The browser itself finds the place of the time: the room for it floats at the end of the text, and has a line of its
 * own, no higher than it needs, where the last one is full.
 */
export function useTextLayout({ metaKey, firstMeta, gap }: MeasuredText): TextMeasuring {
  const time = useRef<HTMLElement>(null);
  const [meta, learn] = useTimeSize(metaKey, firstMeta);
  useLayoutEffect(() => learn(() => ({ width: time.current!.offsetWidth, height: time.current!.offsetHeight })));
  return {
    meta,
    trim: 0,
    textScale: 1,
    textProps: {},
    roomProps: { style: sharedStyle({ float: 'right', height: meta.height - gap } as object) },
    metaProps: refTo(time),
  };
}

/** In a browser the parts of the interface are elements. */
const refTo = (ref: RefObject<HTMLElement | null>) => ({ ref }) as object;
