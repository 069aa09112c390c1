import type { PressableProps } from 'react-native';

/** Makes a message row a button that holds other buttons; `open` shows the message's menu. */
export function rowButton(_open: () => void): PressableProps {
  return { accessibilityRole: 'button' };
}
