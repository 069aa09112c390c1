/*
 * Puts a photo or film into a decorated mount, round or rectangular. The colours come from the
 * theme of the surrounding paper, and the corner and the small repeated mark from the look with
 * that theme's id. The drawing lies behind and fills the whole frame; the children sit in a
 * clipped hole on top, so only a band of the drawing stays visible.
 */
import { type ReactNode, useId } from 'react';
import { StyleSheet, View } from 'react-native';
import { Circle, Defs, G, Pattern, Rect, Svg } from 'react-native-svg';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { memo } from '@/ui/theme/look';
import { envelopeLooks } from '../looks/look-list';
import { useEnvelopeContentTheme } from './content-paper';

const BAND = 8;
/**
 * Both the units of the round drawing and its greatest width, so at full size one unit is one
 * point and the drawing matches `BAND`.
 */
const DISC = 276;
/**
 * Angles about 8.18 degrees apart, from 0 to about 351.8; 360 is left out, as it would fall on the
 * first mark.
 */
const MARKS = Array.from({ length: 44 }, (_, index) => (index * 360) / 44);

/** The mount around a photo or a film in a letter, as its paper has it. */
export function EnvelopeMediaFrame({ round = false, children }: { round?: boolean; children: ReactNode }) {
  const { id, mat, edge, paper, foil } = useEnvelopeContentTheme();
  const { corner, mark } = envelopeLooks[id].mount;
  // The hole is at most 276 - 2 * 8 = 260 wide, so a radius of 140 makes it a full circle.
  // Otherwise its corner is 6 less than the mount's but at least 1: 14 gives 8, and 4 gives 1.
  const hole = round ? { borderRadius: 140 } : { borderRadius: Math.max(1, corner - 6), backgroundColor: paper };
  return (
    <View
      testID={`envelope-media-frame-${id}-${round ? 'round' : 'rect'}`}
      style={[styles.frame, round && styles.disc]}
    >
      <View {...covered} style={[StyleSheet.absoluteFill, coveredStyle]}>
        {round ? <Disc {...{ mat, edge, foil, mark }} /> : <Mount {...{ mat, edge, mark, corner }} />}
      </View>
      <View style={[styles.hole, round && styles.square, hole]}>{children}</View>
    </View>
  );
}

type Colours = { mat: string; edge: string; mark: ReactNode };

const Disc = memo(function Disc({ mat, edge, foil, mark }: Colours & { foil: string }) {
  // The outer circle reaches 137.3 plus half its stroke, 0.7, which is exactly the 138 from centre
  // to edge.
  const centre = DISC / 2;
  return (
    <Svg width="100%" height="100%" viewBox={`0 0 ${DISC} ${DISC}`}>
      <Circle cx={centre} cy={centre} r={137.3} fill={mat} stroke={edge} strokeWidth={1.4} />
      {MARKS.map(angle => (
        <G key={angle} transform={`rotate(${angle} ${centre} ${centre}) translate(130 2)`}>
          {mark}
        </G>
      ))}
      <Circle cx={centre} cy={centre} r={130.2} fill="none" stroke={foil} strokeWidth={1} />
    </Svg>
  );
});

const Mount = memo(function Mount({ mat, edge, mark, corner }: Colours & { corner: number }) {
  // Frames of one screen would share a pattern of the same name. A reference inside a drawing may hold no colon.
  const pattern = `mount${useId().replace(/\W/g, '')}`;
  // Shared by three layers that must cover each other: the mat, the marks, then the edge on top.
  // Without a view box the marks repeat every 18 by 7 and do not stretch with the frame.
  const whole = { width: '100%', height: '100%', rx: corner };
  return (
    <Svg width="100%" height="100%">
      <Defs>
        <Pattern id={pattern} width={18} height={7} patternUnits="userSpaceOnUse">
          {mark}
        </Pattern>
      </Defs>
      <Rect {...whole} fill={mat} />
      <Rect {...whole} fill={`url(#${pattern})`} />
      <Rect {...whole} fill="none" stroke={edge} strokeWidth={2} />
    </Svg>
  );
});

const styles = StyleSheet.create({
  frame: { width: '100%', padding: BAND },
  disc: { maxWidth: DISC, alignSelf: 'center' },
  hole: { overflow: 'hidden' },
  square: { width: '100%', aspectRatio: 1 },
});
