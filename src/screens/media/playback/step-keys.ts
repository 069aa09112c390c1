import type { ViewProps } from 'react-native';

/** Lets a slider be moved without a finger on it. */
export function stepKeys(step: (direction: 1 | -1) => void): ViewProps {
  return {
    // A screen reader stops at it, and doesn't say its name with all that is around it.
    accessible: true,
    accessibilityActions: [{ name: 'increment' }, { name: 'decrement' }],
    onAccessibilityAction: ({ nativeEvent }) => step(nativeEvent.actionName === 'increment' ? 1 : -1),
  };
}
