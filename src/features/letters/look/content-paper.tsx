/*
 * Draws the paper of a letter and tells everything placed on it which style that paper has.
 * Descendants read it with the hook and needn't be handed a `lookId`.
 */
import { createContext, type ReactNode, useContext } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { type EnvelopeStyleId, envelopeLooks } from '../looks/look-list';
import { Plate } from './plate';

/**
 * Outside of any paper the hook answers with 's1' instead of failing.
 */
const EnvelopeContentTheme = createContext<EnvelopeStyleId>('s1');

/** What this is drawn on. */
export function useEnvelopeContentTheme() {
  const id = useContext(EnvelopeContentTheme);
  return { id, ...envelopeLooks[id].stationery };
}

type EnvelopeContentPaperProps = {
  lookId: EnvelopeStyleId;
  style?: StyleProp<ViewStyle>;
  children?: ReactNode;
  testID?: string;
};

/** What a letter is written on. */
export function EnvelopeContentPaper(props: EnvelopeContentPaperProps) {
  // `style` is applied last, so a caller can override even the colour of the paper.
  const { lookId, style, children, testID = `envelope-content-paper-${lookId}` } = props;
  const { paper, texture } = envelopeLooks[lookId].stationery;
  return (
    <View testID={testID} style={[styles.paper, { backgroundColor: paper }, style]}>
      <Plate mode="repeat" {...texture} />
      <EnvelopeContentTheme.Provider value={lookId}>{children}</EnvelopeContentTheme.Provider>
    </View>
  );
}

const styles = StyleSheet.create({ paper: { overflow: 'hidden' } });
