import type { ViewProps } from 'react-native';

export type GroupRole = 'dialog' | 'menu' | 'radiogroup';

/**
 * What several controls are together, and how that is called. A phone's screen reader would say it as one more thing, before
 * the heading that says the same.
 */
export function groupProps(_role: GroupRole, _label?: string): ViewProps {
  return {};
}
