import type { ViewProps } from 'react-native';

/** What a screen reader says of a control after its name, translated: which of several it is, or what else it does. */
export function hintProps(hint: string | undefined): ViewProps {
  return { accessibilityHint: hint };
}
