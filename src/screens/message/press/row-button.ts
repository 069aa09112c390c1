import type { PlainPressProps } from '@/ui/kit/light/plain-press';

/** Makes a message row a button that holds other buttons; `open` shows the message's menu. */
export function rowButton(_open: () => void): PlainPressProps {
  return { accessibilityRole: 'button' };
}
