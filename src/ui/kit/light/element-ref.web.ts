import { type Ref, useMemo } from 'react';
import { UIManager, type View } from 'react-native';

/** For an element that stands in for a view: whoever asked for that gets one that can tell where it is. */
export function useElementRef(ref: Ref<View> | undefined) {
  return useMemo(() => ref && asView(ref), [ref]);
}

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
