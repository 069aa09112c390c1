import { createContext, type ReactNode, useContext } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { type EnvelopeStyleId, envelopePapers } from './envelope-styles';
import { jointArt } from './joint-designs';
import { Plate } from './plate';
import { supportReference } from './support/pictures';

const EnvelopeContentTheme = createContext<EnvelopeStyleId>('s1');

/** The colours of the paper that this is drawn on. */
export function useEnvelopeContentTheme() {
  const id = useContext(EnvelopeContentTheme);
  return { id, ...envelopePapers[id] };
}

const jointTextures = {
  j1: { source: jointArt.lamps.paper, opacity: 1 },
  j2: { source: jointArt.shores.paper, opacity: 1 },
  j3: { source: jointArt.lab.paper, opacity: 1 },
  j4: { source: jointArt.stage.silk, opacity: 0.18 },
};

const textureOf = (id: EnvelopeStyleId) =>
  id in jointTextures
    ? jointTextures[id as keyof typeof jointTextures]
    : { source: supportReference(id).stock, opacity: 0.07 };

type EnvelopeContentPaperProps = {
  themeId: EnvelopeStyleId;
  style?: StyleProp<ViewStyle>;
  children?: ReactNode;
  testID?: string;
};

/** What a letter is written on. */
export function EnvelopeContentPaper(props: EnvelopeContentPaperProps) {
  const { themeId, style, children, testID = `envelope-content-paper-${themeId}` } = props;
  return (
    <View testID={testID} style={[styles.paper, { backgroundColor: envelopePapers[themeId].paper }, style]}>
      <Plate mode="repeat" {...textureOf(themeId)} />
      <EnvelopeContentTheme.Provider value={themeId}>{children}</EnvelopeContentTheme.Provider>
    </View>
  );
}

const styles = StyleSheet.create({ paper: { overflow: 'hidden' } });
