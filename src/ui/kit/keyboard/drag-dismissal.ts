import { useState } from 'react';
import type { ScrollViewProps } from 'react-native';
import { keyboard } from '@/platform/keyboard';

type DragHandlers = Pick<
  ScrollViewProps,
  'onScrollBeginDrag' | 'onTouchStart' | 'onTouchEnd' | 'onTouchCancel' | 'onScroll' | 'scrollEventThrottle'
>;

/**
 * For a scrolling area whose dragging puts the keyboard away. The area's own way to do so, `keyboardDismissMode`, would
 * in a browser also take the focus from every field that is scrolled into sight.
 */
export function useDragDismissal(): DragHandlers {
  return useState(createDragHandlers)[0];
}

function createDragHandlers(): DragHandlers {
  let isTouched = false;
  const release = () => {
    isTouched = false;
  };
  return {
    onScrollBeginDrag: () => keyboard.dismiss(),
    // A browser doesn't report the drag, only a finger and a scrolling.
    onTouchStart: () => {
      isTouched = true;
    },
    onTouchEnd: release,
    onTouchCancel: release,
    onScroll: () => {
      if (isTouched && keyboard.top !== null) keyboard.dismiss();
    },
    scrollEventThrottle: 32,
  };
}
