import type { TextInputProps } from 'react-native';

/** Properties of a text field that tell its final text, with the word that the keyboard was composing, when it loses the focus. */
export function endOfEditing(report: (text: string) => void): TextInputProps {
  return { onEndEditing: ({ nativeEvent }) => report(nativeEvent.text) };
}
