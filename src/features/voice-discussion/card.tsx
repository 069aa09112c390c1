/*
 * Gives the cards of a voice discussion one frame and one set of text styles, so that they look
 * alike and follow the theme together.
 */
import type { ReactNode } from 'react';
import { View } from 'react-native';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

export function Card({ children }: { children: ReactNode }) {
  // `looks` is declared further down, which works because it is read only when a card renders,
  // after the module has loaded.
  return <View style={looks.card}>{children}</View>;
}

/** What all cards of a discussion write with. */
export const looks = themedStyles(() => ({
  card: {
    gap: uiSize(10),
    padding: uiSize(14),
    borderWidth: 1,
    borderRadius: uiSize(18),
    borderColor: colors.line,
    backgroundColor: colors.background,
  },
  title: { fontSize: uiSize(15), fontWeight: '700', color: colors.ink },
  text: { fontSize: uiSize(15), color: colors.ink },
  hint: { fontSize: uiSize(13), color: colors.muted },
  failure: { fontSize: uiSize(14), color: colors.red },
  notice: { fontSize: uiSize(14), color: colors.blue },
  row: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: uiSize(8) },
}));
