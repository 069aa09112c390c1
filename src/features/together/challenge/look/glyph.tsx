/*
 * Draws an icon in a size that follows the width of the page, in the accent of the look unless a
 * colour is given.
 */
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useChallengeLook, useUnits } from './challenge-look';

type GlyphProps = {
  name: IconName;
  /** In units of the page, with which it grows. */
  size?: number;
  colour?: string;
};

export function Glyph({ name, size = 10.5, colour }: GlyphProps) {
  const { accent } = useChallengeLook();
  const unit = useUnits();
  // Dividing by uiSize(1) takes the interface scale out of the size before Icon gets it.
  return <Icon name={name} size={unit(size) / uiSize(1)} color={colour ?? accent} />;
}
