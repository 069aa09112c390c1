/*
 * Reports a field's final text in a browser, read from the element as it loses focus.
 */
import type { FocusEvent } from 'react';
import type { TextInputProps } from 'react-native';

export function endOfEditing(report: (text: string) => void): TextInputProps {
  const onBlur = (event: FocusEvent<HTMLTextAreaElement>) => report(event.target.value);
  return { onBlur } as unknown as TextInputProps;
}
