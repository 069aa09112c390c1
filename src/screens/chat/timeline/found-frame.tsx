import { StyleSheet, View } from 'react-native';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { colors } from '@/ui/theme/themed-styles';

/** Lies around the message to which the search has led. */
export function FoundFrame() {
  return <View style={[styles.frame, { borderColor: colors.blue }]} />;
}

const styles = StyleSheet.create({
  frame: {
    position: 'absolute',
    inset: -2,
    borderWidth: 2,
    borderRadius: chatUiSize(18),
    pointerEvents: 'none',
  },
});
