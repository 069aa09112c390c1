import { type KeyboardEvent, type MouseEvent, useEffect, useLayoutEffect, useState } from 'react';
import { StyleSheet, type ViewStyle } from 'react-native';
import { unstable_createElement } from 'react-native-web';
import PressResponder, { type PressConfig } from 'react-native-web/dist/modules/usePressEvents/PressResponder';
import { useElementRef } from './element-ref.web';
import { baseOfViews } from './element-style.web';
import { lateTouches } from './late-touches.web';
import type { PlainPressProps } from './plain-press';

/** What an element takes over: the rest is for phones. */
const TOLD = /^(?:aria-.+|role|accessibilityRole|accessibilityLabel|tabIndex|id|testID|onFocus|onBlur)$/;

/** A `Pressable` does as much again for a mouse that may pass over it, and for what is to change while it is pressed. */
export function PlainPress(props: PlainPressProps) {
  const { ref, children, disabled, delayLongPress, onPressIn, onPressOut, onPress, onLongPress, style } = props;
  const [press] = useState(createPress);
  useLayoutEffect(() => {
    const { onContextMenu, onKeyDown } = props as Handlers;
    Object.assign(press.latest, {
      disabled,
      delayLongPress,
      onPressStart: onPressIn,
      onPressEnd: onPressOut,
      onPress,
      onLongPress,
      onContextMenu,
      onKeyDown,
    });
  });
  useEffect(() => press.end, [press]);
  const told = Object.entries(props).filter(([name]) => TOLD.test(name));
  return unstable_createElement('div', {
    tabIndex: disabled ? -1 : 0,
    ...Object.fromEntries(told),
    // What can't be opened yet says so, and still has its menu.
    'aria-disabled': disabled ?? props.accessibilityState?.disabled,
    ...press.handlers,
    style: [baseOfViews, disabled ? styles.disabled : styles.active, style],
    ref: useElementRef(ref),
    children,
  });
}

type Handlers = { onContextMenu?: (event: MouseEvent) => void; onKeyDown?: (event: KeyboardEvent) => void };

function createPress() {
  const latest: PressConfig & Handlers = {};
  let responder: PressResponder | undefined;
  const events = () => {
    responder ??= new PressResponder(latest);
    return responder.getEventHandlers();
  };
  const touches = lateTouches(events);
  return {
    latest,
    handlers: {
      onPointerDownCapture: touches.onPointerDownCapture,
      onClick: (event: MouseEvent) => events().onClick(event),
      onContextMenu(event: MouseEvent) {
        events().onContextMenu(event);
        latest.onContextMenu?.(event);
      },
      onKeyDown(event: KeyboardEvent) {
        events().onKeyDown(event);
        latest.onKeyDown?.(event);
      },
    },
    end() {
      touches.end();
      responder?.reset();
    },
  };
}

const styles = StyleSheet.create({
  active: { cursor: 'pointer', touchAction: 'manipulation' } as object as ViewStyle,
  disabled: { pointerEvents: 'box-none' },
});
