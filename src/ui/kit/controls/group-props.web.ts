/*
 * Passes role and label straight on as attributes; without a label, `aria-label` stays undefined.
 */
import type { ViewProps } from 'react-native';
import type { GroupRole } from './group-props';

export function groupProps(role: GroupRole, label?: string): ViewProps {
  return { role, 'aria-label': label };
}
