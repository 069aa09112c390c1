/*
 * Draws a wide button with words on the left, a picture from the caller on the right and an arrow
 * in the corner. Title and hint are translated here, while the eyebrow is shown as it comes.
 * Colours are taken from the warm palette at each render, and sizes go through `uiSize`.
 */
import type { ReactNode, Ref } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { hintProps } from '@/ui/kit/controls/hint-props';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { socialColors } from '@/ui/theme/social-colors';
import { type WarmPalette, warmTogetherPalette } from '@/ui/theme/warm-palette';

type TogetherCardProps = {
  /** Above the title, translated. */
  eyebrow?: string;
  /** In Russian, as the hint. */
  title: string;
  /**
   * Shown under the title, and also handed to `hintProps` for the button as a whole.
   */
  hint: string;
  /**
   * Names the palette entry that becomes the background, so it has to be one that holds a colour.
   */
  ground: Exclude<keyof WarmPalette, 'dark'>;
  onPress: () => void;
  ref?: Ref<View>;
  /** A picture. */
  children: ReactNode;
};

/** Leads to one of the things that people do together. */
export function TogetherCard({ eyebrow, title, hint, ground, onPress, ref, children }: TogetherCardProps) {
  const palette = warmTogetherPalette();
  return (
    <Pressable
      ref={ref}
      accessibilityRole="button"
      accessibilityLabel={t(title)}
      {...hintProps(t(hint))}
      onPress={onPress}
      style={({ pressed }) => [
        styles.card,
        { backgroundColor: palette[ground], borderColor: palette.line },
        pressed && styles.pressed,
      ]}
    >
      <View style={styles.words}>
        {eyebrow && <SectionText style={[styles.eyebrow, { color: palette.muted }]}>{eyebrow}</SectionText>}
        <SectionText style={[styles.title, { color: palette.ink }]}>{t(title)}</SectionText>
        <SectionText style={[styles.hint, { color: palette.muted }]}>{t(hint)}</SectionText>
      </View>
      {children}
      <SectionText aria-hidden style={[styles.arrow, { color: socialColors.accent }]}>
        ↗
      </SectionText>
    </Pressable>
  );
}

/**
 * The words take the width that the picture leaves. The arrow is placed absolutely, so it takes no
 * room in the row and stays in the corner however tall the card grows.
 */
const styles = StyleSheet.create({
  card: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(10),
    minHeight: uiSize(124),
    padding: uiSize(14),
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: uiSize(22),
  },
  pressed: { opacity: 0.86, transform: [{ scale: 0.99 }] },
  words: { flex: 1, gap: uiSize(4) },
  eyebrow: { fontSize: uiSize(9), fontWeight: '700', letterSpacing: uiSize(1.4) },
  title: { fontSize: uiSize(21), fontWeight: '700' },
  hint: { fontSize: uiSize(12) },
  arrow: { position: 'absolute', top: uiSize(4), right: uiSize(8), fontSize: uiSize(18) },
});
