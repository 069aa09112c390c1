import type { KeyboardEvent, MouseEvent } from 'react';
import type { PlainPressProps } from '@/ui/kit/light/plain-press';

/** A browser allows no button inside a button, and opens a menu of its own where a finger or the right key holds on. */
export function rowButton(open: () => void, label: string): PlainPressProps {
  return {
    role: 'group',
    accessibilityLabel: label,
    onContextMenu(event: MouseEvent) {
      event.preventDefault();
      // A finger's long press has opened the menu already.
      if ((event.nativeEvent as PointerEvent).pointerType === 'mouse') open();
    },
    onKeyDown(event: KeyboardEvent) {
      if (event.target !== event.currentTarget || event.key !== 'Enter') return;
      event.preventDefault();
      open();
    },
  } as PlainPressProps;
}
