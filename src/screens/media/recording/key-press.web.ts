import type { KeyboardEvent, MouseEvent } from 'react';
import type { ViewProps } from 'react-native';

/** Lets keys and screen readers press a control. As with every button, what lies around isn't pressed with it. */
export function keyPress(press: () => void, lift?: () => void): ViewProps {
  return {
    tabIndex: 0,
    onKeyDown(event: KeyboardEvent) {
      if (event.key !== 'Enter' && event.key !== ' ') return;
      event.stopPropagation();
      // Else the browser presses, too, and again and again while the key is down.
      event.preventDefault();
      if (!event.repeat) press();
    },
    onKeyUp: lift,
    onClick(event: MouseEvent) {
      event.stopPropagation();
      // That of a finger or a mouse has a number; a screen reader's has none.
      if (event.detail !== 0) return;
      press();
      lift?.();
    },
    onContextMenu(event: MouseEvent) {
      event.stopPropagation();
      // A finger that stays on the button asks for no menu.
      event.preventDefault();
    },
  } as ViewProps;
}
