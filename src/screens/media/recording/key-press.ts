import type { ViewProps } from 'react-native';

/** Lets a control that follows the finger itself also be pressed without one: by a screen reader or a key. */
export function keyPress(press: () => void): ViewProps {
  return { accessibilityActions: [{ name: 'activate' }], onAccessibilityAction: press };
}
