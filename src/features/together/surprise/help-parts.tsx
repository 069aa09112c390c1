/*
 * Holds the building blocks of the help panel: a framed sheet, a coloured chip and a button, with
 * the styles they share with it. The colours come in with the palette that the caller passes down,
 * so the parts look up no theme themselves. The button also takes the request, as that tells
 * whether anything may be pressed at the moment.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { WarmPalette } from '@/ui/theme/warm-palette';
import type { Experiment } from './use-experiment';

/** What all parts of the panel get. */
export type HelpPartProps = { request: Experiment; palette: WarmPalette };

type PaperProps = { palette: WarmPalette; fill?: string; id?: string; children: ReactNode };

/**
 * The fill falls back to the paper colour of the palette. That works because palette is taken
 * apart before fill in the same pattern, so their order must stay.
 */
export function Paper({ palette: { paper, line }, fill = paper, id, children }: PaperProps) {
  return (
    <View testID={id} style={[styles.paper, { backgroundColor: fill, borderColor: line }]}>
      {children}
    </View>
  );
}

/** The colour of the card at that place of a row. */
export const tint = ({ honey, mint, rose, sky, lilac, peach }: WarmPalette, place: number) =>
  [honey, mint, rose, sky, lilac, peach][place % 6];

/**
 * place may be any index from 0 up. The six colours repeat: place 7 leaves a remainder of 1 and
 * gets mint, like place 1.
 */
export function Chip({ palette, place, label }: { palette: WarmPalette; place: number; label: string }) {
  return (
    <View style={[styles.chip, { backgroundColor: tint(palette, place) }]}>
      <SectionText style={{ color: palette.ink }}>{label}</SectionText>
    </View>
  );
}

type WarmButtonProps = HelpPartProps & {
  id: string;
  label: string;
  onPress: () => void;
  /**
   * A further reason to block this one button. Passing false doesn't enable it while the request
   * isn't free.
   */
  disabled?: boolean;
  /**
   * The main button is filled with the accent colour, the others are outlined on paper.
   */
  isMain?: boolean;
};

export function WarmButton({
  request,
  palette,
  id,
  label,
  onPress,
  disabled = false,
  isMain = false,
}: WarmButtonProps) {
  const { accent, onAccent, paper, line, ink } = palette;
  // The check for a free request sits here, so that callers needn't repeat it and no button of the
  // panel can start something while another task holds the request.
  const isDisabled = disabled || !request.isFree;
  // disabled keeps the press from firing, and the fading makes that visible. Both follow the same
  // value.
  return (
    <Pressable
      testID={id}
      accessibilityRole="button"
      disabled={isDisabled}
      onPress={onPress}
      style={[
        styles.button,
        isMain ? { backgroundColor: accent, borderColor: accent } : { backgroundColor: paper, borderColor: line },
        isDisabled && styles.faded,
      ]}
    >
      <SectionText style={{ color: isMain ? onAccent : ink }}>{label}</SectionText>
    </Pressable>
  );
}

/** What the panel and its form share. */
export const helpStyles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10) },
  grown: { flex: 1 },
  chips: { flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(8) },
  title: { fontSize: uiSize(22), fontWeight: '700' },
  small: { fontSize: uiSize(12) },
});

const styles = StyleSheet.create({
  chip: { paddingHorizontal: uiSize(11), paddingVertical: uiSize(6), borderRadius: uiSize(14) },
  paper: { gap: uiSize(10), padding: uiSize(14), borderWidth: StyleSheet.hairlineWidth, borderRadius: uiSize(18) },
  button: {
    minHeight: 36,
    justifyContent: 'center',
    paddingHorizontal: uiSize(14),
    paddingVertical: uiSize(7),
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: uiSize(18),
  },
  faded: { opacity: 0.5 },
});
