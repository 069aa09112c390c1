import type { ComponentProps } from 'react';
import { Text } from 'react-native';

export type TextProps = ComponentProps<typeof Text>;

/** Whether a text is quicker to draw as a `PlainText`. */
export function isPlainText(_text: TextProps): boolean {
  return false;
}

/** A text that does nothing but stand there. */
export const PlainText = Text;
