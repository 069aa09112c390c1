import { memo } from '../../theme/look';
import { warmContrastRatio } from '../../theme/warm-palette';
import { uiSize } from '../text/ui-scale';
import { iconPaths } from './icon-paths';
import { Circle, Path, Svg } from './svg';

export type IconName = keyof typeof iconPaths;

type IconProps = {
  name: IconName;
  /** In design units. */
  size?: number;
  color?: string;
  /** Only "star" and "heart" can be filled. */
  filled?: boolean;
};

const STROKE = 1.8;
const strokes: { [name in IconName]?: number } = { more: 3.5, arrowUp: 2.6, arrowDown: 2.6 };
const solid: readonly IconName[] = ['phone', 'hangup'];
const fillable: readonly IconName[] = ['star', 'heart'];

/** White paper, except below a pale pencil: that wouldn't be seen on it. */
const paperFor = (pencil: string) => (warmContrastRatio(pencil, '#ffffff') < 3 ? 'none' : '#ffffff');

/** A drawing for the eye alone: what a button does is said by the button's label. */
export const Icon = memo(function Icon({ name, size = 24, color = '#10345c', filled = false }: IconProps) {
  const side = uiSize(size);
  // Names also come from stored records, and "constructor" is none.
  const path = Object.hasOwn(iconPaths, name) ? iconPaths[name] : undefined;
  return (
    <Svg width={side} height={side} viewBox="0 0 24 24" style={{ flexShrink: 0 }} aria-hidden>
      {name === 'clearHistory' && (
        <Path
          d="M4 2h10l5 5v15H4zM14 2v5h5"
          fill={paperFor(color)}
          stroke={color}
          strokeWidth={1.3}
          strokeLinejoin="round"
        />
      )}
      {name === 'reel' && (
        <>
          <Path d="M12 2a10 10 0 0 1 10 10" fill="none" stroke="#e65370" strokeWidth={STROKE} strokeLinecap="round" />
          <Circle cx={12} cy={12} r={1.6} fill={color} />
        </>
      )}
      {path && (
        <Path
          d={path}
          fill={solid.includes(name) || (filled && fillable.includes(name)) ? color : 'none'}
          stroke={color}
          strokeWidth={strokes[name] ?? STROKE}
          strokeLinecap="round"
          strokeLinejoin="round"
        />
      )}
    </Svg>
  );
});
