import { useEffect, useLayoutEffect, useState } from 'react';
import type { GestureResponderHandlers, ViewProps } from 'react-native';
import { unstable_createElement } from 'react-native-web';
import { baseOfViews } from './element-style.web';
import { lateTouches } from './late-touches.web';

const GESTURE = /^on(?:Responder|(?:Start|Move|Scroll|SelectionChange)ShouldSet)/;

export function PlainTouch({ style, ...props }: ViewProps) {
  const [{ handlers, ...touches }] = useState(createTouches);
  const entries = Object.entries(props);
  useLayoutEffect(() => {
    Object.assign(handlers, Object.fromEntries(entries.filter(([name]) => GESTURE.test(name))));
  });
  useEffect(() => touches.end, [touches.end]);
  return unstable_createElement('div', {
    ...Object.fromEntries(entries.filter(([name]) => !GESTURE.test(name))),
    onPointerDownCapture: touches.onPointerDownCapture,
    style: [baseOfViews, style],
  });
}

function createTouches() {
  // They are read at each event.
  const handlers: GestureResponderHandlers = {};
  return { handlers, ...lateTouches(() => handlers) };
}
