/*
 * Draws the signs for places as vector pictures in the theme's blue. Sizes go through uiSize while
 * the shapes keep to a fixed viewBox, so lines grow along with the outline. They are hidden from
 * screen readers, so a button that holds one needs its own label.
 */
import { Circle, Path, Svg } from 'react-native-svg';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

/**
 * The tip is at 12,22 and the head is an arc of radius 8 around 12,10, which is where Pin puts its
 * ring. Move one and the other must follow.
 */
const PIN = 'M12 22C9.2 18.6 4 14.4 4 10a8 8 0 0 1 16 0c0 4.4-5.2 8.6-8 12z';

/** Marks a point: the middle of its lower edge stands on it. */
export function Pin({ size }: { size: number }) {
  return (
    <Svg width={uiSize(size)} height={uiSize(size)} viewBox="0 0 24 24" aria-hidden>
      <Path d={PIN} fill="#ffffff" stroke={colors.blue} strokeWidth={1.8} />
      <Circle cx={12} cy={10} r={2.8} fill="none" stroke={colors.blue} strokeWidth={1.8} />
    </Svg>
  );
}

/** Beside the word for what a message is. */
export function LocationMarkerGlyph({ size = 25 }: { size?: number }) {
  return (
    <Svg width={uiSize(size)} height={uiSize(size)} viewBox="0 0 36 36" aria-hidden>
      <Path
        d="M18 32C14.2 27.4 7 20 7 14a11 11 0 0 1 22 0c0 6-7.2 13.4-11 18z"
        fill="#ffffff"
        stroke={colors.blue}
        strokeWidth={2.4}
      />
      <Circle cx={18} cy={14} r={4} fill="none" stroke={colors.blue} strokeWidth={2.4} />
    </Svg>
  );
}

export function StopSharingGlyph() {
  // Without as const, 'round' would widen to string, which strokeLinecap doesn't accept.
  const line = { stroke: colors.blue, strokeWidth: 1.8, strokeLinecap: 'round', fill: 'none' } as const;
  return (
    <Svg width={uiSize(32)} height={uiSize(32)} viewBox="0 0 24 24" aria-hidden>
      <Path d="M12 23C9.2 19.6 4 15.4 4 11a8 8 0 0 1 16 0c0 4.4-5.2 8.6-8 12z" {...line} />
      <Circle cx={12} cy={11} r={2.5} {...line} />
      <Path d="M3 3l18 18" {...line} />
    </Svg>
  );
}
