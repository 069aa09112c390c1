import { StyleSheet, View } from 'react-native';
import { Circle, G, Path, Rect, Svg } from 'react-native-svg';
import { SectionText } from '@/ui/kit/text/section-text';
import { memo } from '@/ui/theme/look';
import type { PinLook } from '../looks/marker-looks';
import { usePhotoPointLook } from './appearance';

/** The tip of a pin is the middle of its box. */
export const PIN = { width: 84, height: 114 } as const;

const MIDDLE = { x: PIN.width / 2, y: PIN.height / 2 };
/** How far the middle of the head is from the upper edge. */
const HEAD = 20;

export type PhotoPointPinProps = {
  number: number;
  /** How far the head leans to the right. */
  shift: number;
  /** The head hangs below the tip. */
  isBelow?: boolean;
  /** The point was chosen in the end. */
  isFinal?: boolean;
};

/** Stands on a point of a photo, with its number. */
export const PhotoPointPin = memo(function PhotoPointPin(props: PhotoPointPinProps) {
  const { number, shift, isBelow = false, isFinal = false } = props;
  const { pin, titleFont } = usePhotoPointLook();
  const { fill, body } = pin;
  const outline = isFinal ? '#43ad70' : pin.line;
  const isWedge = body === 'wedge';
  const x = MIDDLE.x + shift;
  return (
    <View testID="photo-point-marker-number" style={PIN}>
      <Svg {...PIN} viewBox={`0 0 ${PIN.width} ${PIN.height}`} style={isBelow && styles.below}>
        {isWedge ? (
          <>
            <Path d={`M${MIDDLE.x} 59L${x - 8} 30H${x + 8}Z`} fill="#352717" stroke="#352717" strokeWidth={4} />
            <Path d={`M${MIDDLE.x} 57L${x - 7} 29H${x + 7}Z`} fill={fill} stroke={outline} strokeWidth={3} />
            <Circle cx={x} cy={HEAD} r={17} fill={fill} stroke="#352717" strokeWidth={5} />
          </>
        ) : (
          <Needle pin={pin} x={x} end={MIDDLE.y - body.needle} outline={outline} />
        )}
        <Circle cx={x} cy={HEAD} r={16} fill={fill} stroke={outline} strokeWidth={isWedge ? 3 : 2.2} />
      </Svg>
      <SectionText
        matchIos
        style={[styles.number, { left: x - 19, top: isBelow ? 82 : 8, color: pin.ink, fontFamily: titleFont }]}
      >
        {number}
      </SectionText>
    </View>
  );
});

type NeedleProps = { pin: PinLook; x: number; end: number; outline: string };

/** From the head to the tip, and what marks the place there. */
function Needle({ pin: { colour, fill, spot }, x, end, outline }: NeedleProps) {
  const path = `M${MIDDLE.x} ${end}L${x} 26`;
  const middle = { cx: MIDDLE.x, cy: MIDDLE.y };
  return (
    <G>
      <Path d={path} stroke="#fff9ec" strokeWidth={5} />
      <Path d={path} stroke={colour} strokeWidth={2.5} />
      {spot.frame && (
        <Rect
          x={MIDDLE.x - spot.frame.width / 2}
          y={MIDDLE.y - spot.frame.height / 2}
          {...spot.frame}
          rx={3}
          fill="none"
          stroke={outline}
          strokeWidth={2}
        />
      )}
      {spot.ring && <Circle {...middle} r={spot.ring} fill="none" stroke={outline} strokeWidth={2.5} />}
      {spot.dot && <Circle {...middle} r={spot.dot} fill={fill} stroke={outline} strokeWidth={2} />}
    </G>
  );
}

const styles = StyleSheet.create({
  below: { transform: [{ scaleY: -1 }] },
  number: { position: 'absolute', width: 38, fontSize: 18, lineHeight: 23, fontWeight: '800', textAlign: 'center' },
});
