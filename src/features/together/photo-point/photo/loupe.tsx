/*
 * Draws the magnifying lens over the photo while a point is moved, in one of two forms. With a
 * loupe look, the lens stays over the point, a rim picture lies around it and a numbered marker
 * stands on it; without one, a plain round lens with a target icon sits in an upper corner. Sizes
 * that don't depend on the point are worked out first and reused, and each new position only moves
 * finished views by transforms. The innermost drawing takes whole numbers, so it can be skipped
 * while they stay equal.
 */
import { type ReactNode, useMemo } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { Circle, Path, Rect, Svg } from 'react-native-svg';
import type { Size } from '@/basics/fitted-size';
import { usePart } from '@/basics/use-part';
import { SectionText } from '@/ui/kit/text/section-text';
import { memo } from '@/ui/theme/look';
import { usePhotoPointLook } from '../look/appearance';
import { photoPointArt } from '../look/art';
import { PhotoPointIcon } from '../look/icon';
import type { LoupeMarkerLook } from '../looks/marker-looks';
import type { MovingPoint } from './canvas';
import { type LoupeSizes, loupeHead, loupeSizes, loupeView } from './loupe-view';

type LoupeProps = {
  /**
   * Its x and y are shares of the photo's sides, not pixels: the view multiplies them by the drawn
   * size.
   */
  moving: MovingPoint;
  /** How large the photo below is drawn. */
  photo: Size;
  /**
   * Stands in the head of the marker, so it shows only where the look has a loupe.
   */
  number: number;
  /** Draws the photo, as large as its container. */
  children: ReactNode;
};

/**
 * A transform doesn't lay anything out again, which matters for views that follow a finger. The
 * offsets count from where layout puts the view, so it should start at the corner of its parent,
 * as `placed` and `lens` do.
 */
const moved = (x: number, y: number) => ({ transform: [{ translateX: x }, { translateY: y }] });

/** Shows the place around the point larger. A finger reaches through it. */
export function Loupe({ moving, photo: { width, height }, number, children }: LoupeProps) {
  const { id, loupe, paper, line, pin } = usePhotoPointLook();
  // Depends on the two numbers and not on the photo object, so a parent may pass a new object of
  // the same size without a new calculation.
  const sizes = useMemo(() => loupeSizes({ width, height }, loupe), [width, height, loupe]);
  // The first pair places the lens on the photo, the second shifts the larger photo inside it.
  // With a look, a photo 400 wide is enlarged to 620; for a lens 200 wide and a point at 0.5,
  // `left` is 100 - 310 = -210.
  const { x, y, left, top } = usePart(moving, point => loupeView(point, sizes));
  const { look, lens, scale, picture } = sizes;
  const rim = look?.rim;
  // With a look, the chosen point shows here, so the rim is laid around it and the tip of the
  // marker stands on it.
  const middle = { x: x + lens.width / 2, y: y + lens.height / 2 };
  return (
    <View testID="photo-point-loupe" style={[StyleSheet.absoluteFill, styles.untouchable]}>
      <View
        style={[
          styles.lens,
          lens,
          { borderRadius: Math.min(lens.width, lens.height) / 2, backgroundColor: paper },
          !look && { borderWidth: 4, borderColor: line },
          moved(x, y),
        ]}
      >
        <View style={[styles.placed, picture, moved(left, top)]}>{children}</View>
        {!look && (
          <View>
            <PhotoPointIcon name="target" size={29} color={pin.colour} />
          </View>
        )}
      </View>
      {rim && (
        <Image
          source={photoPointArt(`${id}-precision-rim`)}
          resizeMode="stretch"
          fadeDuration={0}
          style={[
            styles.placed,
            { width: rim.width * scale, height: rim.height * scale },
            moved(middle.x - rim.x * scale, middle.y - rim.y * scale),
          ]}
        />
      )}
      {look && <LoupeMarker tip={middle} sizes={sizes} look={look.marker} number={number} />}
    </View>
  );
}

type LoupeMarkerProps = { tip: { x: number; y: number }; sizes: LoupeSizes; look: LoupeMarkerLook; number: number };

function LoupeMarker({ tip, sizes, look, number }: LoupeMarkerProps) {
  const { dx, dy } = loupeHead(tip, sizes, look);
  // Half the side of a square canvas with the tip in its middle. The head needs room on both
  // sides, because it flips below the tip near the upper edge: with a stem of 40, a radius of 20
  // and a tip at 50, the head would end at -10, so it goes down. Reach is then 40 + 2 * 20 = 80.
  const reach = Math.ceil((look.stem + 2 * look.radius) * sizes.scale);
  return (
    <View style={[styles.placed, moved(tip.x - reach, tip.y - reach)]}>
      <Marker dx={Math.round(dx)} dy={Math.round(dy)} reach={reach} scale={sizes.scale} look={look} number={number} />
    </View>
  );
}

/**
 * Has no tip: a position in here would change with each move and make the memo useless. The
 * offsets come rounded for the same reason, as subtracting the tip again can leave tiny
 * differences.
 */
type MarkerProps = { dx: number; dy: number; reach: number; scale: number; look: LoupeMarkerLook; number: number };

/** Stays the same drawing wherever the point is, but near the edges. */
const Marker = memo(function Marker({ dx, dy, reach, scale, look, number }: MarkerProps) {
  const { titleFont } = usePhotoPointLook();
  const { colour, fill, ink, line, halo, dot } = look;
  const radius = look.radius * scale;
  // A relative line from the middle of the canvas to the head: with a reach of 80 and offsets 0
  // and -40 it runs from 80, 80 to 80, 40. It is drawn before the head, which covers its end.
  const stem = `M${reach} ${reach}l${dx} ${dy}`;
  return (
    <>
      <Svg width={2 * reach} height={2 * reach} strokeLinecap="round">
        {look.hasFrame && (
          <Rect
            x={reach - 43 * scale}
            y={reach - 36 * scale}
            width={86 * scale}
            height={72 * scale}
            rx={4 * scale}
            fill="none"
            stroke={colour}
            strokeWidth={2.8 * scale}
          />
        )}
        {halo && <Path d={stem} stroke={halo} strokeWidth={6 * scale} />}
        <Path d={stem} stroke={colour} strokeWidth={look.stemWidth * scale} />
        {dot && (
          <Circle
            cx={reach}
            cy={reach}
            r={6 * scale}
            fill={dot.fill}
            stroke={dot.line.colour}
            strokeWidth={dot.line.width * scale}
          />
        )}
        <Circle
          cx={reach + dx}
          cy={reach + dy}
          r={radius}
          fill={fill}
          stroke={line.colour}
          strokeWidth={line.width * scale}
        />
      </Svg>
      <SectionText
        matchIos
        style={[
          styles.number,
          {
            left: reach + dx - radius,
            top: reach + dy - radius,
            width: 2 * radius,
            fontSize: 1.25 * radius,
            lineHeight: 2 * radius,
            color: ink,
            fontFamily: titleFont,
          },
        ]}
      >
        {number}
      </SectionText>
    </>
  );
});

/**
 * `lens` must clip its content, as the picture in it is larger than the photo itself.
 */
const styles = StyleSheet.create({
  untouchable: { pointerEvents: 'none' },
  placed: { position: 'absolute', top: 0, left: 0 },
  lens: { position: 'absolute', top: 0, left: 0, alignItems: 'center', justifyContent: 'center', overflow: 'hidden' },
  number: { position: 'absolute', fontWeight: '700', textAlign: 'center' },
});
