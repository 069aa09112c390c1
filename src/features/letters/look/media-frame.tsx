import { type ReactNode, useId } from 'react';
import { StyleSheet, View } from 'react-native';
import { Circle, Defs, G, Path, Pattern, Rect, Svg } from 'react-native-svg';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { memo } from '@/ui/theme/look';
import { useEnvelopeContentTheme } from './content-paper';
import type { EnvelopeStyleId } from './envelope-styles';

const BAND = 8;
const DISC = 276;
const MARKS = Array.from({ length: 44 }, (_, index) => (index * 360) / 44);
const corners: Partial<Record<EnvelopeStyleId, number>> = { j3: 3, s2: 6, j4: 6 };

/** The mount around a photo or a film in a letter, as its paper has it. */
export function EnvelopeMediaFrame({ round = false, children }: { round?: boolean; children: ReactNode }) {
  const { id, mat, edge, paper, foil } = useEnvelopeContentTheme();
  const corner = corners[id] ?? 12;
  const hole = round ? { borderRadius: 140 } : { borderRadius: Math.max(1, corner - 6), backgroundColor: paper };
  return (
    <View
      testID={`envelope-media-frame-${id}-${round ? 'round' : 'rect'}`}
      style={[styles.frame, round && styles.disc]}
    >
      <View {...covered} style={[StyleSheet.absoluteFill, coveredStyle]}>
        {round ? <Disc {...{ id, mat, edge, foil }} /> : <Mount {...{ id, mat, edge, foil, corner }} />}
      </View>
      <View style={[styles.hole, round && styles.square, hole]}>{children}</View>
    </View>
  );
}

type Colours = { id: EnvelopeStyleId; mat: string; edge: string; foil: string };

const Disc = memo(function Disc({ id, mat, edge, foil }: Colours) {
  const centre = DISC / 2;
  return (
    <Svg width="100%" height="100%" viewBox={`0 0 ${DISC} ${DISC}`}>
      <Circle cx={centre} cy={centre} r={137.3} fill={mat} stroke={edge} strokeWidth={1.4} />
      {MARKS.map(angle => (
        <G key={angle} transform={`rotate(${angle} ${centre} ${centre}) translate(130 2)`}>
          <FrameMark id={id} foil={foil} />
        </G>
      ))}
      <Circle cx={centre} cy={centre} r={130.2} fill="none" stroke={foil} strokeWidth={1} />
    </Svg>
  );
});

const Mount = memo(function Mount({ id, mat, edge, foil, corner }: Colours & { corner: number }) {
  // Frames of one screen would share a pattern of the same name. A reference inside a drawing may hold no colon.
  const pattern = `mount${useId().replace(/\W/g, '')}`;
  const whole = { width: '100%', height: '100%', rx: corner };
  return (
    <Svg width="100%" height="100%">
      <Defs>
        <Pattern id={pattern} width={18} height={7} patternUnits="userSpaceOnUse">
          <FrameMark id={id} foil={foil} />
        </Pattern>
      </Defs>
      <Rect {...whole} fill={mat} />
      <Rect {...whole} fill={`url(#${pattern})`} />
      <Rect {...whole} fill="none" stroke={edge} strokeWidth={2} />
    </Svg>
  );
});

/** The ornament of a style, on 18 × 7 units. */
function FrameMark({ id, foil }: { id: EnvelopeStyleId; foil: string }) {
  switch (id) {
    case 's1':
      return (
        <>
          <Path d="M0 5 4 0h4L4 5z" fill="#607d97" />
          <Path d="M9 5l4-5h4l-4 5z" fill={foil} />
        </>
      );
    case 's2':
      return <Path d="M0 2.5h5l3-2 3 2-3 2-3-2M11 2.5h5" fill="none" stroke={foil} strokeWidth={0.8} />;
    case 's3':
      return (
        <>
          <Path d="M0 4Q7 1 17 2" fill="none" stroke="#64704d" strokeWidth={0.8} />
          <Path d="M3 3Q4 0 8 0 7 3 3 3M9 2q4-1 7 2-5 1-7-2" fill="#758256" />
          <Circle cx={16} cy={1} r={1.25} fill={foil} />
        </>
      );
    case 's4':
      return (
        <>
          <Path d="M3 0 4 1.8 6 2.5 4 3.2 3 5 2.2 3.2 0 2.5 2.2 1.8z" fill={foil} />
          <Circle cx={13} cy={3} r={0.8} fill={foil} />
        </>
      );
    case 'j1':
      return (
        <>
          <Circle cx={5} cy={2.5} r={2.5} fill="#efb766" opacity={0.48} />
          <Circle cx={5} cy={2.5} r={1.1} fill="#fff1ba" />
          <Circle cx={12} cy={2} r={1.4} fill={foil} />
        </>
      );
    case 'j2':
      return <Path d="M-1 3Q3-1 8 2.5T17 3M-1 5Q3 1 8 4.5T17 5" fill="none" stroke={foil} strokeWidth={1.1} />;
    case 'j3':
      return (
        <>
          <Rect x={1} y={0.5} width={5.5} height={4} rx={0.8} fill={foil} />
          <Rect x={10} y={0.5} width={5.5} height={4} rx={0.8} fill={foil} />
        </>
      );
    case 'j4':
      return (
        <>
          <Path d="M0 2.5h4M13 2.5h3M8 .5l3 2-3 2-3-2z" fill="none" stroke={foil} strokeWidth={1} />
          <Circle cx={8} cy={2.5} r={0.7} fill={foil} />
        </>
      );
  }
}

const styles = StyleSheet.create({
  frame: { width: '100%', padding: BAND },
  disc: { maxWidth: DISC, alignSelf: 'center' },
  hole: { overflow: 'hidden' },
  square: { width: '100%', aspectRatio: 1 },
});
