/*
 * Draws one of a fixed set of icons from SVG path strings laid out in a box of 24 by 24. The name
 * picks the path, the line width and, unless the caller gives a colour, the default colour too.
 * The size passes through `uiSize`, and the view box then scales path and line together. The icon
 * is hidden from screen readers, so whatever can be pressed around it needs its own label.
 */
import { Path, Svg } from 'react-native-svg';
import { uiSize } from '@/ui/kit/text/ui-scale';

/**
 * Coordinates run from 0 to 24, the same box as the `viewBox` below. One string may hold several
 * strokes, each begun by an `M`; a single `Path` draws them, so they share one fill and one line
 * width.
 */
const paths = {
  lock: 'M6.5 11h11A1.5 1.5 0 0 1 19 12.5v6a1.5 1.5 0 0 1-1.5 1.5h-11A1.5 1.5 0 0 1 5 18.5v-6A1.5 1.5 0 0 1 6.5 11zM8 11V7.5a4 4 0 0 1 8 0V11M12 14.5v2',
  compare: 'M12 3.5v17M8 20.5h8M5 7h14M5.5 7l-3 7h6zM18.5 7l-3 7h6z',
  thumb:
    'M7.5 10.5L11 3.8a2 2 0 0 1 2.5 2.3l-.7 3.4h5.4a2 2 0 0 1 2 2.4l-1.3 6.5a2 2 0 0 1-2 1.6H7.5zM7.5 10.5H4V20h3.5',
  camera:
    'M4.5 8h3L9 5.5h6L16.5 8h3A1.5 1.5 0 0 1 21 9.5v8a1.5 1.5 0 0 1-1.5 1.5h-15A1.5 1.5 0 0 1 3 17.5v-8A1.5 1.5 0 0 1 4.5 8zM15.5 13a3.5 3.5 0 1 1-7 0 3.5 3.5 0 0 1 7 0z',
  gallery:
    'M5.5 4.5h13a2 2 0 0 1 2 2v11a2 2 0 0 1-2 2h-13a2 2 0 0 1-2-2v-11a2 2 0 0 1 2-2zM4 16.5l4.5-4.5 4 4 2.5-2.5 5 4.5M15.8 8.8h.01',
  person: 'M16 8a4 4 0 1 1-8 0 4 4 0 0 1 8 0zM4.5 20.5a7.5 7.5 0 0 1 15 0',
  people:
    'M12 8.5a3.5 3.5 0 1 1-7 0 3.5 3.5 0 0 1 7 0zM2 20a6.5 6.5 0 0 1 13 0M15 5.3a3.5 3.5 0 0 1 0 6.4M17.5 14.5A6.5 6.5 0 0 1 22 20',
  many: 'M15 8.5a3 3 0 1 1-6 0 3 3 0 0 1 6 0zM6.5 20a5.5 5.5 0 0 1 11 0M6.3 11.2a2.6 2.6 0 0 1 0-5M2 18.5a4.5 4.5 0 0 1 2.8-4M17.7 11.2a2.6 2.6 0 0 0 0-5M22 18.5a4.5 4.5 0 0 0-2.8-4',
  undo: 'M8.5 5L4 9.5 8.5 14M4 9.5h10.2a5.3 5.3 0 0 1 0 10.5H9',
  target:
    'M4 8.5V6a2 2 0 0 1 2-2h2.5M15.5 4H18a2 2 0 0 1 2 2v2.5M20 15.5V18a2 2 0 0 1-2 2h-2.5M8.5 20H6a2 2 0 0 1-2-2v-2.5M14.5 12a2.5 2.5 0 1 1-5 0 2.5 2.5 0 0 1 5 0z',
  more: 'M12 5.5h.01M12 12h.01M12 18.5h.01',
  chevron: 'M9 5l7 7-7 7',
  tools:
    'M20.3 5.8l-2.6 2.6-2.1-2.1 2.6-2.6a4.2 4.2 0 0 0-5.4 5.4L4.5 17.4a1.5 1.5 0 0 0 2.1 2.1l8.3-8.3a4.2 4.2 0 0 0 5.4-5.4zM4 4.5L9.5 10M14 14.5l5 5',
  trash:
    'M4 6.5h16M9 6.5V5a1.5 1.5 0 0 1 1.5-1.5h3A1.5 1.5 0 0 1 15 5v1.5M6 6.5l.9 12.6a1.5 1.5 0 0 0 1.5 1.4h7.2a1.5 1.5 0 0 0 1.5-1.4L18 6.5M10 10.5v6M14 10.5v6',
  layers: 'M12 3l9 5-9 5-9-5zM3 12.5l9 5 9-5M3 17l9 5 9-5',
  pin: 'M12 21.5s7-6.4 7-11.5a7 7 0 1 0-14 0c0 5.1 7 11.5 7 11.5zM14.5 10a2.5 2.5 0 1 1-5 0 2.5 2.5 0 0 1 5 0z',
  arrow: 'M7 17L17 7M9 7h8v8',
  chat: 'M5.5 4.5h13a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2H10L5.5 20v-3.5a2 2 0 0 1-2-2v-8a2 2 0 0 1 2-2z',
  send: 'M21 3.5L3 10.5l7 3.5 3.5 7zM10 14l5-5',
  expand: 'M14 4h6v6M20 4l-7 7M10 20H4v-6M4 20l7-7',
  collapse: 'M20.5 3.5L14 10M14 4.5V10h5.5M3.5 20.5L10 14M10 19.5V14H4.5',
  dot: 'M21 12a9 9 0 1 1-18 0 9 9 0 0 1 18 0z',
};

/**
 * Taken from the keys, so a new path is a valid name at once, and removing one fails the type
 * check wherever it is still asked for.
 */
export type PhotoPointIconName = keyof typeof paths;

type PhotoPointIconProps = { name: PhotoPointIconName; size?: number; color?: string };

/**
 * Widths in units of the view box; names not listed get 1.8. The strokes of `more` are 0.01 long,
 * so the round caps alone make them visible, as three dots 3 across.
 */
const strokes: { [name in PhotoPointIconName]?: number } = { more: 3, dot: 1.2 };

/** Drawn with the line of the photo questions, for the eye alone. */
export function PhotoPointIcon({
  name,
  size = 24,
  color = name === 'dot' ? '#e53935' : '#0065ff',
}: PhotoPointIconProps) {
  // The dot is a filled disc with a white rim, so its colour goes to the fill. The other icons
  // have no fill, and their colour goes to the line.
  const isDot = name === 'dot';
  // Lines scale with this side: at 16 the usual 1.8 comes out 1.2 wide.
  const side = uiSize(size);
  return (
    // In a browser it would else lie below the pictures of the look.
    <Svg width={side} height={side} viewBox="0 0 24 24" style={{ position: 'relative', flexShrink: 0 }} aria-hidden>
      <Path
        d={paths[name]}
        fill={isDot ? color : 'none'}
        stroke={isDot ? '#ffffff' : color}
        strokeWidth={strokes[name] ?? 1.8}
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </Svg>
  );
}
