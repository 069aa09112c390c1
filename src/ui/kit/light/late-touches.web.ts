import type { PointerEvent } from 'react';
import type { GestureResponderHandlers } from 'react-native';
import { addNode, removeNode } from 'react-native-web/dist/modules/useResponderEvents/ResponderSystem';

let count = 0;

/**
 * Makes the gestures of an element when it is touched for the first time. Nearly all rows of a list pass without that, and
 * what a view has for touches takes longer to make than what it shows.
 */
export function lateTouches(begin: (element: HTMLElement) => GestureResponderHandlers) {
  let id: string | undefined;
  return {
    // It comes before the events by which views know of a touch.
    onPointerDownCapture({ currentTarget: element }: PointerEvent<HTMLElement>) {
      if (id) return;
      id = `late ${++count}`;
      addNode(id, element, begin(element));
    },
    end() {
      if (id) removeNode(id);
      id = undefined;
    },
  };
}
