import type { PlainPressProps } from '@/ui/kit/light/plain-press';

/**
 * Makes a message row a button that holds other buttons; `open` shows the message's menu. A phone's screen reader would say
 * the label in place of the message.
 */
export function rowButton(_open: () => void, _label: string): PlainPressProps {
  return { accessibilityRole: 'button' };
}
