/*
 * Draws a rounded rectangle whose colours and line width follow from its look.
 */
import { Rect } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';

type PanelProps = {
  x: number;
  y: number;
  width: number;
  height: number;
  radius?: number;
  look?: keyof typeof looks;
};

/**
 * Functions, so the colours are read at each render and not once on loading. A key added here
 * becomes an allowed `look`.
 */
const looks = {
  field: () => ({ fill: colors.background, stroke: colors.ink }),
  card: () => ({ fill: colors.surface, stroke: colors.ink }),
  lit: () => ({ fill: colors.blueLight, stroke: colors.ink }),
  chosen: () => ({ fill: colors.blueLight, stroke: colors.blue }),
};

/** A field, card, tile or wide button. */
export function Panel({ radius = 7, look = 'field', ...place }: PanelProps) {
  return <Rect {...place} rx={radius} {...looks[look]()} strokeWidth={look === 'chosen' ? 2 : 1.6} />;
}
