import { StyleSheet, View } from 'react-native';
import { Circle, G, Path, Rect, Svg } from 'react-native-svg';
import { SectionText } from '@/ui/kit/text/section-text';
import { memo } from '@/ui/theme/look';
import { type PhotoPointStyle, photoPointSerif, usePhotoPointStyle } from './appearance';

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
  const look = usePhotoPointStyle();
  const { id, pin, pinInk } = look;
  const fill = id === 'lightbox' ? '#113135' : id === 'tracing' ? '#ffffff' : pin;
  const outline = isFinal ? '#43ad70' : id === 'lightbox' || id === 'tracing' ? pin : '#fff6e8';
  const x = MIDDLE.x + shift;
  return (
    <View testID="photo-point-marker-number" style={PIN}>
      <Svg {...PIN} viewBox={`0 0 ${PIN.width} ${PIN.height}`} style={isBelow && styles.below}>
        {id === 'workshop' ? (
          <>
            <Path d={`M${MIDDLE.x} 59L${x - 8} 30H${x + 8}Z`} fill="#352717" stroke="#352717" strokeWidth={4} />
            <Path d={`M${MIDDLE.x} 57L${x - 7} 29H${x + 7}Z`} fill={fill} stroke={outline} strokeWidth={3} />
            <Circle cx={x} cy={HEAD} r={17} fill={fill} stroke="#352717" strokeWidth={5} />
          </>
        ) : (
          <Stem look={look} x={x} fill={fill} outline={outline} />
        )}
        <Circle cx={x} cy={HEAD} r={16} fill={fill} stroke={outline} strokeWidth={id === 'workshop' ? 3 : 2.2} />
      </Svg>
      <SectionText
        matchIos
        style={[styles.number, { left: x - 19, top: isBelow ? 82 : 8, color: pinInk, fontFamily: photoPointSerif(id) }]}
      >
        {number}
      </SectionText>
    </View>
  );
});

type StemProps = { look: PhotoPointStyle; x: number; fill: string; outline: string };

/** From the head to the tip, and what marks the place there. */
function Stem({ look: { id, pin }, x, fill, outline }: StemProps) {
  const path = `M${MIDDLE.x} ${id === 'tracing' ? 46 : MIDDLE.y}L${x} 26`;
  return (
    <G>
      <Path d={path} stroke="#fff9ec" strokeWidth={5} />
      <Path d={path} stroke={pin} strokeWidth={2.5} />
      {id === 'lightbox' && (
        <Rect
          x={MIDDLE.x - 19}
          y={MIDDLE.y - 14}
          width={38}
          height={28}
          rx={3}
          fill="none"
          stroke={outline}
          strokeWidth={2}
        />
      )}
      {id === 'tracing' ? (
        <Circle cx={MIDDLE.x} cy={MIDDLE.y} r={23} fill="none" stroke={outline} strokeWidth={2.5} />
      ) : (
        <Circle
          cx={MIDDLE.x}
          cy={MIDDLE.y}
          r={id === 'field' ? 5 : 4}
          fill={id === 'field' ? pin : fill}
          stroke={outline}
          strokeWidth={2}
        />
      )}
    </G>
  );
}

const styles = StyleSheet.create({
  below: { transform: [{ scaleY: -1 }] },
  number: { position: 'absolute', width: 38, fontSize: 18, lineHeight: 23, fontWeight: '800', textAlign: 'center' },
});
