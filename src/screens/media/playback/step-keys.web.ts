import type { KeyboardEvent, MouseEvent } from 'react';
import type { ViewProps } from 'react-native';

const DIRECTIONS: { readonly [key: string]: 1 | -1 } = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 };

export function stepKeys(step: (direction: 1 | -1) => void): ViewProps {
  return {
    tabIndex: 0,
    onKeyDown(event: KeyboardEvent) {
      const direction = DIRECTIONS[event.key];
      if (!direction) return;
      event.preventDefault();
      step(direction);
    },
    // A tap on the slider is none on what is around it.
    onClick: (event: MouseEvent) => event.stopPropagation(),
  } as ViewProps;
}
