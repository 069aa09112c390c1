import type { ViewProps } from 'react-native';

/**
 * Lets a control that follows the finger itself also be pressed without one: by a screen reader or a key. `lift` is called once
 * the key is up, so that no other control gets what it repeats. A phone has screen readers alone here, and never calls it.
 */
export function keyPress(press: () => void, _lift?: () => void): ViewProps {
  return { accessibilityActions: [{ name: 'activate' }], onAccessibilityAction: press };
}
