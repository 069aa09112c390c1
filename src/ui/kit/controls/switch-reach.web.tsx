import type { ReactNode } from 'react';

const reach = { display: 'flex', alignItems: 'center', minWidth: 44, minHeight: 44, cursor: 'pointer' };

/** A browser takes a touch of the label for one of what it holds. */
export function SwitchReach({ children }: { children: ReactNode }) {
  // biome-ignore lint/a11y/noLabelWithoutControl: the switch is among its children, with a name of its own
  return <label style={reach}>{children}</label>;
}
