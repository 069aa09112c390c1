import type { KeyboardEvent, MouseEvent } from 'react';
import type { ViewProps } from 'react-native';

export function keyPress(press: () => void): ViewProps {
  return {
    tabIndex: 0,
    onKeyDown(event: KeyboardEvent) {
      if (event.key !== 'Enter' && event.key !== ' ') return;
      // Else the browser presses, too, and again and again while the key is down.
      event.preventDefault();
      if (!event.repeat) press();
    },
    onClick({ detail }: MouseEvent) {
      // That of a finger or a mouse has a number; a screen reader's has none.
      if (detail === 0) press();
    },
    // A finger that stays on the button asks for no menu.
    onContextMenu: (event: MouseEvent) => event.preventDefault(),
  } as ViewProps;
}
