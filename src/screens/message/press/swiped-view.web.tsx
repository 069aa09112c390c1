import { type Ref, useEffect, useMemo, useState } from 'react';
import { UIManager, type View } from 'react-native';
import { viewStyle } from '@/ui/kit/pages/element-style.web';
import { lateTouches } from '@/ui/kit/press/late-touches.web';
import type { SwipedViewProps } from './swiped-view';

export function SwipedView({ ref, begin, style, children }: SwipedViewProps) {
  const [touches] = useState(() =>
    lateTouches(row => {
      const { handlers, offset } = begin(() => {});
      offset.addListener(({ value }) => {
        row.style.transform = value ? `translateX(${value}px)` : '';
      });
      return handlers;
    }),
  );
  useEffect(() => touches.end, [touches]);
  return (
    <div
      ref={useMemo(() => ref && asView(ref), [ref])}
      onPointerDownCapture={touches.onPointerDownCapture}
      {...viewStyle(style)}
    >
      {children}
    </div>
  );
}

/** Hands on an element that can tell where it is, as a view can. */
function asView(ref: Ref<View>) {
  return (element: HTMLElement | null) => {
    const view = element && Object.assign(element as unknown as View, { measureInWindow: measure });
    if (typeof ref === 'function') return ref(view);
    if (ref) ref.current = view;
  };
}

function measure(this: View, ...[tell]: Parameters<View['measureInWindow']>) {
  UIManager.measureInWindow(this as never, tell);
}
