/*
 * Draws a swiped row as a `div` and shifts it by writing to its style directly, so following a
 * finger renders nothing in React.
 */
import { useEffect, useState } from 'react';
import { useElementRef } from '@/ui/kit/light/element-ref.web';
import { viewStyle } from '@/ui/kit/light/element-style.web';
import { lateTouches } from '@/ui/kit/light/late-touches.web';
import type { SwipedViewProps } from './swiped-view';

export function SwipedView({ ref, begin, style, children }: SwipedViewProps) {
  const [touches] = useState(() =>
    lateTouches(row => {
      // Nobody needs to hear of moving here: at an offset of 0 the listener takes the transform
      // away by itself.
      const { handlers, offset } = begin(() => {});
      offset.addListener(({ value }) => {
        row.style.transform = value ? `translateX(${value}px)` : '';
      });
      return handlers;
    }),
  );
  useEffect(() => touches.end, [touches]);
  return (
    <div ref={useElementRef(ref)} onPointerDownCapture={touches.onPointerDownCapture} {...viewStyle(style)}>
      {children}
    </div>
  );
}
