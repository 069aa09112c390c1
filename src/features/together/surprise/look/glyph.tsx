/*
 * Draws the small signs of the surprise pages and the marks for a choice, mostly as vector
 * drawings in the colours of the look. `glyph` and `choice` only describe a sign; Drawn scales the
 * description and puts it on the screen. What Drawn shows is hidden from screen readers, so the
 * row or button around a sign has to say what it means.
 */
import type { ReactNode } from 'react';
import { View } from 'react-native';
import { Circle, Path, Rect, Svg } from 'react-native-svg';
import { RolesArt } from './pictures';
import { type RolesLook, useRolesLook } from './roles-look';

export type GlyphKind = 'search' | 'checkedBox' | 'emptyBox' | 'chat' | 'pencil' | 'calendar' | 'group' | 'next';

/**
 * `width` and `height` are the size on the screen before scaling, while `view` is the grid in
 * which the drawing has its coordinates. Drawn takes the width for a missing height and 24 by 24
 * for a missing view, so a sign states just what differs.
 */
type Glyph = { width: number; height?: number; view?: readonly [width: number, height: number]; drawing: ReactNode };

/** A small sign in the colours of the look, or in `color`. */
export function RolesGlyph({ kind, color }: { kind: GlyphKind; color?: string | undefined }) {
  const look = useRolesLook();
  // A given colour replaces both inks, because some signs are drawn with one and some with the
  // other. A ticked box keeps its own colour regardless.
  return <Drawn {...glyph(kind, color ? { ...look, ink: color, muted: color } : look)} />;
}

/** Says whether one of several is chosen. */
export function ChoiceSign({ isChosen }: { isChosen: boolean }) {
  const look = useRolesLook();
  // A look that uses pictures is dealt with here, so `choice` has to tell apart only the ring and
  // the tick.
  if (look.signs.choice !== 'picture') return <Drawn {...choice(isChosen, look)} />;
  const kind = isChosen ? 'radio-selected' : 'radio-empty';
  return <RolesArt folder="roles-surfaces" kind={kind} width={32} height={32} style={{ marginRight: look.px(3) }} />;
}

function Drawn({ width, height = width, view = [24, 24], drawing }: Glyph) {
  const { px } = useRolesLook();
  return (
    <View aria-hidden>
      <Svg width={px(width)} height={px(height)} viewBox={`0 0 ${view.join(' ')}`}>
        {drawing}
      </Svg>
    </View>
  );
}

/**
 * Strokes for signs made of lines. Without `fill: 'none'` the shapes would be filled in black, as
 * SVG does by default.
 */
const pen = (stroke: string, strokeWidth: number) => ({
  fill: 'none',
  stroke,
  strokeWidth,
  strokeLinecap: 'round' as const,
  strokeLinejoin: 'round' as const,
});

/**
 * There is no default case on purpose of the types: with strict null checks, a new kind that lacks
 * a case here fails to compile.
 */
function glyph(kind: GlyphKind, { ink, muted, ticked, signs }: RolesLook): Glyph {
  switch (kind) {
    case 'search':
      return {
        width: 24,
        drawing: <Path d="M3.5 10a6.5 6.5 0 1 0 13 0 6.5 6.5 0 1 0-13 0M15 15l6 6" {...pen(ink, 1.7)} />,
      };
    case 'checkedBox':
    case 'emptyBox': {
      // Both boxes share one outline, so ticking doesn't move it. It leaves 2.5 free on each side
      // of the 26 (2.5 + 21 + 2.5), so the outer half of the stroke, 0.75, isn't cut off.
      const isTicked = kind === 'checkedBox';
      return {
        width: 26,
        view: [26, 26],
        drawing: (
          <>
            <Rect
              x={2.5}
              y={2.5}
              width={21}
              height={21}
              rx={4.5}
              fill={isTicked ? ticked : 'none'}
              stroke={isTicked ? ticked : muted}
              strokeWidth={1.5}
            />
            {isTicked && <Path d="M6.8 13.1l4.1 4.2L20 8.3" {...pen('#fff9ee', 2)} />}
          </>
        ),
      };
    }
    case 'chat':
      return {
        width: 24,
        drawing: (
          <Path
            d="M5 4h14a2 2 0 0 1 2 2v10a2 2 0 0 1-2 2h-7l-6 4v-4H5a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2M7 9h10M7 13h7"
            {...pen(ink, 1.6)}
          />
        ),
      };
    case 'pencil':
      return { width: 18, drawing: <Path d="M3 21l1.5-5.5L17 3l4 4L8.5 19.5zM14 5l5 5" {...pen(muted, 1.7)} /> };
    case 'calendar':
      return { width: 21, drawing: <Path d="M3 6h18v15H3zM3 10h18M7 3v5M17 3v5" {...pen(ink, 1.7)} /> };
    case 'group':
      // The look decides which of the three drawings stands for a group.
      return groups(ink, muted)[signs.group];
    case 'next':
      return { width: 26, drawing: <Path d="M9 5l7 7-7 7" {...pen(ink, 1.8)} /> };
  }
}

function choice(isChosen: boolean, { ink, paper, chosen, signs }: RolesLook): Glyph {
  // The ring keeps its size and gains a dot when chosen. Its outer edge lies at 11.5 + 1 = 12.5
  // from the centre, within the 14 that the grid has.
  if (signs.choice === 'ring') {
    return {
      width: 27,
      view: [28, 28],
      drawing: (
        <>
          <Circle cx={14} cy={14} r={11.5} fill="none" stroke={isChosen ? chosen : '#8a8072'} strokeWidth={2} />
          {isChosen && <Circle cx={14} cy={14} r={6.2} fill={chosen} />}
        </>
      ),
    };
  }
  // Any other look gets a circle that fills up when chosen, with a tick in the colour of the paper
  // so that it stands out from the filling.
  return {
    width: 26,
    drawing: (
      <>
        <Circle
          cx={12}
          cy={12}
          r={9}
          fill={isChosen ? chosen : 'none'}
          stroke={isChosen ? chosen : ink}
          strokeWidth={1.4}
        />
        {isChosen && <Path d="M7.5 12l3 3 6-6" {...pen(paper, 1.8)} />}
      </>
    ),
  };
}

/**
 * The type asks for a drawing for each group sign that a look can name, so the lookup in `glyph`
 * can't come back empty. `crowd` is wider than it is high and therefore states its height and a
 * grid of its own.
 */
const groups = (ink: string, muted: string): { readonly [sign in RolesLook['signs']['group']]: Glyph } => ({
  pair: {
    width: 26,
    drawing: (
      <>
        <Circle cx={10} cy={8} r={3.5} fill={ink} />
        <Path
          d="M2 21c0-11 16-11 16 0zM15.5 5a3.3 3.3 0 0 1 0 6.200zM17 13.5q5.5 1 5.5 7.5h-3q0-4.5-2.5-7.5z"
          fill={ink}
        />
      </>
    ),
  },
  outline: {
    width: 28,
    view: [28, 28],
    drawing: (
      <Path
        d="M6.5 8a4.5 4.5 0 1 0 9 0 4.5 4.5 0 1 0-9 0M2 23c0-10 18-10 18 0M19 4.5a4 4 0 0 1 0 7.5M22 16q4 2 4 7"
        {...pen(muted, 2.1)}
      />
    ),
  },
  crowd: {
    width: 37,
    height: 29,
    view: [36, 28],
    drawing: (
      <>
        {[6, 30].map(x => (
          <Circle key={x} cx={x} cy={10} r={3.5} fill={ink} />
        ))}
        <Circle cx={18} cy={7} r={4.5} fill={ink} />
        <Path
          d="M9 27c0-17 18-17 18 0zM0 24c0-10 7-11 9.5-7-2 2-3 4-3 7zM36 24c0-10-7-11-9.5-7 2 2 3 4 3 7z"
          fill={ink}
        />
      </>
    ),
  },
});
